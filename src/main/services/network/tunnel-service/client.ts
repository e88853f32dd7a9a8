import { EventEmitter, once } from 'node:events';
import { STATUS_CODES } from 'node:http';
import { isAbort, TimeoutError, throwIfAborted, timeLimit } from '#node/cancellation';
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

/** The requests that change nothing. */
const READS: readonly string[] = [PATHS.agents_rundata, PATHS.tunnels_list, PATHS.v1_tunnels_list];

/** How long a call waits for the agent's key while it is being loaded or created. */
const KEY_TIMEOUT_MS = 30_000;
const ANSWER_MS = 15_000;

type AuthInvalid = (rejected: { readonly key: string; readonly code: string }) => unknown;

/** Calls the tunnel service with the key of this computer's agent. */
export class PlayitApiService {
  #key: string | undefined;
  /** Why there is no key. Undefined while a key is being loaded or created. */
  #missingKeyReason: Failure | undefined = { code: 'tunnelAgentNotReady', values: {} };
  /** Emits 'key' when a key was set, or when there will be none. */
  readonly #keyEvents = new EventEmitter().setMaxListeners(0);
  #onAuthInvalid: AuthInvalid | undefined;
  #rejectedKey: string | undefined;

  constructor(private readonly keyTimeoutMs = KEY_TIMEOUT_MS) {}

  /** Sets the key, and continues the calls that wait for it. */
  setAgentKey(key: string): void {
    this.#key = key;
    this.#missingKeyReason = undefined;
    this.#rejectedKey = undefined;
    this.#keyEvents.emit('key');
  }

  /** Removes the key. Calls then fail at once, because this computer is not linked or no key could be created. */
  clearAgentKey(why: Failure = { code: 'tunnelAccountMissing', values: {} }): void {
    this.#key = undefined;
    this.#missingKeyReason = why;
    this.#keyEvents.emit('key');
  }

  /** Call before loading or creating a key: calls then wait for the key instead of failing at once. */
  expectAgentKey(): void {
    this.#missingKeyReason = undefined;
  }

  /** The current key. Waits for a limited time while the first key is being loaded or created. */
  async getAgentKey(signal?: AbortSignal): Promise<string> {
    const until = timeLimit(this.keyTimeoutMs, signal);
    while (this.#key === undefined) {
      if (this.#missingKeyReason) throw missingKeyError(this.#missingKeyReason);
      try {
        await once(this.#keyEvents, 'key', { signal: until });
      } catch (error) {
        throwIfAborted(signal);
        throw missingKeyError({ code: 'tunnelAgentNotReady', values: {} }, error);
      }
    }
    return this.#key;
  }

  /** Sets a callback that runs once for each key that the service rejects. */
  setOnAuthInvalid(callback: AuthInvalid): void {
    this.#onAuthInvalid = callback;
  }

  /** Returns the service's answer, including refusals. Throws when the service cannot be reached or rejects the key. */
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

  /**
   * Like `call`, but returns only the data. Throws on a refusal, with the whole answer in the message
   * because it contains the code.
   */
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
        isRepeatable: READS.includes(path),
        signal,
      });
    } catch (error) {
      if (isAbort(error)) throw error;
      if (error instanceof HttpError) throw this.#refusal(path, error, key);
      throw unreachable(error);
    }
  }

  /** Proxies answer with the same HTTP statuses, so only the service's own code proves that the key is invalid. */
  #refusal(path: string, error: HttpError, key: string): PlayitApiError {
    const { status, body } = error;
    try {
      this.#checkKey(JSON.parse(body), key, status);
    } catch (refusal) {
      if (refusal instanceof PlayitApiError) return refusal;
    }
    console.error(`[PlayitAPI] ${path} answered ${status}: ${body.slice(0, 500)}`);
    const isGateway = [502, 503, 504].includes(status);
    const details = body ? ` - ${body.slice(0, 500)}` : '';
    return new PlayitApiError(`HTTP ${status}: ${STATUS_CODES[status] ?? ''}${details}`, {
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
    // A late answer about a replaced key does not concern the new key.
    if (key === this.#key && key !== this.#rejectedKey) {
      this.#rejectedKey = key;
      void (async () => this.#onAuthInvalid?.({ key, code }))().catch((error) =>
        console.error('[PlayitAPI] Could not handle a rejected key:', messageOf(error)),
      );
    }
    throw new PlayitApiError(`Auth error: ${code}`, { kind: 'auth-invalid', code, httpStatus });
  }
}

/** Not retried: the caller has waited for the key already, or the user has to link this computer first. */
const missingKeyError = (failure: Failure, cause?: unknown) =>
  new PlayitApiError('There is no agent key', { kind: 'deterministic', code: 'NoAgentKey', failure, cause });

function unreachable(error: unknown): PlayitApiError {
  const isTransient =
    error instanceof TimeoutError ||
    codeOf(error) !== undefined ||
    knownFailureOf(error)?.code === 'serviceSilent' ||
    isTransientPlayitNetworkError(messageOf(error));
  return new PlayitApiError(messageOf(error), {
    kind: isTransient ? 'transient-network' : 'unknown',
    ...(isTransient && { failure: { code: 'tunnelServiceSilent', values: {} } }),
    cause: error,
  });
}
