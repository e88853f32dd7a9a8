import type { RawData, WebSocket } from 'ws';
import { budgetHeaders } from '#node/budget';
import { errorOf } from '#node/failure';
import { request } from '#node/http';
import type { Failure } from '#shared/texts/failures';
import type { Stage } from '#shared/texts/stages';
import type { PerformancePoint } from '#shared/types/contract/servers/live';
import type { GameStatus } from '#shared/types/control/console';
import type { ControlRefusal } from '#shared/types/control/route';
import type {
  ControlRoute,
  ControlStreams,
  RouteAnswer,
  RouteBody,
  RouteParams,
  RouteQuery,
} from '#shared/types/control/routes';
import { PacedWork } from './paced-work';

/** Where a running service answers, and what it wants to see. Never for the window. */
export interface McServerConnection {
  readonly url: string;
  readonly token: string;
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/** A control service refused a request. */
export class McServerHttpError extends Error {
  override readonly name = 'McServerHttpError';
  /** What the service said, without what only logs need. */
  readonly failure?: Failure;

  constructor(
    readonly status: number,
    readonly responseBody: string,
    route: string,
  ) {
    super(`mc_server ${route} returned ${status}: ${responseBody}`);
    const { error, failure } = (parsed(responseBody) ?? {}) as Partial<ControlRefusal>;
    this.failure = failure ?? (error ? { code: 'unexpected', values: { detail: error } } : undefined);
  }
}

/** What every request to a control service carries. */
export const authHeaders = (token: string | undefined): Readonly<Record<string, string>> =>
  token ? { authorization: `Bearer ${token}` } : {};

type Field<Name extends string, Value> = undefined extends Value
  ? { readonly [Key in Name]?: undefined }
  : object extends Value
    ? { readonly [Key in Name]?: Value }
    : { readonly [Key in Name]: Value };

type AskOptions<Name extends ControlRoute> = {
  readonly signal?: AbortSignal;
  /** How long the service may still wait for everything outside this computer; no limit when nothing is said. */
  readonly outsideMs?: number;
} & Field<'body', RouteBody<Name>> &
  Field<'query', RouteQuery<Name>> &
  Field<'params', unknown extends RouteParams<Name> ? undefined : RouteParams<Name>>;

interface AnyOptions {
  readonly params?: Readonly<Record<string, string | number>>;
  readonly query?: Readonly<Record<string, string>>;
  readonly body?: object;
  readonly signal?: AbortSignal;
  readonly outsideMs?: number;
}

/** Pictures travel as bytes, everything else as JSON. */
type JsonRoute = {
  [Name in ControlRoute]: Uint8Array extends RouteAnswer<Name> | RouteBody<Name> ? never : Name;
}[ControlRoute];

const fillIn = (path: string, params: Readonly<Record<string, string | number>>) =>
  path.replace(/:(\w+)/g, (_whole, name: string) => encodeURIComponent(String(params[name])));

/**
 * Asks a service, and returns what it says. A refusal that the player is to read fails with a `FailureError`, every
 * other one with a `McServerHttpError`, by whose status callers tell one from another.
 *
 * An answer takes as long as the work behind it: a stop lasts until the world is saved. Whoever waits is not left
 * hanging, because a service that no longer answers at all is ended, and its connections with it.
 */
export async function askService<Name extends JsonRoute>(
  { url, token }: McServerConnection,
  name: Name,
  ...[options]: object extends AskOptions<Name> ? [AskOptions<Name>?] : [AskOptions<Name>]
): Promise<RouteAnswer<Name>> {
  const { params = {}, query = {}, body, signal, outsideMs } = (options ?? {}) as AnyOptions;
  const [method, path] = name.split(' ') as ['GET' | 'POST' | 'PUT' | 'DELETE', string];
  const search = new URLSearchParams(query).toString();
  const target = fillIn(path, params) + (search && `?${search}`);
  const answer = await request(url + target, {
    method,
    headers: {
      ...authHeaders(token),
      ...budgetHeaders(outsideMs),
      ...(method !== 'GET' && { 'content-type': 'application/json' }),
    },
    body: body === undefined ? undefined : JSON.stringify(body),
    signal,
    headersTimeout: 0,
    bodyTimeout: 0,
  });
  if (answer.statusCode >= 200 && answer.statusCode < 300) {
    return (await answer.body.json()) as RouteAnswer<Name>;
  }
  const text = await answer.body.text().catch(() => '');
  const route = method === 'POST' ? target : `${method} ${target}`;
  const error = new McServerHttpError(answer.statusCode, text, route);
  const isForPlayer = error.failure && error.failure.code !== 'unexpected';
  throw isForPlayer ? errorOf(error.failure, { cause: error }) : error;
}

type SocketPath = '/console/stream' | '/performance/stream';

interface StreamOptions<Path extends SocketPath> {
  readonly onMessage: (message: ControlStreams[Path]) => void;
  /** Hears of the end, whoever brought it about. */
  readonly onClose?: () => void;
  readonly onError?: (error: Error) => void;
  readonly onOpen?: (socket: WebSocket) => void;
}

const incoming = new PacedWork();

/** Follows one of the service's streams. It is not opened again once it has closed. */
export function openStream<Path extends SocketPath>(
  { url, token }: McServerConnection,
  path: Path,
  options: StreamOptions<Path>,
): () => void {
  let socket: WebSocket | undefined;
  let isUnwanted = false;
  const open = async () => {
    const { WebSocket } = await import('ws');
    if (isUnwanted) return options.onClose?.();
    const opened = new WebSocket(url.replace(/^http/, 'ws') + path, { headers: authHeaders(token) });
    socket = opened;
    opened.on('open', () => incoming.add(() => options.onOpen?.(opened)));
    opened.on('close', () => incoming.add(() => options.onClose?.()));
    opened.on('error', (error) => {
      if (!isUnwanted) options.onError?.(error);
    });
    opened.on('message', (data: RawData) =>
      incoming.add(() => {
        const message = parsed(String(data));
        if (typeof message === 'object' && message !== null)
          options.onMessage(message as ControlStreams[Path]);
      }),
    );
  };
  void open();
  return () => {
    isUnwanted = true;
    socket?.close();
  };
}

export interface ConsoleRelayOptions {
  readonly serverId: string;
  /** `phrase`: the same for the user's language, where the service itself has said it. */
  readonly onLine: (line: string, phrase?: Stage) => void;
  /** `exitCode` comes with the end of a game; null when a signal ended it. */
  readonly onStatus?: (status: GameStatus, exitCode?: number | null) => void;
  /** From here on no status is missed; one from before is not told again, so this is the moment to ask for it. */
  readonly onOpen?: () => void;
  readonly onClose?: () => void;
}

/**
 * Hands on the console of a service: first the lines that it kept of this run, then every new one. The returned
 * function ends the relay.
 */
export function relayConsoleWs(service: McServerConnection, options: ConsoleRelayOptions): () => void {
  const { serverId, onLine, onStatus, onOpen, onClose } = options;
  return openStream(service, '/console/stream', {
    onMessage: (event) => {
      if (event.type === 'console') onLine(event.line, event.phrase);
      else if (event.type === 'server_status') onStatus?.(event.status, event.exitCode);
    },
    onError: (error) => console.error('[mcServerClient] console WS error:', serverId, error.message),
    onOpen,
    onClose,
  });
}

/** Hands on what was measured of the run so far, then a new point each second. */
export function relayPerformanceWs(
  service: McServerConnection,
  serverId: string,
  onPoint: (point: PerformancePoint) => void,
): () => void {
  return openStream(service, '/performance/stream', {
    onMessage: (event) => {
      for (const point of event.type === 'history' ? event.history : [event.point]) onPoint(point);
    },
    onError: (error) => console.error('[mcServerClient] performance WS error:', serverId, error.message),
  });
}
