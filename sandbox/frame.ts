import { once } from 'node:events';
import {
  createServer,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type OutgoingHttpHeaders,
  type Server,
  type ServerResponse,
} from 'node:http';
import type { Duplex } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import { gunzipSync, inflateSync } from 'node:zlib';
import type { ServiceAddresses } from '#shared/settings/services';
import { freePort } from './free-port';
import { type Disturbance, type Reply, sendReply } from './reply';

/** What a stand-in was asked. The body is unpacked when it came compressed. */
export interface SeenRequest {
  readonly method: string;
  readonly path: string;
  readonly query: URLSearchParams;
  readonly headers: IncomingHttpHeaders;
  readonly body: Buffer;
}

type Params = Readonly<Record<string, string>>;
export type Answer = Reply | ((request: SeenRequest, params: Params) => Reply | Promise<Reply>);

/** By method and path: "GET /versions/:id", where ":id" is one part of the path and "*" is any rest. */
export type Routes = Readonly<Record<string, Answer>>;

export interface Behaviour extends Disturbance {
  /** Waits so long before it answers. */
  readonly delayMs?: number;
  /** Answers with this status, or closes the connection without an answer. */
  readonly refuse?: number | 'connection';
  /** Of the refusal. */
  readonly headers?: OutgoingHttpHeaders;
  /**
   * Closes the connection without an answer, and yet does what it was asked: at once, or only when `catchUp` is called,
   * as with a request that was on its way for long.
   */
  readonly unanswered?: 'done' | 'late';
  /** Only on this route, named as it is in the stand-in. */
  readonly route?: string;
  /** Only for so many requests; then all is well again. */
  readonly times?: number;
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

/** Some addresses of the application's settings, and of a group among them those that are meant. */
export type Addresses = {
  readonly [Name in keyof ServiceAddresses]?: ServiceAddresses[Name] extends string | readonly unknown[]
    ? ServiceAddresses[Name]
    : Partial<ServiceAddresses[Name]>;
};

/**
 * A small server on loopback that answers as an outside service does. A test starts the ones it needs; each has a
 * free port and a memory of its own.
 */
export class StandIn {
  readonly name: string;
  /** Everything that it was asked, the oldest first. */
  readonly requests: SeenRequest[] = [];
  /** How often somebody has connected to it. */
  connections = 0;
  /** Takes over connections that go on in another protocol, such as WebSocket. */
  protected upgrade?: (request: IncomingMessage, socket: Duplex, head: Buffer) => void;
  readonly #routes: readonly Route[];
  readonly #addresses: (url: string) => Addresses;
  #server: Server | undefined;
  #port = 0;
  #behaviour: Behaviour = {};
  readonly #late: (() => Promise<Reply>)[] = [];

  /** `addresses` is its part of the services file: how the application is led here. */
  constructor(name: string, routes: Routes, addresses: (url: string) => Addresses = () => ({})) {
    this.name = name;
    this.#routes = Object.entries(routes).map(compile);
    this.#addresses = addresses;
  }

  get url(): string {
    if (!this.#port) throw new Error(`The stand-in "${this.name}" has not been started`);
    return `http://127.0.0.1:${this.#port}`;
  }

  get addresses(): Addresses {
    return this.#addresses(this.url);
  }

  /** After a stop, it comes back on the same port. */
  async start(): Promise<this> {
    if (this.#server) return this;
    const port = this.#port || (await freePort());
    if (this.#server) return this;
    this.#port = port;
    const server = createServer((request, response) => void this.#serve(request, response));
    server.on('connection', () => {
      this.connections += 1;
    });
    if (this.upgrade) server.on('upgrade', this.upgrade);
    this.#server = server;
    try {
      await once(server.listen(this.#port, '127.0.0.1'), 'listening');
    } catch (error) {
      this.#server = undefined;
      throw error;
    }
    return this;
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

  /** Does now what it was asked while it was "late", in the order in which it came. */
  async catchUp(): Promise<void> {
    for (const work of this.#late.splice(0)) await work();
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
      if (behaviour.delayMs) await sleep(behaviour.delayMs, undefined, { signal: gone.signal });
      if (behaviour.refuse === 'connection') {
        response.destroy();
        return;
      }
      const act = () => answer(route, asked, request, this.name);
      if (behaviour.unanswered) {
        if (behaviour.unanswered === 'late') this.#late.push(act);
        else await act();
        response.destroy();
        return;
      }
      const reply = behaviour.refuse ? { status: behaviour.refuse, headers: behaviour.headers } : await act();
      await sendReply(reply, request, response, behaviour, gone.signal);
    } catch (error) {
      if (incoming.socket.destroyed) return; // nobody waits for the answer any more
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
