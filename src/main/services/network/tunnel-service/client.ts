import { EventEmitter, once } from 'node:events';
import { STATUS_CODES } from 'node:http';
import { isAbort, TimeoutError, throwIfAborted } from '#node/cancellation';
import { codeOf, messageOf } from '#node/errors';
import { knownFailureOf } from '#node/failure';
import { HttpError, requestText } from '#node/http';
import { services } from '#node/services';
import type { Failure } from '#shared/texts/failures';
import type { PlayitAnswer, PlayitOperations } from './answers';
import { isTransientPlayitNetworkError, KEY_CODES, PlayitApiError } from './errors';

const PATHS: Readonly<Record<keyof PlayitOperations, string>> = {
  agents_rundata: '/agents/rundata',
  tunnels_list: '/tunnels/list',
  v1_tunnels_list: '/v1/tunnels/list',
  tunnels_create: '/tunnels/create',
  v1_tunnels_create: '/v1/tunnels/create',
  tunnels_update: '/tunnels/update',
  tunnels_rename: '/tunnels/rename',
  tunnels_enable: '/tunnels/enable',
  tunnels_delete: '/tunnels/delete',
  tunnels_region_set: '/v1/tunnels/regionset',
  agents_routing_set: '/agents/routing/set',
  login_guest: '/login/guest',
};

/** How long a call waits for the agent's key while the application is getting one. */
const KEY_PATIENCE_MS = 30_000;
const ANSWER_MS = 15_000;

type AuthInvalid = (rejected: { readonly key: string; readonly code: string }) => unknown;

/** Asks the tunnel service in the name of this computer's agent. */
export class PlayitApiService {
  #key: string | undefined;
  /** Why there is none, unless somebody is getting one. */
  #withoutKey: Failure | undefined = { code: 'tunnelAgentNotReady', values: {} };
  /** Tells those who wait for a key that there is one, or will be none. */
  readonly #settled = new EventEmitter().setMaxListeners(0);
  #onAuthInvalid: AuthInvalid | undefined;
  #rejectedKey: string | undefined;

  constructor(private readonly keyPatienceMs = KEY_PATIENCE_MS) {}

  /** Lets the calls go that wait for a key. */
  setAgentKey(key: string): void {
    this.#key = key;
    this.#withoutKey = undefined;
    this.#rejectedKey = undefined;
    this.#settled.emit('key');
  }

  /** From now on calls fail at once: this computer is not linked, or no key could be had. */
  clearAgentKey(why: Failure = { code: 'tunnelAccountMissing', values: {} }): void {
    this.#key = undefined;
    this.#withoutKey = why;
    this.#settled.emit('key');
  }

  /** Somebody is getting a key: calls wait for it, and no longer fail at once. */
  expectAgentKey(): void {
    this.#withoutKey = undefined;
  }

