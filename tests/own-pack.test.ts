/*
 * Creates a server from a modpack through the application's real window, and then joins it with a
 * scripted game launcher. The test builds small archives in a temporary home and drops them on the
 * wizard: one without a server, one without requirements and a complete one, all on the same
 * wizard step. The home is also the HOME of the application, so it must exist before the
 * application opens and outlive it. The later checks read what the application left on disk: its
 * server list, the server's mods and the folder in which the launcher was called.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { LauncherScript } from '../sandbox/game-launcher';
import { fabric } from '../sandbox/stand-ins/loaders';
import { modrinth } from '../sandbox/stand-ins/modrinth';
import { zipOf } from '../sandbox/zip';
import { TestUser } from './application';
import { OutsideWorld } from './outside-world';

let user: TestUser;
let world: OutsideWorld;
/** Outside the checkout, because the application creates no servers in its own folder. */
let home: string;
beforeEach(async () => {
  user = new TestUser();
  home = mkdtempSync(join(tmpdir(), 'home-'));
  world = await OutsideWorld.start(user, [fabric(), modrinth()]);
});
afterEach(async () => {
  // The user leaves first, because the application uses both the services and the home folder
  // until it has ended.
  await user.leave();
  await world.stop();
  rmSync(home, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
});

const SOON = { timeout: 60_000 };

it('creates a server from a modpack dropped into the wizard, and joins it', {
  timeout: 180_000,
}, async () => {
  const put = async (name: string, files: Readonly<Record<string, string>>) => {
    writeFileSync(join(home, name), await zipOf(files));
    return join(home, name);
  };
  const launcher = new LauncherScript(home);
  const { page } = await user.open({ env: { ...world.env, ...launcher.environment, HOME: home } });
  const devTools = await page.context().newCDPSession(page);
  // Sends the drag through the DevTools protocol, because a script in the page cannot make a drop
  // that carries a real path on disk. That is why `put` writes each archive to a file and returns
  // its path.
  const drop = async (path: string) => {
    const place = await page.getByText('Drop a .mrpack or .zip file here').boundingBox();
    // The 5 pixels move the pointer from the corner of the text into it.
    const at = { x: (place?.x ?? 0) + 5, y: (place?.y ?? 0) + 5 };
    const data = { items: [], files: [path], dragOperationsMask: 1 };
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await devTools.send('Input.dispatchDragEvent', { type, ...at, data });
    }
  };
  const next = page.getByRole('button', { name: 'Next', exact: true });
  await page.getByRole('button', { name: 'Custom Server Setup' }).click(SOON);
  await page.getByRole('radio', { name: /^Modpack/ }).click();
  await next.click();
  await page.getByRole('tab', { name: 'Upload Modpack' }).click();

  await drop(await put('Notes.zip', { 'notes.txt': '' }));
  await page.getByRole('alert').getByText('There is no server in this .zip').waitFor();
  // `isEnabled` answers at once without waiting, so the alert must be awaited first.
  expect(await next.isEnabled()).toBe(false);

  // This modpack does not name its requirements.
  await drop(await put('Caves.zip', { 'mods/caves.jar': 'caves' }));
  await page.getByRole('heading', { name: 'Caves' }).waitFor();
  await page.getByRole('combobox', { name: 'Mod Loader' }).click();
  await page.getByRole('option', { name: 'Fabric', exact: true }).click();
  // A loader alone is not enough: the button stays disabled until the Minecraft version is chosen
  // too.
  expect(await next.isEnabled()).toBe(false);
  await page.getByRole('button', { name: 'Minecraft Version' }).click();
  await page.getByRole('option', { name: '1.21.1', exact: true }).click();
  expect(await next.isEnabled()).toBe(true);

  const dependencies = { minecraft: '1.21.1', 'fabric-loader': '0.17.3' };
  const index = JSON.stringify({ name: 'Quiet Valley', dependencies, files: [] });
  // The heading shows which name is used: Caves.zip has no index and appears under its file name,
  // while valley.mrpack appears as Quiet Valley, the name in its index.
  await drop(await put('valley.mrpack', { 'modrinth.index.json': index, 'overrides/mods/lamps.jar': '' }));
  await page.getByRole('heading', { name: 'Quiet Valley' }).waitFor();
  await next.click();
  await expect.poll(() => next.isEnabled(), SOON).toBe(true); // Java is loaded
  await next.click();
  await page.getByRole('heading', { name: 'Performance Setup' }).waitFor();
  await next.click();
  await page.getByText('Quiet Valley').waitFor();
  await page.getByRole('button', { name: 'Launch Server' }).click();
  await page.getByRole('button', { name: 'Continue to Dashboard' }).waitFor(SOON);
  const [server] = JSON.parse(readFileSync(join(user.userData, 'servers.json'), 'utf8'));
  expect(server).toMatchObject({ serverType: 'fabric', version: '1.21.1', loaderVersion: '0.17.3' });
  expect(readdirSync(join(server.serverPath, 'mods'))).toContain('lamps.jar');

  // With the archive gone, joining can only use what the application has kept of the modpack.
  rmSync(join(home, 'valley.mrpack'));
  await page.getByRole('button', { name: 'Continue to Dashboard' }).click();
  await page.getByRole('button', { name: 'Join', exact: true }).click(SOON);
  await page.getByRole('button', { name: 'Continue as Guest' }).click();
  await page.getByText('Minecraft is running').waitFor(SOON);
  await expect.poll(() => launcher.calls.length).toBe(1);
  const [call] = launcher.calls;
  // The comparison is exact, so caves.jar from the earlier drop would fail it.
  expect(readdirSync(join(call?.cwd ?? '', 'mods'))).toEqual(['fabric-api-0.116.7+1.21.1.jar', 'lamps.jar']);
});
