import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, it } from 'vitest';
import { HostedBackend, userIdOf } from '../sandbox/backend';
import { addSampleRows } from '../sandbox/backend/sample-rows';
import { installGame } from '../sandbox/game';
import { LauncherScript } from '../sandbox/game-launcher';
import { microsoft, PLAYERS } from '../sandbox/stand-ins/microsoft';
import { modrinth } from '../sandbox/stand-ins/modrinth';
import { webApi } from '../sandbox/stand-ins/web-api';
import { TestUser } from './application';
import { OutsideWorld } from './outside-world';

const user = new TestUser();
const codes = new Map<string, string>();
/**
 * Keeps the latest code for each address; a newer mail replaces the older one.
 */
const cloud = new HostedBackend({ onMail: (email, code) => codes.set(email, code) });
const sign = microsoft();
const catalogue = modrinth();
let world: OutsideWorld;
afterAll(async () => {
  await user.leave();
  await world.stop();
});

it('look', async () => {
  world = await OutsideWorld.start(user, [cloud, webApi(undefined, cloud), sign, catalogue]);
  await addSampleRows(cloud);
  const serverPath = join(user.home, 'servers', 'Cove');
  await installGame(serverPath, { start: 'fabric-server-launch.jar', properties: { 'online-mode': true } });
  mkdirSync(join(serverPath, 'mods'), { recursive: true });
  mkdirSync(user.userData, { recursive: true });
  const server = { id: 'cove', name: 'Cove', serverPath, serverType: 'fabric', version: '1.21.1', ram: 512, required_mods: [{ type: 'mod', source: 'modrinth', id: 'Lantern1', projectId: 'Lantern1', name: 'Lantern Lights', fileName: 'lantern-lights-2.1.0.jar', versionId: 'LanternB', modVersion: 'LanternB', mcVersion: '1.21.1' }] };
  writeFileSync(join(user.userData, 'servers.json'), JSON.stringify([server, shared]));
  const sharedPath = join(user.home, 'servers', 'Lantern');
  await installGame(sharedPath);
  const shared = { id: 'lantern', name: 'Lantern Cove', serverPath: sharedPath, serverType: 'vanilla', version: '1.21.4', ram: 512, supabaseUserId: userIdOf('mara@example.org'), supabaseLocalServerId: userIdOf('Lantern Cove') };
  const launcher = new LauncherScript(user.home);
  const { page, application } = await user.open({ env: { ...world.env, ...launcher.environment } });
  // Forwards only errors from the page's console to the test's output.
  page.on('console', (m) => m.type() === 'error' && console.error('PAGE', m.text()));
  const shot = (name: string) => page.screenshot({ path: `/tmp/W6-shots/${name}.png` });
  const pause = (ms: number) => new Promise((r) => setTimeout(r, ms));
  // The order matters: the first call makes the backend mail a code, and the second looks it up in
  // the map. The callbacks run inside the page, where the test's variables do not exist, so the
  // address and the code are passed as arguments.
  const signIn = async (page: Page, email: string) => {
    await page.evaluate((email) => window.hostBridge.ipc.invoke('AUTH_SEND_MAGIC_LINK', { email }), email);
    await page.evaluate((proof) => window.hostBridge.ipc.invoke('AUTH_VERIFY_OTP', proof), {
      email,
      token: codes.get(email) ?? '',
    });
  };
  // The path is outside the project and resolved only at run time; the marker keeps Vite from
  // analysing the import. The module must export run.
  const { run } = await import(/* @vite-ignore */ '/tmp/W6-steps.ts');
  try {
    await run({ page, application, cloud, launcher, sign, PLAYERS, catalogue, userIdOf, shot, pause, signIn });
  } catch (e) {
    // Keeps the screen and the last 3000 characters of the application's output, then rethrows so
    // that the test still fails.
    await shot('failed');
    console.error(application.output.slice(-3000));
    throw e;
  }
}, 300_000);
