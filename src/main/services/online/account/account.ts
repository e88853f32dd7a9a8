import { abortable, isAbort, throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { computeDelayMs } from '#node/retry';
import type { SignedIn } from '#shared/types/contract/online/account';
import { waitForBackend } from '../backend';
import { initializeSupabaseCache } from '../mirror';
import { Presence } from './presence';

/** How long a sign-in waits for the rows of the account. */
const PATIENCE_MS = 10_000;
const RETRY = { initialDelayMs: 2000, maxDelayMs: 60_000, backoffStrategy: 'exponential' } as const;

/** An account that is signed in on this computer, until it is signed out. */
export class Account {
  readonly #end = new AbortController();
  readonly presence: Presence;
  /** Resolves when its rows are there, which may take until the network is back. Fails when it is signed out before. */
  readonly data: Promise<void>;

  constructor(readonly user: SignedIn['user']) {
    this.presence = new Presence(user.id);
    this.data = this.#fill();
    this.data.catch(() => {});
  }

  /** Aborted when the account is signed out. */
  get signal(): AbortSignal {
    return this.#end.signal;
  }

  /** Nothing of the account is read or written from now on. */
  close(): void {
    this.#end.abort();
    this.presence.stop();
  }

  async #fill(): Promise<void> {
    for (let attempt = 1; ; attempt++) {
      try {
        await initializeSupabaseCache(this.user.id);
        return throwIfAborted(this.signal);
      } catch (error) {
        throwIfAborted(this.signal);
        console.warn('[Account] The rows of the account were not read:', messageOf(error));
      }
      await waitForBackend(computeDelayMs(attempt, RETRY), this.signal);
    }
  }
}

/** Waits a while for the rows of the account. They are still read afterwards. */
export async function readAccount({ data }: Account): Promise<void> {
  try {
    await abortable(data, AbortSignal.timeout(PATIENCE_MS));
  } catch (error) {
    if (isAbort(error)) throw error;
    throw new FailureError('accountDataLate', undefined, { cause: error });
  }
}
