/*
 * Measures frames for as long as an action of the caller lasts, by letting a loop in the page run
 * until a flag on the body stops it.
 */
import type { Page } from 'playwright-core';

/** The average frame time of the page while `happen` runs. */
export async function frameTime(page: Page, happen: () => Promise<unknown>): Promise<number> {
  const counted = page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        const times: number[] = [];
        const next = (time: number) => {
          times.push(time);
          if (!document.body.dataset['counted']) requestAnimationFrame(next);
          else resolve((time - (times[0] ?? 0)) / (times.length - 1));
        };
        // The flag is still set from an earlier call on the same page, and without this reset the
        // loop would stop at its first frame.
        document.body.dataset['counted'] = '';
        requestAnimationFrame(next);
      }),
  );
  await happen();
  await page.evaluate(() => {
    document.body.dataset['counted'] = 'true';
  });
  return counted;
}
