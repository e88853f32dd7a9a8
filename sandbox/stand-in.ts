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
import { abortable } from '#node/cancellation';
import type { ServiceAddresses } from '#shared/settings/services';
import { freePort } from './free-port';
import { type Disturbance, type Reply, sendReply } from './reply';

/** A request that the stand-in has received, with its body decompressed. */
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
  /** Delays each answer. */
  readonly delayMs?: number;
  /** Delays each answer until this settles. */
  readonly until?: Promise<unknown>;
  /** Answers with this status, or closes the connection without an answer. */
  readonly refuse?: number | 'connection';
  /** Headers of the refusal. */
  readonly headers?: OutgoingHttpHeaders;
  /**
   * Closes the connection without an answer, but still carries out the request: at once, or only when `catchUp` is
   * called, as for a request that was delayed on its way.
   */
  readonly unanswered?: 'done' | 'late';
  /** Applies only to this route, named as in the stand-in. */
  readonly route?: string;
  /** Applies only to this number of requests. */
  readonly times?: number;
  /** The number of requests that are answered normally before. */
  readonly after?: number;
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

/** Part of the application's service addresses; a group may be incomplete. */
export type Addresses = {
  readonly [Name in keyof ServiceAddresses]?: ServiceAddresses[Name] extends string | readonly unknown[]
    ? ServiceAddresses[Name]
    : Partial<ServiceAddresses[Name]>;
};

/**
 * A small server on loopback that answers like an outside service. Each test starts the stand-ins that it needs; each
 * one has a free port and a state of its own.
 */
export class StandIn {
  readonly name: string;
  /** All received requests, the oldest first. */
  readonly requests: SeenRequest[] = [];
  /** The number of accepted connections. */
  connections = 0;
  /** Handles connections that switch to another protocol, such as WebSocket. */
  protected upgrade?: (request: IncomingMessage, socket: Duplex, head: Buffer) => void;
  readonly #routes: readonly Route[];
  readonly #addresses: (url: string) => Addresses;
  #server: Server | undefined;
  #port = 0;
  #behaviour: Behaviour = {};
  readonly #late: (() => Promise<Reply>)[] = [];

  /** `addresses` returns the entries of the services file that lead to this stand-in. */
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

  /** Uses the same port again after a stop. */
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

  /** Closes all open connections at once and refuses new ones. */
  async stop(): Promise<void> {
    const server = this.#server;
    if (!server) return;
    this.#server = undefined;
    const closed = once(server, 'close');
    server.close();
    server.closeAllConnections();
    await closed;
  }

  /** Replaces the previous behaviour. Without an argument, all requests are answered normally. */
  behave(behaviour: Behaviour = {}): void {
    this.#behaviour = behaviour;
  }

  /** Carries out the delayed requests in their order of arrival. */
  async catchUp(): Promise<void> {
    for (const work of this.#late.splice(0)) await work();
  }

  #behaviourFor(route: string | undefined): Behaviour {
    const { times = Number.POSITIVE_INFINITY, after = 0, ...behaviour } = this.#behaviour;
    if (times <= 0 || (behaviour.route && behaviour.route !== route)) return {};
    if (after > 0) {
      this.#behaviour = { ...behaviour, times, after: after - 1 };
      return {};
    }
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
      if (behaviour.until) await abortable(behaviour.until, gone.signal);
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
      if (incoming.socket.destroyed) return; // the client has gone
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
