import type { RawData, WebSocket } from 'ws';
import { request } from '#node/http';
import type { PerformancePoint } from '#shared/types/contract/servers/live';
import { PacedWork } from './paced-work';

export type GameOutput = 'stdout' | 'stderr';

export interface RequestLimits {
  readonly signal?: AbortSignal;
}

/** A control service refused a POST. */
export class McServerHttpError extends Error {
  override readonly name = 'McServerHttpError';

  constructor(
    readonly status: number,
    readonly responseBody: string,
    path: string,
  ) {
    super(`mc_server ${path} returned ${status}: ${responseBody}`);
  }
}

/** What every request to a control service carries. */
export const authHeaders = (token: string | undefined): Readonly<Record<string, string>> =>
  token ? { authorization: `Bearer ${token}` } : {};

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/**
 * An answer takes as long as the work behind it: a stop lasts until the world is saved. Whoever waits is not left
 * hanging, because a service that no longer answers at all is ended, and its connections with it.
 */
async function ask(
  method: 'GET' | 'POST' | 'PUT' | 'DELETE',
  url: string,
  token: string,
  path: string,
  body?: unknown,
  { signal }: RequestLimits = {},
): Promise<unknown> {
  const answer = await request(url + path, {
    method,
    headers: { ...authHeaders(token), ...(method !== 'GET' && { 'content-type': 'application/json' }) },
    body: body === undefined ? undefined : JSON.stringify(body),
    signal,
    headersTimeout: 0,
    bodyTimeout: 0,
  });
  if (answer.statusCode >= 200 && answer.statusCode < 300) return parsed(await answer.body.text());
  const text = await answer.body.text().catch(() => '');
  if (method === 'POST') throw new McServerHttpError(answer.statusCode, text, path);
  throw new Error(`mc_server ${method} ${path} returned ${answer.statusCode}: ${text}`);
}

type Ask = (
  url: string,
  token: string,
  path: string,
  body?: unknown,
  limits?: RequestLimits,
) => Promise<unknown>;

/*
 * All four answer what the service said, or null when that was nothing or no JSON. Only a refused POST fails with a
 * `McServerHttpError`, by whose status callers tell one refusal from another.
 */
export const mcGet = (url: string, token: string, path: string, limits?: RequestLimits): Promise<unknown> =>
  ask('GET', url, token, path, undefined, limits);
export const mcPost: Ask = (...args) => ask('POST', ...args);
export const mcPut: Ask = (...args) => ask('PUT', ...args);
export const mcDelete: Ask = (...args) => ask('DELETE', ...args);

type Message = Readonly<Record<string, unknown>>;

interface StreamOptions {
  readonly onMessage: (message: Message) => void;
  /** Hears of the end, whoever brought it about. */
  readonly onClose?: () => void;
  readonly onError?: (error: Error) => void;
  readonly onOpen?: (socket: WebSocket) => void;
}

const incoming = new PacedWork();

/** Follows one of the service's streams. It is not opened again once it has closed. */
export function openStream(url: string, token: string, path: string, options: StreamOptions): () => void {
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
        if (typeof message === 'object' && message !== null) options.onMessage(message as Message);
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
  readonly onLine: (line: string, stream: GameOutput) => void;
  readonly onStatus?: (status: string) => void;
  /** From here on no status is missed; one from before is not told again, so this is the moment to ask for it. */
  readonly onOpen?: () => void;
  readonly onClose?: () => void;
}

/**
 * Hands on the console of a service: first the lines that it kept of this run, then every new one. The returned
 * function ends the relay.
 */
export function relayConsoleWs(url: string, token: string, options: ConsoleRelayOptions): () => void {
  const { serverId, onLine, onStatus, onOpen, onClose } = options;
  return openStream(url, token, '/console/stream', {
    onMessage: ({ type, line, stream, status }) => {
      if (type === 'console' && typeof line === 'string') {
        onLine(line, stream === 'stderr' ? 'stderr' : 'stdout');
      } else if (type === 'server_status' && typeof status === 'string') {
        onStatus?.(status);
      }
    },
    onError: (error) => console.error('[mcServerClient] console WS error:', serverId, error.message),
    onOpen,
    onClose,
  });
}

/** Hands on what was measured of the run so far, then a new point each second. */
export function relayPerformanceWs(
  url: string,
  token: string,
  serverId: string,
  onPoint: (point: PerformancePoint) => void,
): () => void {
  return openStream(url, token, '/performance/stream', {
    onMessage: ({ type, point, history }) => {
      if (type === 'update' && point) onPoint(point as PerformancePoint);
      if (type === 'history' && Array.isArray(history)) for (const each of history) onPoint(each);
    },
    onError: (error) => console.error('[mcServerClient] performance WS error:', serverId, error.message),
  });
}
