import { abortableSleep } from '#node/cancellation';
import type { Companion } from './companion';

/** How long a browser may take to open its window. */
const PATIENCE_MS = 10_000;

/** The companion's number for the window of that process and title, as soon as there is one. */
export async function findWindow(
  companion: Companion,
  process: number,
  title: string,
  patienceMs = PATIENCE_MS,
): Promise<number | undefined> {
  const end = performance.now() + patienceMs;
  for (;;) {
    const window = await companion.ask('window.find', { process, title });
    if (typeof window === 'number') return window;
    if (performance.now() >= end) return undefined;
    await abortableSleep(50);
  }
}
