/*
 * Measures the dashboard of a server with thousands of players, hundreds of backups and a long
 * properties file. The files are written before the application opens, and then one page is taken
 * through its tabs: opening the backups, scrolling the players, typing in the settings and in the
 * file editor. Scrolling and tab changes are timed by frames inside the page, typing by the
 * working time of the main thread, which comes from a DevTools session. Most figures are paired
 * with a yardstick from the same page, such as a bare text field or a list at rest.
 */
import { mkdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { CDPSession, Locator, Page } from 'playwright-core';
import { TestUser } from '../tests/application';
import { type Figure, median } from './figure';

const PLAYERS = 5000;
const BACKUPS = 500;
const LINES = 2000;
const KEYS = 20;
const RUNS = 3;

function addServer(user: TestUser): void {
  const serverPath = join(user.home, 'servers', 'large');
  // Creates the server's folder along with the one for backups, so it must come before the first
  // file is put there.
  mkdirSync(join(serverPath, 'backups'), { recursive: true });
  const put = (name: string, content: unknown) =>
    writeFileSync(
      join(serverPath, name),
      typeof content === 'string' ? content : JSON.stringify(content, null, 2),
    );
  // Padding the index to 12 digits gives each player a valid and distinct id: player 7 ends in
  // 000000000007.
  const players = Array.from({ length: PLAYERS }, (_, index) => ({
    name: `Player_${index}`,
    uuid: `00000000-0000-3000-8000-${String(index).padStart(12, '0')}`,
    expiresOn: '2030-01-05 12:34:56 +0000',
  }));
  put('usercache.json', players);
  put('ops.json', players.slice(0, 20));
  // Players 20 to 499 are banned, which does not overlap with the 20 operators before them.
  put('banned-players.json', players.slice(20, 500));
  // Two fewer than LINES, because the two ordinary settings below complete the 2000.
  const own = Array.from({ length: LINES - 2 }, (_, index) => `plugin.setting-${index}=value ${index}`);
  put('server.properties', ['motd=A large server', 'max-players=20', ...own].join('\n'));
  for (let index = 0; index < BACKUPS; index++) {
    // Every third backup is manual, starting with index 0: 167 manual and 333 automatic ones.
    const name = join('backups', `backup-${index}-${index % 3 ? 'automatic' : 'manual'}.zip`);
    put(name, 'zip');
    // The times are in seconds, so the backups lie an hour apart and have a clear order by age.
    utimesSync(join(serverPath, name), index * 3600, index * 3600);
  }
  const server = {
    id: 'large',
    name: 'Large',
    serverPath,
    serverType: 'vanilla',
    version: '1.21.1',
    ram: 512,
  };
  mkdirSync(user.userData, { recursive: true });
  writeFileSync(join(user.userData, 'servers.json'), JSON.stringify([server]));
}

/**
 * An animation callback runs before its frame is painted. The timer set inside it fires
 * afterwards, so the promise resolves when the frame's work is done.
 */
const nextFrame = (page: Page): Promise<unknown> =>
  page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve))));

/** The total working time of the page's main thread, in ms. */
async function worked(client: CDPSession): Promise<number> {
  const { metrics } = await client.send('Performance.getMetrics');
  // The metric is a running total in seconds, so callers use the difference of two readings. If it
  // is missing, NaN carries through to the figure instead of looking like a fast result.
  return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN) * 1000;
}

/** The working time of the page for a key press, until the frame that shows it. */
async function keyTime(page: Page, client: CDPSession, field: Locator, key = '1'): Promise<number> {
  await field.focus();
  const times: number[] = [];
  // The keys are really typed and stay in the field. The digit 1 is accepted by number fields too,
  // and the median keeps a single slow key from deciding the result.
  for (let count = 0; count < KEYS; count++) {
    const before = await worked(client);
    await page.keyboard.press(key);
    await nextFrame(page);
    times.push((await worked(client)) - before);
  }
  return median(times);
}

/** The same for a plain text field without listeners. */
async function bareKeyTime(page: Page, client: CDPSession, text: string): Promise<number> {
  await page.evaluate((text) => {
    const field = document.createElement('textarea');
    field.id = 'bare';
    field.value = text;
    // An open dialog holds the focus, so the field must be inside it.
    (document.querySelector('[role=dialog]') ?? document.body).append(field);
  }, text);
  const time = await keyTime(page, client, page.locator('#bare'));
  // Removed again, so that the next call finds a single element with this id.
  await page.locator('#bare').evaluate((field) => field.remove());
  return time;
}

