import { StandIn } from '../frame';

const SERVICE = 'urn:schemas-upnp-org:service:WANIPConnection:1';

const DESCRIPTION = `<?xml version="1.0"?><root xmlns="urn:schemas-upnp-org:device-1-0"><device>
<deviceType>urn:schemas-upnp-org:device:InternetGatewayDevice:1</deviceType>
<serviceList><service><serviceType>urn:schemas-upnp-org:service:Layer3Forwarding:1</serviceType><controlURL>/other</controlURL></service></serviceList>
<deviceList><device><serviceList><service><serviceType>${SERVICE}</serviceType>
<controlURL>/control</controlURL></service></serviceList></device></deviceList></device></root>`;

const valueIn = (body: string, name: string) =>
  new RegExp(`<${name}>([^<]*)</${name}>`).exec(body)?.[1] ?? '';

/** A router at home that opens ports for everybody who asks. */
export function router() {
  const state = {
    publicAddress: '198.51.100.4',
    /** What stands open, and where it leads. */
    open: new Map<string, string>(),
  };
  const xml = (body: string, status = 200) => ({ status, body, headers: { 'content-type': 'text/xml' } });
  const answer = (action: string, values = '') =>
    xml(
      `<s:Envelope xmlns:s="http://schemas.xmlsoap.org/soap/envelope/"><s:Body><u:${action}Response xmlns:u="${SERVICE}">${values}</u:${action}Response></s:Body></s:Envelope>`,
    );
  const standIn = new StandIn(
    'router',
    {
      'GET /description.xml': xml(DESCRIPTION),
      'POST /control': ({ headers, body }) => {
        const [, action = ''] = /^"[^"]*#(\w+)"$/.exec(String(headers['soapaction'])) ?? [];
        const asked = body.toString();
        const port = `${valueIn(asked, 'NewProtocol')} ${valueIn(asked, 'NewExternalPort')}`;
        if (action === 'GetExternalIPAddress') {
          return answer(action, `<NewExternalIPAddress>${state.publicAddress}</NewExternalIPAddress>`);
        }
        if (action === 'AddPortMapping' && !state.open.has(port)) {
          state.open.set(port, `${valueIn(asked, 'NewInternalClient')}:${valueIn(asked, 'NewInternalPort')}`);
          return answer(action);
        }
        if (action === 'DeletePortMapping' && state.open.delete(port)) return answer(action);
        return xml('<UPnPError><errorCode>718</errorCode></UPnPError>', 500);
      },
    },
    (url) => ({ router: `${url}/description.xml` }),
  );
  return Object.assign(standIn, { state });
}
