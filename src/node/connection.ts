import { AsyncLocalStorage } from 'node:async_hooks';
import { TimeoutError } from './cancellation';

/** What a piece of work has learned of the network, so that not each of its requests has to find out for itself. */
export class Connection {
  #hasAnswered = false;
  readonly #offline = new AbortController();

  constructor(private readonly isReachable: () => Promise<boolean>) {}

  /** Aborted as soon as the machine is known to be offline. */
  get signal(): AbortSignal {
    return this.#offline.signal;
  }

  get isOffline(): boolean {
    return this.signal.aborted;
  }

  /** Somebody has answered, and be it with a refusal: whatever fails from now on, the machine is online. */
  noteAnswer(): void {
    this.#hasAnswered = true;
  }

  /** Finds out whether the machine is online. */
  async check(): Promise<boolean> {
    if (this.isOffline) return false;
    const isOnline = (await this.isReachable()) || this.#hasAnswered;
    if (!isOnline) this.#offline.abort(new TimeoutError('This computer is offline'));
    return isOnline;
  }
}

const current = new AsyncLocalStorage<Connection>();

/** That of the work which this call is part of. Most work has none, and waits until the network is back. */
export const connection = (): Connection | undefined => current.getStore();

export const runWith = <Value>(known: Connection, work: () => Promise<Value>): Promise<Value> =>
  current.run(known, work);
