/*
 * Measures the console of a server that writes thousands of lines a second: frame times while it
 * writes and while the log scrolls, lost lines, and the delay of searching and copying. A sandbox
 * game is installed and listed before the application opens, and then started through the page
 * like a user would do it. The phases depend on their order, because the lines written first fill
 * the log that is later scrolled, copied and searched. Frame times are taken inside the page,
 * while scroll gestures come from a DevTools session.
 */
import { copyFileSync, existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { GAME_JAR, installGame } from '../sandbox/game';
import { TestUser } from '../tests/application';
import { type Figure, median } from './figure';

const LINES_A_SECOND = 5000;
const PAUSE_MS = 50;
const SECONDS = 4;
const RUNS = 3;

async function addServer(user: TestUser): Promise<void> {
  // The stand-in game expects its jar beside its code, which was built to another folder.
  if (!existsSync(GAME_JAR)) copyFileSync(join('sandbox', 'game', 'game.jar'), GAME_JAR);
  const serverPath = join(user.home, 'servers', 'loud');
  await installGame(serverPath);
  mkdirSync(user.userData, { recursive: true });
  const server = { id: 'loud', name: 'Loud', serverPath, serverType: 'vanilla', ram: 128 };
  writeFileSync(join(user.userData, 'servers.json'), JSON.stringify([server]));
}

/**
 * Makes the game write this many lines a second for a few seconds, and returns the page's average frame time.
 */
const frameTime = (page: Page, linesASecond: number): Promise<number> =>
  page.evaluate(
    ([lines, pause, duration]) =>
      new Promise<number>((resolve) => {
        // Holds one time stamp per frame. The average divides the whole span by the gaps, one
        // fewer than the stamps: 0, 16 and 34 give 34 / 2 = 17 ms.
        const times: number[] = [];
        const burst = () => {
          // With 0 lines nothing is sent, but the timer runs just as long, which makes the idle
          // measurement comparable.
          if (!lines) return;
          const command = `burst ${lines}`;
          void window.hostBridge.ipc.invoke('server-send-command', { serverId: 'loud', command });
        };
        // 4000 / 50 = 80 bursts. At 5000 lines a second each has 250 lines, so a run writes
        // 20,000.
        let bursts = duration / pause;
        const writing = setInterval(() => {
          // The check after the 80th burst lowers the counter to -1. That stops the timer and also
          // tells the frame loop, which runs while it is at least 0, to finish.
          if (bursts-- > 0) burst();
          else clearInterval(writing);
        }, pause);
        const next = (time: number) => {
          times.push(time);
          if (bursts >= 0) requestAnimationFrame(next);
          else resolve((time - (times[0] ?? 0)) / (times.length - 1));
        };
        requestAnimationFrame(next);
      }),
    [(linesASecond * PAUSE_MS) / 1000, PAUSE_MS, SECONDS * 1000] as const,
  );

/** The number and the text of the last visible line. */
const lastLine = (page: Page) =>
  page
    .getByRole('log')
    .locator('p')
    .last()
    .evaluate((line) => [...line.children].map(({ textContent }) => textContent ?? ''))
    .then(([number, , text = '']) => ({ number: Number(number), text }));

/** Waits until no more lines arrive, and returns the number of the last one. */
async function countLines(page: Page): Promise<number> {
  // NaN equals nothing, not even itself, so at least two readings are taken. The pause sits in the
  // loop's update step and thus separates each reading from the next.
  for (let before = Number.NaN; ; await page.waitForTimeout(300)) {
    const { number } = await lastLine(page);
    if (number === before) return number;
    before = number;
  }
}

/** The time from the user's action to the first frame with its result. */
const answerTo = (page: Page, act: 'search' | 'copy'): Promise<number> =>
  page.evaluate(
    (act) =>
      new Promise<number>((resolve) => {
        const lastLine = () => [...document.querySelectorAll('[role="log"] p')].at(-1);
        const isThere = () =>
          act === 'copy'
            ? document.querySelector('[data-sonner-toast]')
            : lastLine()?.textContent?.includes('Line 249 ');
        // The clock starts inside the page, directly before the action, so that the way from the
        // test process to the browser is not measured.
        const begun = performance.now();
        const look = () => {
          if (isThere()) setTimeout(() => resolve(performance.now() - begun));
          else requestAnimationFrame(look);
        };
        if (act === 'copy') document.querySelector<HTMLElement>('[aria-label^="Copy logs"]')?.click();
        else document.execCommand('insertText', false, 'Line 249 ');
        requestAnimationFrame(look);
      }),
    act,
  );

export async function benchConsole(): Promise<readonly Figure[]> {
  const user = new TestUser();
  await addServer(user);
  const { page } = await user.open();
  await page.getByRole('button', { name: 'Loud' }).click();
  await page.getByRole('button', { name: 'Console', exact: true }).click();
  await page.getByRole('button', { name: 'Start', exact: true }).click();
  await page.getByText('Online', { exact: true }).waitFor();
  await page.getByText('Setup Complete').waitFor();

  await frameTime(page, LINES_A_SECOND); // warm-up: the browser still compiles the page's code
  const [idle, writing, lost]: [number[], number[], number[]] = [[], [], []];
  for (let run = 0; run < RUNS; run++) {
    // Waits for the log to come to rest, since late lines of the previous run would otherwise be
    // counted in this one.
    const before = await countLines(page);
    idle.push(await frameTime(page, 0));
    writing.push(await frameTime(page, LINES_A_SECOND));
    // If the log stood at 1000 and ends at 20,990, then 10 of 20,000 lines are lost. Surplus lines
    // give a negative number, which the figure counts by its absolute value.
    lost.push(before + LINES_A_SECOND * SECONDS - (await countLines(page)));
  }

  const client = await page.context().newCDPSession(page);
  const scroll = async () => {
    for (const yDistance of [20_000, -20_000]) {
      await client.send('Input.synthesizeScrollGesture', { x: 600, y: 400, yDistance, speed: 10_000 });
    }
  };
  await scroll();
  const scrolling: number[] = [];
  for (let run = 0; run < RUNS; run++) {
    // Started without waiting, so that it counts while the page scrolls. Two gestures of 20,000
    // pixels at 10,000 a second fill its four seconds.
    const frames = frameTime(page, 0);
    await scroll();
    scrolling.push(await frames);
  }

  const copies: number[] = [];
  const searches: number[] = [];
  for (let run = 0; run < RUNS; run++) {
    copies.push(await answerTo(page, 'copy'));
    await page.locator('[data-sonner-toast] [data-close-button]').click();
    // The toast must be gone before the next run, which would otherwise take the old one for its
    // answer.
    await page.locator('[data-sonner-toast]').waitFor({ state: 'detached' });
    // The search text goes to whatever has the focus, so the shortcut must have put it into the
    // search field first.
    await page.keyboard.press('Control+F');
    searches.push(await answerTo(page, 'search'));
    await page.keyboard.press('Escape');
  }
  await user.leave();

  const still = { yardstick: 'while nothing happens', yardstickValue: median(idle), unit: 'ms', limit: 17 };
  return [
    {
      name: `A frame while the console takes ${LINES_A_SECOND} lines a second`,
      value: median(writing),
      ...still,
    },
    { name: 'Lines lost of them', value: Math.max(...lost.map(Math.abs)), unit: 'lines', limit: 0 },
    { name: 'A frame while a long console scrolls by', value: median(scrolling), ...still },
    {
      name: 'Searching it, from the last key to what was found',
      value: median(searches),
      unit: 'ms',
      limit: 100,
    },
    { name: 'Copying it', value: median(copies), unit: 'ms', limit: 100 },
  ];
}
