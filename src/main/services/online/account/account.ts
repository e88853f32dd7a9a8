import { abortable, isAbort, throwIfAborted, timeLimit } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { computeDelayMs } from '#node/retry';
import type { SignedIn } from '#shared/types/contract/online/account';
import { waitForBackend } from '../backend';
import { initializeSupabaseCache } from '../mirror';
import { Presence } from './presence';

/** How long a sign-in waits for the account's rows. */
const TIMEOUT_MS = 10_000;
const RETRY = { initialDelayMs: 2000, maxDelayMs: 60_000, backoffStrategy: 'exponential' } as const;

/** The account that is signed in on this computer, until it is signed out. */
export class Account {
  readonly #end = new AbortController();
  readonly presence: Presence;
  /**
   * Resolves when the account's rows are loaded, which may take until the network is back. Rejects when the
   * account is signed out first.
   */
  readonly data: Promise<void>;

  constructor(readonly user: SignedIn['user']) {
    this.presence = new Presence(user.id);
    this.data = this.#loadRows();
    this.data.catch(() => {});
  }

  /** Aborted when the account is signed out. */
  get signal(): AbortSignal {
    return this.#end.signal;
  }

  /** Stops reading and writing the account's data. */
  close(): void {
    this.#end.abort();
    this.presence.stop();
  }

  async #loadRows(): Promise<void> {
    for (let attempt = 1; ; attempt++) {
      try {
        await initializeSupabaseCache(this.user.id);
        return throwIfAborted(this.signal);
      } catch (error) {
        throwIfAborted(this.signal);
        console.warn("[Account] Could not load the account's data:", messageOf(error));
      }
      await waitForBackend(computeDelayMs(attempt, RETRY), this.signal);
    }
  }
}

/** Waits for the account's rows, for a limited time. Loading continues afterwards. */
export async function waitForAccountData({ data }: Account): Promise<void> {
  try {
    await abortable(data, timeLimit(TIMEOUT_MS));
  } catch (error) {
    if (isAbort(error)) throw error;
    throw new FailureError('accountDataLate', undefined, { cause: error });
  }
}
