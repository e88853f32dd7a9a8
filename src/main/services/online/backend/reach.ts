import { abortableSleep, throwIfAborted } from '#node/cancellation';
import { Listeners } from '#node/listeners';

/** A single lost request does not prove that the backend is offline. */
const SILENT_AFTER = 2;

let unansweredRequests = 0;
const listeners = new Listeners<[isInReach: boolean]>('Reach of the backend');

/** Calls the listener when the backend stops answering, and when it answers again. */
export const onReachChange = (listener: (isInReach: boolean) => unknown): (() => void) =>
  listeners.add(listener);

const isInReach = (): boolean => unansweredRequests < SILENT_AFTER;

/** Must be called after each request to the backend. */
export function recordAnswer(isAnswered: boolean): void {
  const before = isInReach();
  unansweredRequests = isAnswered ? 0 : unansweredRequests + 1;
  if (isInReach() !== before) listeners.tell(!before);
}

/** Waits before a retry, but returns early when the backend answers again. */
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
