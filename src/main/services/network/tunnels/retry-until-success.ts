import { abortableSleep } from '#node/cancellation';
import { messageOf } from '#node/errors';

const FIRST_PAUSE_MS = 3000;
const MAX_PAUSE_MS = 5 * 60_000;

/** The latest call for each piece of work, by name. */
const latestCalls = new Map<string, symbol>();

/**
 * Repeats work that has failed until it succeeds, with growing pauses. A new call with the same name
 * replaces the old one and starts with short pauses again.
 */
export async function retryUntilSuccess(name: string, work: () => Promise<unknown>): Promise<void> {
  const call = Symbol(name);
  latestCalls.set(name, call);
  for (let pauseMs = FIRST_PAUSE_MS; ; pauseMs = Math.min(pauseMs * 2, MAX_PAUSE_MS)) {
    await abortableSleep(pauseMs);
    if (latestCalls.get(name) !== call) return;
    try {
      await work();
      return;
    } catch (error) {
      console.warn(`[Tunnels] "${name}" failed; trying again:`, messageOf(error));
    }
  }
}
