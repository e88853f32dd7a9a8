import { AsyncLocalStorage } from 'node:async_hooks';
import { Deadline, TimeoutError } from './cancellation';

/** A network that is back answers within this time. */
const SHORT_LOOK_MS = 700;

/** What a piece of work has learned of the network, so that not each of its requests has to find out for itself. */
export class Connection {
  #hasAnswered = false;
  readonly #offline = new AbortController();

  #confirmation: Promise<unknown> | undefined;

  /** With `isDoubtful`, as after it was found to be offline, the first request waits for a short look. */
  constructor(
    private readonly isReachable: (timeoutMs?: number) => Promise<boolean>,
    private readonly isDoubtful = false,
  ) {}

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

  /** Whoever is about to ask somebody calls this first. */
  async confirm(): Promise<void> {
    if (this.isDoubtful) this.#confirmation ??= this.check(SHORT_LOOK_MS);
    await this.#confirmation;
  }

  /** Finds out whether the machine is online. */
  async check(timeoutMs?: number): Promise<boolean> {
    if (this.isOffline) return false;
    const isOnline = (await this.isReachable(timeoutMs)) || this.#hasAnswered;
    if (!isOnline) this.#offline.abort(new TimeoutError('This computer is offline'));
    return isOnline;
  }
}

/** How the work that a call is part of may use the network. */
interface Surroundings {
  readonly connection?: Connection;
  /** Aborted when the time for everything outside this computer is up. */
  readonly budget?: AbortSignal;
}

const current = new AsyncLocalStorage<Surroundings>();

/** That of the work which this call is part of. Most work has none, and waits until the network is back. */
export const connection = (): Connection | undefined => current.getStore()?.connection;

/** What ends the requests of the work which this call is part of, besides its own signals. */
export function outsideSignals(): readonly AbortSignal[] {
  const { connection: known, budget } = current.getStore() ?? {};
  return [known?.signal, budget].filter((signal) => signal !== undefined);
}

export const runWith = <Value>(known: Connection, work: () => Promise<Value>): Promise<Value> =>
  current.run({ ...current.getStore(), connection: known }, work);

/**
 * Runs work whose requests, retries and downloads together may take this long. When the time is up they fail, and
 * further ones at once; whatever is done on this computer goes on.
 */
export async function withinBudget<Value>(
  msLeft: number | undefined,
  work: () => Value | Promise<Value>,
): Promise<Value> {
  if (msLeft === undefined) return work();
  const budget = new Deadline();
  budget.allow(msLeft, 'The time for asking outside services is up');
  try {
    return await current.run({ ...current.getStore(), budget: budget.signal }, async () => work());
  } finally {
    budget.end();
  }
}

/** Runs a part of such work that is worth waiting for, such as fetching what a server cannot do without. */
export const beyondBudget = <Value>(work: () => Promise<Value>): Promise<Value> =>
  current.run({ ...current.getStore(), budget: undefined }, work);
