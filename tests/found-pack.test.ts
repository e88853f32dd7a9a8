import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { fabric, forge } from '../sandbox/stand-ins/loaders';
import { modrinth } from '../sandbox/stand-ins/modrinth';
import { webApi } from '../sandbox/stand-ins/web-api';
import { TestUser } from './application';
import { OutsideWorld } from './outside-world';

let user: TestUser;
let world: OutsideWorld;
/** Outside the checkout, because the application creates no servers in its own folder. */
let home: string;
beforeEach(async () => {
  user = new TestUser();
  home = mkdtempSync(join(tmpdir(), 'home-'));
  world = await OutsideWorld.start(user, [fabric(), forge(), modrinth(), webApi()]);
});
afterEach(async () => {
  await user.leave();
  await world.stop();
  // Removal is retried because a folder that another process still holds or writes to can fail for
  // a moment, for example with EBUSY or ENOTEMPTY.
  rmSync(home, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
});

const SOON = { timeout: 60_000 };

// The first column only fills in the test title. The search words are a part of the pack's name,
// such as 'under' for Underground.
it.each([
  [
    'Modrinth',
    'quiet',
    'Quiet Valley',
    // Newer loaders exist, but the modpack was made with this one.
    { serverType: 'fabric', version: '1.21.1', loaderVersion: '0.17.3' },
    'lantern-lights-2.1.0.jar',
  ],
  [
    'CurseForge',
    'under',
    'Underground',
    { serverType: 'forge', version: '1.20.1', loaderVersion: '1.20.1-47.2.0' },
    'deep-caves-1.4.0.jar',
  ],
])(
  'creates a server from a modpack found on %s',
  { timeout: 180_000 },
  async (_source, words, name, server, mod) => {
    // HOME stands after the spread, so it wins over a HOME in the world's environment.
    const { page } = await user.open({ env: { ...world.env, HOME: home } });
    const next = page.getByRole('button', { name: 'Next', exact: true });
    await page.getByRole('button', { name: 'Custom Server Setup' }).click(SOON);
    await page.getByRole('radio', { name: /^Modpack/ }).click();
    await next.click();
    await page.getByPlaceholder('Search modpacks...').fill(words);
    // Polling covers the time the search takes, and a count of one shows that the words have
    // narrowed the list.
    await expect.poll(() => page.getByRole('button', { name: /^Select modpack/ }).count()).toBe(1);
    expect(await next.isEnabled()).toBe(false);
    await page.getByRole('button', { name: `Select modpack ${name}` }).click();
    await page.getByRole('button', { name: 'Confirm Selection' }).click();
    await page.getByText(`${name} ready to install.`).waitFor();
    // The HTML in the author's description has not changed the page.
    expect(await page.title()).toContain('VezorIvarive');

    await next.click();
    await expect.poll(() => next.isEnabled(), SOON).toBe(true); // Java is loaded
    await next.click();
    await page.getByRole('heading', { name: 'Performance Setup' }).waitFor();
    await next.click();
    await page.getByRole('button', { name: 'Launch Server' }).click();
    await page.getByRole('button', { name: 'Continue to Dashboard' }).click(SOON);
    await page.getByText('Online', { exact: true }).first().waitFor(SOON);
    // This user started without servers, so the first record is the one just made.
    const [made] = JSON.parse(readFileSync(join(user.userData, 'servers.json'), 'utf8'));
    expect(made).toMatchObject(server);
    expect(readdirSync(join(made.serverPath, 'mods'))).toContain(mod);
  },
);
