import { AsyncLocalStorage } from 'node:async_hooks';
import { Deadline, TimeoutError } from './cancellation';

/** A working network responds within this time. */
const SHORT_TEST_MS = 700;

/** Remembers the state of the network for one operation, so that its requests do not test it one by one. */
export class Connection {
  #hasAnswered = false;
  readonly #offline = new AbortController();

  #confirmation: Promise<unknown> | undefined;

  /**
   * With `isDoubtful`, the first request waits for a short test, for example after a request that found the computer
   * offline.
   */
  constructor(
    private readonly isReachable: (timeoutMs?: number) => Promise<boolean>,
    private readonly isDoubtful = false,
  ) {}

  /** Aborted as soon as the computer is known to be offline. */
  get signal(): AbortSignal {
    return this.#offline.signal;
  }

  get isOffline(): boolean {
    return this.signal.aborted;
  }

  /** Any response, even an error, proves that the computer is online. */
  noteResponse(): void {
    this.#hasAnswered = true;
  }

  /** Call this before each request. */
  async beforeRequest(): Promise<void> {
    if (this.isDoubtful) this.#confirmation ??= this.check(SHORT_TEST_MS);
    await this.#confirmation;
  }

  /** Tests whether the computer is online. */
  async check(timeoutMs?: number): Promise<boolean> {
    if (this.isOffline) return false;
    const isOnline = (await this.isReachable(timeoutMs)) || this.#hasAnswered;
    if (!isOnline) this.#offline.abort(new TimeoutError('This computer is offline'));
    return isOnline;
  }
}

/** How the current operation may use the network. */
interface NetworkContext {
  readonly connection?: Connection;
  /** Aborted when the time for outside services is over. */
  readonly budget?: AbortSignal;
}

const networkContext = new AsyncLocalStorage<NetworkContext>();

/** The connection of the current operation. Most operations have none, and wait until the network is back. */
export const connection = (): Connection | undefined => networkContext.getStore()?.connection;

/** Signals that end the requests of the current operation, besides the signals of its own. */
export function networkSignals(): readonly AbortSignal[] {
  const { connection: current, budget } = networkContext.getStore() ?? {};
  return [current?.signal, budget].filter((signal) => signal !== undefined);
}

export const runWithConnection = <Value>(
  networkConnection: Connection,
  work: () => Promise<Value>,
): Promise<Value> =>
  networkContext.run({ ...networkContext.getStore(), connection: networkConnection }, work);

/**
 * Limits the total time for all requests, retries and downloads of an operation. Afterwards they all fail at once,
 * but local work continues.
 */
export async function withinBudget<Value>(
  msLeft: number | undefined,
  work: () => Value | Promise<Value>,
): Promise<Value> {
  if (msLeft === undefined) return work();
  const budget = new Deadline();
  budget.setLimit(msLeft, 'The time for asking outside services is up');
  try {
    return await networkContext.run({ ...networkContext.getStore(), budget: budget.signal }, async () =>
      work(),
    );
  } finally {
    budget.end();
  }
}

/** Runs a part of an operation without its time limit, such as a download that a server needs. */
export const withoutBudget = <Value>(work: () => Promise<Value>): Promise<Value> =>
  networkContext.run({ ...networkContext.getStore(), budget: undefined }, work);

/**
 * Runs a download that may take longer than the time limit of its operation, but has to begin within it. `work` calls
 * `begun` when the first data arrives.
 */
export async function beginWithinBudget<Value>(
  work: (signal: AbortSignal, begun: () => void) => Promise<Value>,
): Promise<Value> {
  const { budget } = networkContext.getStore() ?? {};
  const download = new AbortController();
  const giveUp = () => download.abort(budget?.reason);
  const begun = () => budget?.removeEventListener('abort', giveUp);
  if (budget?.aborted) giveUp();
  budget?.addEventListener('abort', giveUp);
  try {
    return await withoutBudget(() => work(download.signal, begun));
  } finally {
    begun();
  }
}
