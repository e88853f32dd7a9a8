import { abortableSleep, throwIfAborted } from '#node/cancellation';
import { Listeners } from '#node/listeners';

/** One lost request says nothing yet. */
const SILENT_AFTER = 2;

let unanswered = 0;
const listeners = new Listeners<[isInReach: boolean]>('Reach of the backend');

/** Hears when the backend does not answer any more, and when it does again. */
export const onReachChange = (listener: (isInReach: boolean) => unknown): (() => void) =>
  listeners.add(listener);

const isInReach = (): boolean => unanswered < SILENT_AFTER;

/** To be told of every request. */
export function noteAnswer(isAnswered: boolean): void {
  const before = isInReach();
  unanswered = isAnswered ? 0 : unanswered + 1;
  if (isInReach() !== before) listeners.tell(!before);
}

/** Waits before another attempt, at most until the backend answers again. */
export async function waitForBackend(ms: number, signal?: AbortSignal): Promise<void> {
  const back = new AbortController();
  const stop = listeners.add((isThere) => isThere && back.abort());
  try {
    await abortableSleep(ms, signal ? AbortSignal.any([signal, back.signal]) : back.signal);
  } catch {
    throwIfAborted(signal);
  } finally {
    stop();
  }
}
