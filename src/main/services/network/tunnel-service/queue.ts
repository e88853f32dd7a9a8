import { type RetryOptions, reliableRetry } from '#node/retry';
import { SerialQueue } from '#node/serial-queue';
import { isWorthAnotherTry } from './errors';

/** Repeats what the service may do at another attempt, and leaves the refusals that no attempt changes. */
const retryPlayit = <Result>(
  area: string,
  task: () => Promise<Result>,
  options: RetryOptions = {},
): Promise<Result> =>
  reliableRetry(task, {
    maxRetries: 4,
    shouldRetry: isWorthAnotherTry,
    onRetry: ({ attempt, nextDelayMs, healthOk, error }) =>
      console.warn(`[${area}] retry ${attempt} in ${nextDelayMs}ms (health=${healthOk})`, error),
    ...options,
  });

export interface TaskOptions {
  /** False: one attempt. */
  readonly retry?: boolean;
  readonly retryOptions?: RetryOptions;
}

/**
 * What changes tunnels, one thing after another. A task that runs must not add another one and wait for it: that would
 * wait for ever.
 */
export class PlayitTaskQueue {
  readonly #queue = new SerialQueue();

  add<Result>(task: () => Promise<Result>, options: TaskOptions = {}): Promise<Result> {
    const { retry = true, retryOptions } = options;
    return this.#queue.run(async () => {
      // Whoever gave up while others had their turn wants nothing any more.
      retryOptions?.signal?.throwIfAborted();
      return retry ? retryPlayit('PlayitQueue', task, retryOptions) : task();
    });
  }
}
