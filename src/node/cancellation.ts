export class AbortError extends Error {
  override readonly name = 'AbortError';
  constructor() {
    super('Aborted');
  }
}

/** True for our own and for the runtime's cancellation. */
export const isAbort = (error: unknown): boolean => error instanceof Error && error.name === 'AbortError';

export function throwIfAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new AbortError();
}

/** Waits; a cancellation ends the wait with an `AbortError`. */
export function abortableSleep(ms: number, signal?: AbortSignal): Promise<void> {
  if (ms <= 0) return Promise.resolve();
  return new Promise((resolve, reject) => {
    if (signal?.aborted) return reject(new AbortError());
    const cancel = () => {
      clearTimeout(timer);
      reject(new AbortError());
    };
    const timer = setTimeout(() => {
      signal?.removeEventListener('abort', cancel);
      resolve();
    }, ms);
    signal?.addEventListener('abort', cancel, { once: true });
  });
}
