import { abortableSleep } from '#node/cancellation';
import type { DesktopHelper } from './desktop-helper';

/** How long a browser may take to open its window. */
const TIMEOUT_MS = 10_000;

/** Waits for the window with this process and title, and returns the helper's number for it. */
export async function findWindow(
  helper: DesktopHelper,
  process: number,
  title: string,
  timeoutMs = TIMEOUT_MS,
): Promise<number | undefined> {
  const end = performance.now() + timeoutMs;
  for (;;) {
    const window = await helper.ask('window.find', { process, title });
    if (typeof window === 'number') return window;
    if (performance.now() >= end) return undefined;
    await abortableSleep(50);
  }
}
