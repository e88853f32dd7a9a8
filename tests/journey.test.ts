/*
 * Drives the application through its window like a user, from the first creation of a server to
 * restart, cancellation, failure and several creations at once. Every test gets a fresh user and
 * an outside world started for that user, whose environment goes into each `open`. What the window
 * shows is compared with the disk: `servers` reads the stored list and `folders` lists the
 * directories, so leftovers of an unfinished creation are noticed as well.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { StoredServer } from '#shared/types/server-record';
import { freePort, TestUser } from './application';
import { OutsideWorld } from './outside-world';

let user: TestUser;
let world: OutsideWorld;
beforeEach(async () => {
  user = new TestUser();
  world = await OutsideWorld.start(user);
});
// The user goes first, while the services in its environment still answer.
afterEach(async () => {
  await user.leave();
  await world.stop();
});

/** Starting a server is slow on a busy machine. */
const SOON = { timeout: 60_000 };

/**
 * Reads the file anew at each call, so a poll sees changes. A missing file counts as an empty
 * list.
 */
const servers = (): readonly StoredServer[] => {
  const list = join(user.userData, 'servers.json');
  return existsSync(list) ? JSON.parse(readFileSync(list, 'utf8')) : [];
};

/** The folders of all servers, finished or not. */
const folders = (): readonly string[] => {
  const place = join(user.home, 'VezorIvarive');
  return existsSync(place) ? readdirSync(place) : [];
};

const create = (page: Page) => page.getByRole('button', { name: /Latest Vanilla Release/ }).click();

it('leads from an empty home screen to a running server, which is still there after a restart', {
  timeout: 180_000,
}, async () => {
  const first = await user.open({ env: world.env });
  const { page } = first;
  await create(page);
  await page.getByRole('button', { name: 'View' }).click();
  // The click waits for the button to appear, so this line also waits for the end of the
  // installation.
  await page.getByRole('button', { name: 'Continue to Dashboard' }).click(SOON);

  await page.getByRole('button', { name: 'Console' }).click();
  const command = page.getByRole('textbox', { name: /command/i });
  const say = async (text: string) => {
    await command.fill(text);
    await command.press('Enter');
  };
  await say('join Mara');
  await page.getByText('Mara joined the game').first().waitFor(SOON);
  await say('say Hello Mara');
  await page.getByText('Hello Mara').first().waitFor(SOON);

  await page.getByRole('button', { name: 'Home' }).click();
  const card = page.getByRole('article');
  // The 1 in 1/20 is Mara, who joined above. The `s` flag lets `.` match line breaks between the
  // two parts.
  await expect.poll(() => card.textContent(), SOON).toMatch(/Online.*1\/20/s);
  await card.getByRole('button', { name: 'Stop' }).click();
  await card.getByRole('button', { name: 'Start' }).waitFor(SOON);
  first.application.process.kill('SIGTERM');
  // Code 0 shows that the process ended by itself in good order instead of being cut off by the
  // signal.
  expect(await first.application.exited).toBe(0);

  const folder = servers()[0]?.serverPath ?? '';
  expect(existsSync(join(folder, 'world', 'level.dat'))).toBe(true);
  // Another test may have taken the default port meanwhile.
  const properties = join(folder, 'server.properties');
  // The `m` flag ties `^` and `$` to one line, so `server-port=25565` becomes, say,
  // `server-port=40123` and the other settings stay. This happens while the server is stopped, so
  // the next start reads the new port.
  const port = `server-port=${await freePort()}`;
  writeFileSync(properties, readFileSync(properties, 'utf8').replace(/^server-port=.*$/m, port));
  const second = await user.open({ env: world.env });
  const again = second.page.getByRole('article');
  await again.getByRole('button', { name: 'Start' }).click();
  await expect.poll(() => again.textContent(), SOON).toMatch(/Online/);
  await again.getByRole('button', { name: 'Stop' }).click();
  await again.getByRole('button', { name: 'Start' }).waitFor(SOON);
  expect(servers()).toHaveLength(1);
});

it('deletes all files of a cancelled creation', { timeout: 120_000 }, async () => {
  const { page } = await user.open({ env: world.env });
  await page.getByText(/Minecraft 1\./).waitFor(SOON);
  // Slowed down once the versions are listed, so that the creation lasts long enough to be
  // cancelled: at this rate one megabyte takes more than eight minutes.
  world.vendor.behave({ bytesPerSecond: 2000 });
  await create(page);
  // Without this wait the check for no folders below could pass before anything was written.
  await expect.poll(folders, SOON).toHaveLength(1);
  await page.getByRole('button', { name: 'Cancel' }).click();
  await page.getByRole('heading', { name: /ocean/i }).waitFor(SOON);
  await expect.poll(folders, SOON).toEqual([]);
  expect(servers()).toEqual([]);
});

it('explains a failure without a network, keeps it for a new page, and succeeds when the network is back', {
  timeout: 300_000,
}, async () => {
  const { page } = await user.open({ env: world.env });
  await page.getByText(/Minecraft 1\./).waitFor(SOON); // the list of versions is loaded
  await world.vendor.stop();
  await create(page);
  await page.getByRole('button', { name: 'View' }).click();
  await page.getByRole('button', { name: 'Try Again' }).waitFor({ timeout: 120_000 });
  expect(servers()).toEqual([]);
  expect(folders()).toEqual([]);

  // The reload drops what the page held in memory, yet the failure and the choices made before
  // must still be there.
  await page.reload();
  await page.getByText('Installation failed').waitFor(SOON);
  await page.getByRole('button', { name: 'View' }).click();
  await page.getByRole('button', { name: 'Change Choices' }).click();
  await page.getByRole('heading', { name: 'Review Your Setup' }).waitFor(SOON);
  await page.getByText('Vanilla-Server', { exact: true }).waitFor(SOON);
  await page.getByRole('button', { name: 'Launch Server' }).click();
  await page.getByRole('button', { name: 'Try Again' }).waitFor({ timeout: 120_000 });
  await world.vendor.start();
  await page.getByRole('button', { name: 'Try Again' }).click();
  await page.getByRole('button', { name: 'Continue to Dashboard' }).waitFor(SOON);
  // Three attempts, two of them failed, may leave just one record.
  expect(servers()).toHaveLength(1);
});

it('creates three servers at once', { timeout: 180_000 }, async () => {
  const { page } = await user.open({ env: world.env });
  await create(page);
  // The first creation has already begun, so the counts start at 2. Waiting for the new card
  // ensures that each request was accepted before the next one.
  for (const count of [2, 3]) {
    await page.getByRole('main').getByRole('button', { name: 'Create Server' }).click();
    await page.getByRole('menuitem', { name: /Latest Vanilla Release/ }).click();
    await expect.poll(() => page.getByRole('article').count(), SOON).toBe(count);
  }
  await expect.poll(() => servers().length, SOON).toBe(3);
  const ports = servers().map(({ serverPath = '' }) =>
    readFileSync(join(serverPath, 'server.properties'), 'utf8')
      .match(/^server-port=(\d+)$/m)
      ?.at(1),
  );
  // A set drops duplicates: the ports 25565, 25566 and 25565 would give a size of 2.
  expect(new Set(ports).size).toBe(3);
});
