import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { timeLimit } from '#node/cancellation';
import { HttpError, requestText } from '#node/http';
import { isPrivateAddress } from '#node/private-address';
import { services } from '#node/services';

const ANSWER_MS = 4000;
const GROUP = '239.255.255.250';
const GROUP_PORT = 1900;
const KINDS = ['InternetGatewayDevice:1', 'InternetGatewayDevice:2'];
/** The router accepts only port mappings without a time limit. */
const ONLY_PERMANENT_LEASES = '725';
/** The router does not forward the port. */
const NO_SUCH_ENTRY = '714';
/** The services that open ports, by the names that routers of different ages use. */
const SERVICES = ['WANIPConnection:2', 'WANIPConnection:1', 'WANPPPConnection:1'];

const searchMessage = (kind: string) =>
  [
    'M-SEARCH * HTTP/1.1',
    `HOST: ${GROUP}:${GROUP_PORT}`,
    'MAN: "ssdp:discover"',
    'MX: 1',
    `ST: urn:schemas-upnp-org:device:${kind}`,
    '\r\n',
  ].join('\r\n');

/** Searches the local network for the router, and returns the address of its description. */
async function findDescription(signal: AbortSignal): Promise<URL> {
  const socket = createSocket('udp4');
  const limit = timeLimit(ANSWER_MS, signal);
  try {
    for (const kind of KINDS) socket.send(searchMessage(kind), GROUP_PORT, GROUP);
    for (;;) {
      const [answer, { address }] = (await once(socket, 'message', { signal: limit })) as [
        Buffer,
        { address: string },
      ];
      const location = /^location:\s*(http:\S+)/im.exec(answer.toString())?.[1];
      // Accept only an address on the answering device, so that no other device can redirect the search.
      if (location && URL.canParse(location) && new URL(location).hostname === address) {
        return new URL(location);
      }
    }
  } finally {
    socket.close();
  }
}

const valueIn = (xml: string, name: string): string | undefined =>
  new RegExp(`<(?:\\w+:)?${name}>\\s*([^<]*?)\\s*</`).exec(xml)?.[1];

/** Whether the router has refused a request with this code. */
const isRefusedWith = (error: unknown, code: string): boolean =>
  error instanceof HttpError && valueIn(error.body, 'errorCode') === code;

const escaped = (value: string) => value.replaceAll('&', '&amp;').replaceAll('<', '&lt;');

/** A router that opens ports on request (UPnP), as most home routers do. */
export class Router {
  private constructor(
    private readonly control: URL,
    private readonly service: string,
  ) {}

  static async find(signal: AbortSignal): Promise<Router> {
    const address = services().router;
    const location = address ? new URL(address) : await findDescription(signal);
    const description = await requestText(location.href, { signal, timeoutMs: ANSWER_MS });
    const offered = description.match(/<service>[\s\S]*?<\/service>/g) ?? [];
    for (const service of SERVICES.map((name) => `urn:schemas-upnp-org:service:${name}`)) {
      const offeredService = offered.find((one) => valueIn(one, 'serviceType') === service);
      const path = offeredService && valueIn(offeredService, 'controlURL');
      const control = path ? new URL(path, location) : undefined;
      if (control?.hostname === location.hostname) return new Router(control, service);
    }
    throw new Error('The router opens no ports');
  }

  /** The router's public address; undefined when it has none. */
  async publicAddress(signal: AbortSignal): Promise<string | undefined> {
    const answer = await this.#ask('GetExternalIPAddress', {}, signal);
    const address = valueIn(answer, 'NewExternalIPAddress');
    return address && !isPrivateAddress(address) ? address : undefined;
  }

  /**
   * Forwards a port of the router to the same port of this computer. Without a time limit on routers that
   * do not support one.
   */
  async open(port: number, lanAddress: string, seconds: number, signal: AbortSignal): Promise<void> {
    const mapping = {
      NewInternalPort: String(port),
      NewInternalClient: lanAddress,
      NewEnabled: '1',
      NewPortMappingDescription: 'VezorIvarive',
    };
    const openFor = (lease: number) =>
      this.#ask(
        'AddPortMapping',
        { ...this.#port(port), ...mapping, NewLeaseDuration: String(lease) },
        signal,
      );
    try {
      await openFor(seconds);
    } catch (error) {
      if (!isRefusedWith(error, ONLY_PERMANENT_LEASES)) throw error;
      await openFor(0);
    }
  }

  async close(port: number, signal: AbortSignal): Promise<void> {
    await this.#askAbout('DeletePortMapping', port, signal);
  }

  /** The local address that a port is forwarded to; undefined when the port is not forwarded. */
  async clientOf(port: number, signal: AbortSignal): Promise<string | undefined> {
    const entry = await this.#askAbout('GetSpecificPortMappingEntry', port, signal);
    return entry && valueIn(entry, 'NewInternalClient');
  }

  async #askAbout(action: string, port: number, signal: AbortSignal): Promise<string | undefined> {
    try {
      return await this.#ask(action, this.#port(port), signal);
    } catch (error) {
      if (isRefusedWith(error, NO_SUCH_ENTRY)) return undefined;
      throw error;
    }
  }

  #port(port: number) {
    return { NewRemoteHost: '', NewExternalPort: String(port), NewProtocol: 'TCP' };
  }

  /** Routers require the fields in this order. */
  #ask(action: string, values: Readonly<Record<string, string>>, signal: AbortSignal): Promise<string> {
    const fields = Object.entries(values).map(([name, value]) => `<${name}>${escaped(value)}</${name}>`);
    return requestText(this.control.href, {
      method: 'POST',
      headers: { 'content-type': 'text/xml; charset="utf-8"', soapaction: `"${this.service}#${action}"` },
      body: `<?xml version="1.0"?><s:Envelope xmlns:s="http://schemas.xmlsoap.org/soap/envelope/" s:encodingStyle="http://schemas.xmlsoap.org/soap/encoding/"><s:Body><u:${action} xmlns:u="${this.service}">${fields.join('')}</u:${action}></s:Body></s:Envelope>`,
      signal,
      timeoutMs: ANSWER_MS,
    });
  }
}
