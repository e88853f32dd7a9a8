import { once } from 'node:events';
import {
  createServer,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type OutgoingHttpHeaders,
  type Server,
  type ServerResponse,
} from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { gunzipSync, inflateSync } from 'node:zlib';
import type { ServiceAddresses } from '#shared/settings/services';
import type { GeneratedFile } from './generated-file';

/** What a stand-in was asked. The body is unpacked when it came compressed. */
export interface SeenRequest {
  readonly method: string;
  readonly path: string;
  readonly query: URLSearchParams;
  readonly headers: IncomingHttpHeaders;
  readonly body: Buffer;
}

export interface Reply {
  readonly status?: number;
  readonly headers?: OutgoingHttpHeaders;
  /** Sent as JSON; `body` goes out as it is. */
  readonly json?: unknown;
  readonly body?: string | Uint8Array | GeneratedFile;
  /** Says no size and knows no ranges, as pages made on the fly do. */
  readonly withoutLength?: boolean;
}

type Params = Readonly<Record<string, string>>;
export type Answer = Reply | ((request: SeenRequest, params: Params) => Reply | Promise<Reply>);

/** By method and path: "GET /versions/:id", where ":id" is one part of the path and "*" is any rest. */
export type Routes = Readonly<Record<string, Answer>>;

export interface Behaviour {
  /** Waits so long before it answers. */
  readonly delayMs?: number;
  /** Sends the body no faster. */
  readonly bytesPerSecond?: number;
  /** Answers with this status, or closes the connection without an answer. */
  readonly refuse?: number | 'connection';
  /** Closes the connection after so many bytes of the body. */
  readonly cutAfter?: number;
  /** Only on this route, named as it is in the stand-in. */
  readonly route?: string;
  /** Only for so many requests; then all is well again. */
  readonly times?: number;
}

interface Content {
  readonly size: number;
  read(from: number, to: number): Iterable<Uint8Array>;
}

interface Route {
  readonly name: string;
  readonly pattern: RegExp;
  readonly answer: Answer;
}

function compile([name, answer]: [string, Answer]): Route {
  const pattern = name
    .replace(/[.+?^${}()|[\]\\]/g, '\\$&')
    .replaceAll('*', '.*')
    .replace(/:(\w+)/g, '(?<$1>[^/]+)');
  return { name, pattern: new RegExp(`^${pattern}$`), answer };
}

/**
 * A small server on loopback that answers as an outside service does. A test starts the ones it needs; each has a
 * free port and a memory of its own.
 */
export class StandIn {
  readonly name: string;
  /** Everything that it was asked, the oldest first. */
  readonly requests: SeenRequest[] = [];
  readonly #routes: readonly Route[];
  readonly #addresses: (url: string) => Partial<ServiceAddresses>;
  #server: Server | undefined;
  #port = 0;
  #behaviour: Behaviour = {};

  /** `addresses` is its part of the services file: how the application is led here. */
  constructor(
    name: string,
    routes: Routes,
    addresses: (url: string) => Partial<ServiceAddresses> = () => ({}),
  ) {
    this.name = name;
    this.#routes = Object.entries(routes).map(compile);
    this.#addresses = addresses;
  }

