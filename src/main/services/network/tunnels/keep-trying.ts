import { abortableSleep } from '#node/cancellation';
import { messageOf } from '#node/errors';

const FIRST_PAUSE_MS = 3000;
const LONGEST_PAUSE_MS = 5 * 60_000;

/** The last turn of each piece of work. */
const turns = new Map<string, symbol>();

/**
 * Repeats work that has just failed until it succeeds, with longer and longer pauses. Whoever asks for the same work again
 * begins anew with the short ones.
 */
export async function keepTrying(name: string, work: () => Promise<unknown>): Promise<void> {
  const turn = Symbol(name);
  turns.set(name, turn);
  for (let pauseMs = FIRST_PAUSE_MS; ; pauseMs = Math.min(pauseMs * 2, LONGEST_PAUSE_MS)) {
    await abortableSleep(pauseMs);
    if (turns.get(name) !== turn) return;
    try {
      await work();
      return;
    } catch (error) {
      console.warn(`[Tunnels] "${name}" is tried again:`, messageOf(error));
    }
  }
}
