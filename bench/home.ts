import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { TestUser } from '../tests/application';
import { type Figure, median } from './figure';

const LISTED = 200;

function addServers(user: TestUser): void {
  const servers = Array.from({ length: LISTED }, (_, index) => {
    const serverPath = join(user.home, 'servers', `server-${index}`);
    mkdirSync(serverPath, { recursive: true });
    const lastActive = Date.now() - index * 3_600_000;
    return { id: `server-${index}`, name: `Server-${index}`, serverPath, serverType: 'vanilla', lastActive };
  });
  mkdirSync(user.userData, { recursive: true });
  writeFileSync(join(user.userData, 'servers.json'), JSON.stringify(servers));
}

/** The times between the frames that the page draws while something happens. */
async function framesDuring(page: Page, happen: () => Promise<unknown>): Promise<readonly number[]> {
  const frames = page.evaluate(
    () =>
      new Promise<number[]>((resolve) => {
        const times: number[] = [];
        const next = (time: number) => {
          times.push(time);
          if (document.body.dataset['counted'] === undefined) requestAnimationFrame(next);
          else resolve(times.slice(1).map((later, index) => later - (times[index] ?? 0)));
        };
        delete document.body.dataset['counted'];
        requestAnimationFrame(next);
      }),
  );
  await happen();
  await page.evaluate(() => {
    document.body.dataset['counted'] = '';
  });
  return frames;
}

const percentile = (values: readonly number[], share: number): number =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length * share)] ?? Number.NaN;

/** Turns the wheel over the list as a hand in a hurry does, to its end and back. */
async function scrollThrough(page: Page): Promise<void> {
  const client = await page.context().newCDPSession(page);
  for (const yDistance of [-12_000, 12_000]) {
    await client.send('Input.synthesizeScrollGesture', { x: 600, y: 400, yDistance, speed: 6000 });
  }
}

/** From a press to the first frame in which something on the page has changed. */
const answerTo = (page: Page, selector: string): Promise<number> =>
  page.evaluate(
    (selector) =>
      new Promise<number>((resolve) => {
        const element = document.querySelector<HTMLElement>(selector);
        if (!element) throw new Error(`The page has no ${selector}`);
        const begun = performance.now();
        const changes = new MutationObserver(() => {
          changes.disconnect();
          requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - begun)));
        });
        changes.observe(document.body, { subtree: true, childList: true, attributes: true });
        element.click();
      }),
    selector,
  );

export async function benchHome(): Promise<readonly Figure[]> {
  const user = new TestUser();
  addServers(user);
  const { page } = await user.open();
  await page.getByRole('article').first().waitFor();

  const idle = await framesDuring(page, () => page.waitForTimeout(2000));
  await scrollThrough(page); // the first time, the browser still compiles the page's code
  const scrolling = await framesDuring(page, () => scrollThrough(page));
  const presses: number[] = [];
  for (let index = 1; index <= 10; index++) {
    presses.push(await answerTo(page, `li:nth-child(${index}) footer button`));
  }
  await user.leave();
  return [
    {
      name: `99 of 100 frames while ${LISTED} servers scroll by`,
      value: percentile(scrolling, 0.99),
      unit: 'ms',
      yardstick: 'nothing moves',
      yardstickValue: percentile(idle, 0.99),
      limit: 17,
    },
    { name: 'From a press on "Start" to its answer', value: median(presses), unit: 'ms', limit: 100 },
  ];
}
