/*
 * Measures the start page with a list of 200 servers: the frame time while it scrolls, and the
 * delay between a press on a server's button and the first visible change. The servers are written
 * to disk before the application opens, since the page reads nothing that is added here later.
 * Scrolling comes before the presses, so the frames are measured before any server has been asked
 * to start.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { TestUser } from '../tests/application';
import { type Figure, median } from './figure';
import { frameTime } from './frames';

const LISTED = 200;

function addServers(user: TestUser): void {
  const servers = Array.from({ length: LISTED }, (_, index) => {
    const serverPath = join(user.home, 'servers', `server-${index}`);
    mkdirSync(serverPath, { recursive: true });
    // Each server was active an hour before the previous one, so the order by activity is
    // unambiguous: number 0 now, number 199 more than eight days ago.
    const lastActive = Date.now() - index * 3_600_000;
    return { id: `server-${index}`, name: `Server-${index}`, serverPath, serverType: 'vanilla', lastActive };
  });
  mkdirSync(user.userData, { recursive: true });
  writeFileSync(join(user.userData, 'servers.json'), JSON.stringify(servers));
}

/** Scrolls the list quickly to its end and back. */
async function scrollThrough(page: Page): Promise<void> {
  const client = await page.context().newCDPSession(page);
  // A negative distance scrolls towards the end. Each gesture takes about two seconds: 12,000
  // pixels at 6000 a second.
  for (const yDistance of [-12_000, 12_000]) {
    await client.send('Input.synthesizeScrollGesture', { x: 600, y: 400, yDistance, speed: 6000 });
  }
}

/** The time from a click to the first frame in which the page has changed. */
const answerTo = (page: Page, selector: string): Promise<number> =>
  page.evaluate(
    (selector) =>
      new Promise<number>((resolve) => {
        const element = document.querySelector<HTMLElement>(selector);
        if (!element) throw new Error(`The page has no ${selector}`);
        const begun = performance.now();
        // The first change settles the measurement, and disconnecting keeps later ones from
        // scheduling more callbacks. The timer after the animation frame lets that frame be drawn
        // before the clock is read.
        const changes = new MutationObserver(() => {
          changes.disconnect();
          requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - begun)));
        });
        // Observing starts before the click, so that a change made during the click is noticed
        // too. It covers the whole body, so a change elsewhere in the page also counts.
        changes.observe(document.body, { subtree: true, childList: true, attributes: true });
        element.click();
      }),
    selector,
  );

export async function benchHome(): Promise<readonly Figure[]> {
  const user = new TestUser();
  addServers(user);
  const { application, page } = await user.open();
  await page.getByRole('article').first().waitFor();

  await scrollThrough(page); // warm-up: the browser still compiles the page's code
  const [idle, scrolling]: [number[], number[]] = [[], []];
  for (let run = 0; run < 3; run++) {
    // Resting takes two seconds and scrolling about four, which does not matter, because both give
    // an average per frame.
    idle.push(await frameTime(page, () => page.waitForTimeout(2000)));
    scrolling.push(await frameTime(page, () => scrollThrough(page)));
  }
  const presses: number[] = [];
  // nth-child counts from 1. Ten different servers are pressed once each, because a button that
  // was pressed may no longer offer a start.
  for (let index = 1; index <= 10; index++) {
    presses.push(await answerTo(page, `li:nth-child(${index}) footer button`));
  }
  application.process.kill('SIGTERM'); // the application also ends its servers
  await application.exited;
  await user.leave();
  return [
    {
      name: `A frame while ${LISTED} servers scroll by`,
      value: median(scrolling),
      unit: 'ms',
      yardstick: 'while nothing moves',
      yardstickValue: median(idle),
      limit: 17,
    },
    { name: 'From a press on "Start" to its answer', value: median(presses), unit: 'ms', limit: 100 },
  ];
}
