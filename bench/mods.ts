/*
 * Measures how long the page freezes while the tab of a server with many mods opens. The server
 * and its jars are written to the user's folders before the application starts, which then shows
 * it as an existing server. One function opens the tab inside the page and watches for long tasks,
 * and its median over several runs is the figure.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { zipOf } from '../sandbox/zip';
import { TestUser } from '../tests/application';
import { type Figure, median } from './figure';

const MODS = 500;
const RUNS = 5;

async function addServer(user: TestUser): Promise<void> {
  const serverPath = join(user.home, 'servers', 'modded');
  mkdirSync(join(serverPath, 'mods'), { recursive: true });
  for (let number = 0; number < MODS; number++) {
    const mod = {
      id: `mod${number}`,
      name: `Mod ${number}`,
      version: '1.0',
      description: 'Adds lamps. '.repeat(9),
    };
    // Each jar holds only the description of its mod, with an id and a name of its own.
    const jar = await zipOf({ 'fabric.mod.json': JSON.stringify(mod) });
    writeFileSync(join(serverPath, 'mods', `mod-${number}.jar`), jar);
  }
  const server = {
    id: 'modded',
    name: 'Modded',
    serverPath,
    serverType: 'fabric',
    version: '1.21.1',
    ram: 512,
  };
  mkdirSync(user.userData, { recursive: true });
  writeFileSync(join(user.userData, 'servers.json'), JSON.stringify([server]));
}

/** Opens the tab of the mods, and returns the longest time for which the page could not react. */
const openMods = (page: Page, mods: number): Promise<number> =>
  page.evaluate(async (mods) => {
    // The timeout is set within the animation frame, so it resolves after the page has had its
    // turn to draw.
    const frame = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    const click = (text: string) =>
      [...document.querySelectorAll<HTMLElement>('nav button')]
        .find(({ textContent }) => textContent?.startsWith(text))
        ?.click();
    // Leaves the tab of the mods first, so that each run opens it anew.
    click('Scheduler');
    await frame();
    let longest = 0;
    const observer = new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) longest = Math.max(longest, duration);
    });
    // Browsers report only tasks of more than 50 ms as long, so a run without any returns 0.
    observer.observe({ type: 'longtask' });
    click('Mods');
    // The tab counts as open once its text contains the number of mods, here 500.
    while (!document.querySelector('main')?.textContent?.includes(String(mods))) await frame();
    // Entries reach the observer with a delay, and the list may still work after its first frame.
    await new Promise((resolve) => setTimeout(resolve, 500));
    observer.disconnect();
    return longest;
  }, mods);

export async function benchMods(): Promise<readonly Figure[]> {
  const user = new TestUser();
  await addServer(user);
  const { page } = await user.open();
  await page.getByRole('button', { name: 'Modded', exact: true }).click();
  await page.getByRole('heading', { name: 'Server Performance' }).waitFor();
  await openMods(page, MODS); // warm-up: the browser still compiles the page's code
  const pauses: number[] = [];
  for (let run = 0; run < RUNS; run++) pauses.push(await openMods(page, MODS));
  await user.leave();
  return [
    {
      name: `Longest pause of the page while the tab of ${MODS} mods opens`,
      value: median(pauses),
      unit: 'ms',
      limit: 150,
    },
  ];
}