/** The average frame time while the list scrolls to its end and back, or while nothing happens. */
async function frameTime(page: Page, client: CDPSession, scrolls: boolean): Promise<number> {
  const counted = page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        const times: number[] = [];
        const next = (time: number) => {
          times.push(time);
          if (time - (times[0] ?? 0) < 4000) requestAnimationFrame(next);
          else resolve((time - (times[0] ?? 0)) / (times.length - 1));
        };
        requestAnimationFrame(next);
      }),
  );
  // The count above is already running and lasts four seconds. Two gestures of 12,000 pixels at
  // 6000 a second take about as long; without gestures the same span is measured at rest.
  for (const yDistance of scrolls ? [-12_000, 12_000] : []) {
    await client.send('Input.synthesizeScrollGesture', { x: 600, y: 500, yDistance, speed: 6000 });
  }
  return counted;
}

/** The time from the click on a tab to the first frame with this text. */
const openTab = (page: Page, tab: string, shows: string): Promise<number> =>
  page.evaluate(
    ([tab, shows]) =>
      new Promise<number>((resolve) => {
        const begun = performance.now();
        const look = () => {
          if (document.querySelector(shows)) setTimeout(() => resolve(performance.now() - begun));
          else requestAnimationFrame(look);
        };
        // Comparing just the start of the label also finds a tab that shows something after its
        // name.
        [...document.querySelectorAll<HTMLElement>('nav button')]
          .find(({ textContent }) => textContent?.startsWith(tab))
          ?.click();
        requestAnimationFrame(look);
      }),
    [tab, shows] as const,
  );

export async function benchDashboard(): Promise<readonly Figure[]> {
  const user = new TestUser();
  addServer(user);
  const { page } = await user.open();
  const client = await page.context().newCDPSession(page);
  // Must come before the first reading of the metrics. With threadTicks they count the processor
  // time of the thread, so waiting for other processes is left out.
  await client.send('Performance.enable', { timeDomain: 'threadTicks' });
  await page.getByRole('button', { name: 'Large', exact: true }).click();
  await page.getByRole('heading', { name: 'Server Performance' }).waitFor();

  const [openings, others]: [number[], number[]] = [[], []];
  // Two warm-up runs, because the browser still compiles the page's code.
  for (let run = -2; run < 2 * RUNS; run++) {
    // The tab counts as open once a tenth table body exists, not merely its heading. Opening the
    // scheduler next gives the yardstick and also leaves this tab, so that the following run has
    // to build it again.
    const backups = await openTab(page, 'Backups', 'tbody:nth-of-type(10)');
    const scheduler = await openTab(page, 'Scheduler', 'h2');
    // Runs -2 and -1 are dropped, and runs 0 to 5 give six values for each tab.
    if (run < 0) continue;
    openings.push(backups);
    others.push(scheduler);
  }

  await page.keyboard.press('Alt+3');
  await page.getByText(`${PLAYERS} players`).waitFor();
  // The result is dropped: this pass just warms up the list.
  await frameTime(page, client, true);
  const [idle, scrolling]: [number[], number[]] = [[], []];
  for (let run = 0; run < RUNS; run++) {
    idle.push(await frameTime(page, client, false));
    scrolling.push(await frameTime(page, client, true));
  }

  await page.keyboard.press('Alt+8');
  await page.getByRole('textbox').first().waitFor();
  const fields: number[] = [];
  const all = page
    .locator('main')
    .locator('input[type=text], input[type=number], input:not([type]), textarea');
  // Hidden and locked fields are passed over, because keys would have no effect there. The slowest
  // of the others becomes the figure.
  for (const field of await all.all()) {
    if ((await field.isVisible()) && (await field.isEditable()))
      fields.push(await keyTime(page, client, field));
  }
  const bareField = await bareKeyTime(page, client, '');

  await page.getByRole('button', { name: /server.properties/i }).click();
  const editor = page.getByRole('dialog').locator('textarea');
  await editor.waitFor();
  // The editor is measured before the bare field exists, because its locator would match both text
  // areas in the dialog. The bare one then receives the same text, including the keys typed here.
  const editing = await keyTime(page, client, editor);
  const bareEditor = await bareKeyTime(page, client, await editor.inputValue());
  await user.leave();

  const key = { unit: 'ms', limit: 16, yardstick: 'in a bare field' };
  return [
    {
      name: 'A key in the slowest field of the settings',
      value: Math.max(...fields),
      ...key,
      yardstickValue: bareField,
    },
    { name: `A key in the editor of ${LINES} lines`, value: editing, ...key, yardstickValue: bareEditor },
    {
      name: `A frame while ${PLAYERS} players scroll by`,
      value: median(scrolling),
      unit: 'ms',
      yardstick: 'while nothing moves',
      yardstickValue: median(idle),
      limit: 17,
    },
    {
      name: `Opening the tab of ${BACKUPS} backups`,
      value: median(openings),
      unit: 'ms',
      yardstick: 'another tab',
      yardstickValue: median(others),
      limit: 100,
    },
  ];
}