  /** The key in use. While the first one is on its way, this waits for it, but not for ever. */
  async getAgentKey(signal?: AbortSignal): Promise<string> {
    const patience = AbortSignal.timeout(this.keyPatienceMs);
    const until = signal ? AbortSignal.any([signal, patience]) : patience;
    while (this.#key === undefined) {
      if (this.#withoutKey) throw withoutKey(this.#withoutKey);
      try {
        await once(this.#settled, 'key', { signal: until });
      } catch (error) {
        throwIfAborted(signal);
        throw withoutKey({ code: 'tunnelAgentNotReady', values: {} }, error);
      }
    }
    return this.#key;
  }

  /** Hears once of each key that the service declares dead. */
  setOnAuthInvalid(callback: AuthInvalid): void {
    this.#onAuthInvalid = callback;
  }

  /** Answers what the service said, be it a refusal. Fails when it could not be asked, or the key is dead. */
  async call<Operation extends keyof PlayitOperations>(
    operation: Operation,
    body: PlayitOperations[Operation]['body'],
    signal?: AbortSignal,
  ): Promise<PlayitAnswer<PlayitOperations[Operation]['data']>> {
    const key = await this.getAgentKey(signal);
    const text = await this.#post(PATHS[operation], body, key, signal);
    let answer: unknown;
    try {
      answer = JSON.parse(text);
    } catch (cause) {
      throw new PlayitApiError(`${operation} was answered with something other than JSON`, {
        kind: 'unknown',
        cause,
      });
    }
    this.#checkKey(answer, key, 200);
    if (typeof answer !== 'object' || answer === null) {
      throw new PlayitApiError(`${operation} was answered with ${text.slice(0, 100)}`, { kind: 'unknown' });
    }
    return answer as PlayitAnswer<PlayitOperations[Operation]['data']>;
  }

  /** `call` for those who want the success alone. A refusal fails with the whole answer, which holds its code. */
  async ask<Operation extends keyof PlayitOperations>(
    operation: Operation,
    body: PlayitOperations[Operation]['body'],
    signal?: AbortSignal,
  ): Promise<PlayitOperations[Operation]['data']> {
    const answer = await this.call(operation, body, signal);
    if (answer.status !== 'success') throw new Error(`${operation} failed: ${JSON.stringify(answer)}`);
    return answer.data;
  }

  async #post(path: string, body: object, key: string, signal?: AbortSignal): Promise<string> {
    try {
      return await requestText(services().tunnels.api + path, {
        method: 'POST',
        headers: { authorization: `Agent-Key ${key}` },
        body,
        timeoutMs: ANSWER_MS,
        signal,
      });
    } catch (error) {
      if (isAbort(error)) throw error;
      if (error instanceof HttpError) throw this.#refusal(path, error, key);
      throw unreachable(error);
    }
  }

  /** Proxies and gateways refuse with the same numbers: only the service's own word tells that a key is dead. */
  #refusal(path: string, error: HttpError, key: string): PlayitApiError {
    const { status, body } = error;
    try {
      this.#checkKey(JSON.parse(body), key, status);
    } catch (found) {
      if (found instanceof PlayitApiError) return found;
    }
    console.error(`[PlayitAPI] ${path} answered ${status}: ${body.slice(0, 500)}`);
    const isGateway = [502, 503, 504].includes(status);
    const said = body ? ` - ${body.slice(0, 500)}` : '';
    return new PlayitApiError(`HTTP ${status}: ${STATUS_CODES[status] ?? ''}${said}`, {
      kind: isGateway ? 'transient-network' : 'unknown',
      httpStatus: status,
      ...(isGateway && { failure: { code: 'tunnelServiceSilent', values: {} } }),
      cause: error,
    });
  }

  #checkKey(answer: unknown, key: string, httpStatus: number): void {
    const { data } = (answer ?? {}) as {
      readonly data?: { readonly type?: unknown; readonly message?: unknown };
    };
    const code = KEY_CODES.find((one) => one === data?.message);
    if (data?.type !== 'auth' || !code) return;
    // A late answer to a key that was replaced meanwhile says nothing of the new one.
    if (key === this.#key && key !== this.#rejectedKey) {
      this.#rejectedKey = key;
      void (async () => this.#onAuthInvalid?.({ key, code }))().catch((error) =>
        console.error('[PlayitAPI] A rejected key could not be dealt with:', messageOf(error)),
      );
    }
    throw new PlayitApiError(`Auth error: ${code}`, { kind: 'auth-invalid', code, httpStatus });
  }
}

/** No further attempt helps before somebody has linked this computer. */
const withoutKey = (failure: Failure, cause?: unknown) =>
  new PlayitApiError('There is no agent key', { kind: 'deterministic', code: 'NoAgentKey', failure, cause });

function unreachable(error: unknown): PlayitApiError {
  const isPassing =
    error instanceof TimeoutError ||
    codeOf(error) !== undefined ||
    knownFailureOf(error)?.code === 'serviceSilent' ||
    isTransientPlayitNetworkError(messageOf(error));
  return new PlayitApiError(messageOf(error), {
    kind: isPassing ? 'transient-network' : 'unknown',
    ...(isPassing && { failure: { code: 'tunnelServiceSilent', values: {} } }),
    cause: error,
  });
}