  get url(): string {
    if (!this.#port) throw new Error(`The stand-in "${this.name}" has not been started`);
    return `http://127.0.0.1:${this.#port}`;
  }

  get addresses(): Partial<ServiceAddresses> {
    return this.#addresses(this.url);
  }

  /** After a stop, it comes back on the same port. */
  async start(): Promise<void> {
    if (this.#server) return;
    const server = createServer((request, response) => void this.#serve(request, response));
    this.#server = server;
    try {
      await once(server.listen(this.#port, '127.0.0.1'), 'listening');
    } catch (error) {
      this.#server = undefined;
      throw error;
    }
    this.#port = (server.address() as AddressInfo).port;
  }

  /** Dies at once: open connections break, new ones are refused. */
  async stop(): Promise<void> {
    const server = this.#server;
    if (!server) return;
    this.#server = undefined;
    const closed = once(server, 'close');
    server.close();
    server.closeAllConnections();
    await closed;
  }

  /** From now on, in place of what was said before. Without an argument it is well again. */
  behave(behaviour: Behaviour = {}): void {
    this.#behaviour = behaviour;
  }

  #behaviourFor(route: string | undefined): Behaviour {
    const { times = Number.POSITIVE_INFINITY, ...behaviour } = this.#behaviour;
    if (times <= 0 || (behaviour.route && behaviour.route !== route)) return {};
    this.#behaviour = { ...behaviour, times: times - 1 };
    return behaviour;
  }

  async #serve(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const gone = new AbortController();
    response.once('close', () => gone.abort());
    try {
      const request = await read(incoming);
      this.requests.push(request);
      const asked = `${request.method === 'HEAD' ? 'GET' : request.method} ${request.path}`;
      const route = this.#routes.find(({ pattern }) => pattern.test(asked));
      const behaviour = this.#behaviourFor(route?.name);
      await sleep(behaviour.delayMs ?? 0, undefined, { signal: gone.signal });
      if (behaviour.refuse === 'connection') {
        response.destroy();
        return;
      }
      const reply = behaviour.refuse
        ? { status: behaviour.refuse }
        : await answer(route, asked, request, this.name);
      await send(reply, request, response, behaviour, gone.signal);
    } catch (error) {
      if (gone.signal.aborted) return; // nobody waits for the answer any more
      console.error(`[Sandbox] "${this.name}" failed on ${incoming.method} ${incoming.url}:`, error);
      response.destroy();
    }
  }
}

async function read(incoming: IncomingMessage): Promise<SeenRequest> {
  const { pathname, searchParams } = new URL(incoming.url ?? '/', 'http://127.0.0.1');
  const packed = await buffer(incoming);
  const unpack = { gzip: gunzipSync, deflate: inflateSync }[incoming.headers['content-encoding'] ?? ''];
  return {
    method: incoming.method ?? 'GET',
    path: pathname,
    query: searchParams,
    headers: incoming.headers,
    body: unpack ? unpack(packed) : packed,
  };
}

async function answer(
  route: Route | undefined,
  asked: string,
  request: SeenRequest,
  name: string,
): Promise<Reply> {
  if (!route) return { status: 404, body: `The stand-in "${name}" does not know ${asked}` };
  if (typeof route.answer !== 'function') return route.answer;
  const found = Object.entries(route.pattern.exec(asked)?.groups ?? {});
  return route.answer(
    request,
    Object.fromEntries(found.map(([key, value]) => [key, decodeURIComponent(value)])),
  );
}

function contentOf({ json, body = '' }: Reply): { content: Content; type: string } {
  if (json === undefined && typeof body === 'object' && 'read' in body) {
    return { content: body, type: 'application/octet-stream' };
  }
  const bytes = Buffer.from(json === undefined ? (body as string | Uint8Array) : JSON.stringify(json));
  const type =
    json === undefined
      ? typeof body === 'string'
        ? 'text/plain'
        : 'application/octet-stream'
      : 'application/json';
  return { content: { size: bytes.length, read: (from, to) => [bytes.subarray(from, to)] }, type };
}

/** The part of the content that the client asks for: from, and up to but without. Undefined without a range. */
function rangeOf(header: string | undefined, size: number): readonly [number, number] | undefined {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];
  if (!first && !last) return undefined;
  if (!first) return [Math.max(0, size - Number(last)), size];
  return [Number(first), last ? Math.min(Number(last) + 1, size) : size];
}

async function send(
  reply: Reply,
  request: SeenRequest,
  response: ServerResponse,
  behaviour: Behaviour,
  signal: AbortSignal,
): Promise<void> {
  const { content, type } = contentOf(reply);
  const { status = 200, withoutLength = false } = reply;
  const range = status === 200 && !withoutLength ? rangeOf(request.headers.range, content.size) : undefined;
  const [from, to] = range ?? [0, content.size];
  if (range && from >= to) {
    response.writeHead(416, { 'content-range': `bytes */${content.size}` }).end();
    return;
  }
  response.writeHead(range ? 206 : status, {
    'content-type': type,
    ...(!withoutLength && { 'content-length': to - from, 'accept-ranges': 'bytes' }),
    ...(range && { 'content-range': `bytes ${from}-${to - 1}/${content.size}` }),
    ...reply.headers,
  });
  if (request.method === 'HEAD') {
    response.end();
    return;
  }
  const { cutAfter = Number.POSITIVE_INFINITY, bytesPerSecond } = behaviour;
  const cut = cutAfter < to - from;
  response.flushHeaders();
  const body = paced(content.read(from, cut ? from + cutAfter : to), bytesPerSecond, signal);
  await pipeline(Readable.from(body), response, { end: !cut });
  if (cut) response.socket?.destroySoon();
}

async function* paced(
  chunks: Iterable<Uint8Array>,
  bytesPerSecond: number | undefined,
  signal: AbortSignal,
): AsyncGenerator<Uint8Array> {
  for (const chunk of chunks) {
    if (!bytesPerSecond) {
      yield chunk;
      continue;
    }
    const step = Math.max(1, Math.round(bytesPerSecond / 20));
    for (let at = 0; at < chunk.length; at += step) {
      yield chunk.subarray(at, at + step);
      await sleep(50, undefined, { signal });
    }
  }
}
