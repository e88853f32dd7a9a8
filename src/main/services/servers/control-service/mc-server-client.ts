import type { RawData, WebSocket } from 'ws';
import { budgetHeaders } from '#node/budget';
import { messageOf } from '#node/errors';
import { errorOf } from '#node/failure';
import { request } from '#node/http';
import type { Failure } from '#shared/texts/failures';
import type { Stage } from '#shared/texts/stages';
import type { PerformancePoint } from '#shared/types/contract/servers/live';
import type { GameStatus, ServerStatusEvent } from '#shared/types/control/console';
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

/** The address and the secret token of a running service. Must never be sent to the window. */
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

/** An error response of a control service. */
export class McServerHttpError extends Error {
  override readonly name = 'McServerHttpError';
  /** The failure for the user, without technical details. */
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

/** A control service that ended before its response. The requested work may be done, half done or not begun. */
class ServiceLostError extends Error {
  override readonly name = 'ServiceLostError';
  readonly failure: Failure = { code: 'controlServiceEnded', values: {} };
}

/** The headers of every request to a control service. */
export const authHeaders = (token: string | undefined): Readonly<Record<string, string>> =>
  token ? { authorization: `Bearer ${token}` } : {};

/** An option that is forbidden, optional or required, depending on whether the route takes such a value. */
type Field<Name extends string, Value> = undefined extends Value
  ? { readonly [Key in Name]?: undefined }
  : object extends Value
    ? { readonly [Key in Name]?: Value }
    : { readonly [Key in Name]: Value };

type AskOptions<Name extends ControlRoute> = {
  readonly signal?: AbortSignal;
  /** The time that the service may wait for the internet; unlimited by default. */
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

/** All routes with JSON content; only pictures are sent as bytes. */
type JsonRoute = {
  [Name in ControlRoute]: Uint8Array extends RouteAnswer<Name> | RouteBody<Name> ? never : Name;
}[ControlRoute];

const fillIn = (path: string, params: Readonly<Record<string, string | number>>) =>
  path.replace(/:(\w+)/g, (_whole, name: string) => encodeURIComponent(String(params[name])));

/**
 * Sends a request to a service and returns its response. Throws a `FailureError` for a failure with a message for the
 * user, otherwise a `McServerHttpError` with the HTTP status, and a `ServiceLostError` when the service has ended.
 *
 * There is no timeout, because some requests take long, such as a stop that saves the world. A service that hangs is
 * killed, which also ends the request.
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
  const onLost = (cause: unknown): never => {
    if (signal?.aborted) throw cause;
    throw new ServiceLostError(`mc_server has ended: ${messageOf(cause)}`, { cause });
  };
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
  }).catch(onLost);
  if (answer.statusCode >= 200 && answer.statusCode < 300) {
    return (await answer.body.json().catch(onLost)) as RouteAnswer<Name>;
  }
  const text = await answer.body.text().catch(() => '');
  const route = method === 'POST' ? target : `${method} ${target}`; // the form that support knows from reports
  const error = new McServerHttpError(answer.statusCode, text, route);
  const isForPlayer = error.failure && error.failure.code !== 'unexpected';
  throw isForPlayer ? errorOf(error.failure, { cause: error }) : error;
}

type SocketPath = '/console/stream' | '/performance/stream';

interface StreamOptions<Path extends SocketPath> {
  readonly onMessage: (message: ControlStreams[Path]) => void;
  /** Called when the stream has closed, on either side. */
  readonly onClose?: () => void;
  readonly onError?: (error: Error) => void;
  readonly onOpen?: (socket: WebSocket) => void;
}

const incoming = new PacedWork();

/** Opens a stream of the service, without reconnecting after it has closed. */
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
  /** `phrase` is the translatable form of a message from the service itself, `timestamp` the time of the line. */
  readonly onLine: (line: string, phrase: Stage | undefined, timestamp: number) => void;
  /** `exitCode` is set when a game has ended; null after a signal. */
  readonly onStatus?: (
    status: GameStatus,
    exitCode?: number | null,
    reason?: ServerStatusEvent['reason'],
  ) => void;
  /** Called with all online players when the stream has begun, and after each change. */
  readonly onPlayers?: (players: readonly string[]) => void;
  /** Called when the stream is open. Earlier status changes are not repeated, so request the current status now. */
  readonly onOpen?: () => void;
  readonly onClose?: () => void;
}

/**
 * Forwards the console of a service: first the saved lines of this run, then all new ones. The returned function closes
 * the stream.
 */
export function relayConsoleWs(service: McServerConnection, options: ConsoleRelayOptions): () => void {
  const { serverId, onLine, onStatus, onPlayers, onOpen, onClose } = options;
  return openStream(service, '/console/stream', {
    onMessage: (event) => {
      if (event.type === 'console') onLine(event.line, event.phrase, event.timestamp);
      else if (event.type === 'server_status') onStatus?.(event.status, event.exitCode, event.reason);
      else if (event.type === 'players') onPlayers?.(event.players);
    },
    onError: (error) => console.error('[mcServerClient] console WS error:', serverId, error.message),
    onOpen,
    onClose,
  });
}

/** Forwards the performance data of this run, then one new point per second. */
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
