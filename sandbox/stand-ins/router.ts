import { StandIn } from '../stand-in';

const SERVICE = 'urn:schemas-upnp-org:service:WANIPConnection:1';

/**
 * The wanted service sits in a nested device, after another one whose control address has no
 * route. A client that takes the first `controlURL` instead of comparing the types fails.
 */
const DESCRIPTION = `<?xml version="1.0"?><root xmlns="urn:schemas-upnp-org:device-1-0"><device>
<deviceType>urn:schemas-upnp-org:device:InternetGatewayDevice:1</deviceType>
<serviceList><service><serviceType>urn:schemas-upnp-org:service:Layer3Forwarding:1</serviceType><controlURL>/other</controlURL></service></serviceList>
<deviceList><device><serviceList><service><serviceType>${SERVICE}</serviceType>
<controlURL>/control</controlURL></service></serviceList></device></deviceList></device></root>`;

const valueIn = (body: string, name: string) =>
  new RegExp(`<${name}>([^<]*)</${name}>`).exec(body)?.[1] ?? '';

/** A home router that opens ports on request. */
export function router() {
  const state = {
    publicAddress: '198.51.100.4',
    /** Imitates routers that refuse a time limit for open ports. */
    opensForEver: false,
    /** Open ports and their targets. */
    open: new Map<string, string>(),
  };
  const xml = (body: string, status = 200) => ({ status, body, headers: { 'content-type': 'text/xml' } });
  const refusal = (code: number) => xml(`<UPnPError><errorCode>${code}</errorCode></UPnPError>`, 500);
  const answer = (action: string, values = '') =>
    xml(
      `<s:Envelope xmlns:s="http://schemas.xmlsoap.org/soap/envelope/"><s:Body><u:${action}Response xmlns:u="${SERVICE}">${values}</u:${action}Response></s:Body></s:Envelope>`,
    );
  const standIn = new StandIn(
    'router',
    {
      'GET /description.xml': xml(DESCRIPTION),
      'POST /control': ({ headers, body }) => {
        // The header has the form "service#AddPortMapping" within quotes. Without a match the
        // action is empty and ends in the last refusal.
        const [, action = ''] = /^"[^"]*#(\w+)"$/.exec(String(headers['soapaction'])) ?? [];
        const asked = body.toString();
        // The protocol is part of the key, so "TCP 25565" and "UDP 25565" are opened and closed
        // separately.
        const port = `${valueIn(asked, 'NewProtocol')} ${valueIn(asked, 'NewExternalPort')}`;
        if (action === 'GetExternalIPAddress') {
          return answer(action, `<NewExternalIPAddress>${state.publicAddress}</NewExternalIPAddress>`);
        }
        const target = `${valueIn(asked, 'NewInternalClient')}:${valueIn(asked, 'NewInternalPort')}`;
        const known = state.open.get(port);
        const isLimited = valueIn(asked, 'NewLeaseDuration') !== '0';
        // A missing duration counts as limited too, as only "0" stands for no limit. This check
        // comes first, so it refuses even a renewal.
        if (action === 'AddPortMapping' && state.opensForEver && isLimited) return refusal(725);
        // A computer may renew its own port.
        if (action === 'AddPortMapping' && (known ?? target) === target) {
          state.open.set(port, target);
          return answer(action);
        }
        if (action === 'GetSpecificPortMappingEntry' && known) {
          return answer(action, `<NewInternalClient>${known.split(':')[0]}</NewInternalClient>`);
        }
        // `delete` returns true only if the entry existed, so the condition itself closes the
        // port, and closing it twice is refused.
        if (action === 'DeletePortMapping' && state.open.delete(port)) return answer(action);
        // An `AddPortMapping` gets here when the port belongs to another target. Lookups and
        // deletions get here when the port is not open.
        return refusal(action === 'AddPortMapping' ? 718 : 714);
      },
    },
    (url) => ({ router: `${url}/description.xml` }),
  );
  return Object.assign(standIn, { state });
}
