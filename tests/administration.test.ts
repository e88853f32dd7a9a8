/*
 * Administers a game server through the application's window and checks the effects in the
 * server's own files as well as on screen. The first test is one long story whose later steps rely
 * on earlier ones: a player has to be on the whitelist before joining, and a backup has to exist
 * before the world is broken. The second test uploads a log to a service that first refuses and
 * then accepts. Both prepare the server's folder and the list of servers on disk before they open
 * the window.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { installGame } from '../sandbox/game';
import { logReports } from '../sandbox/stand-ins/log-reports';
import { TestUser } from './application';
import { OutsideWorld } from './outside-world';

// Real programs are slow on a busy machine.
vi.setConfig({ testTimeout: 120_000 });

let user: TestUser;
beforeEach(() => {
  user = new TestUser();
});
afterEach(() => user.leave());

/** Adds a server to the list and returns its folder. */
async function installServer(): Promise<string> {
  const folder = join(user.home, 'servers', 'friday');
  // With the whitelist switched on, a player who is not in `whitelist.json` cannot join.
  await installGame(folder, { properties: { 'white-list': true } });
  mkdirSync(user.userData, { recursive: true });
  const server = { id: 'friday', name: 'Friday', serverPath: folder, serverType: 'vanilla', ram: 256 };
  writeFileSync(join(user.userData, 'servers.json'), JSON.stringify([server]));
  return folder;
}

it('kicks and bans players, restores a broken world and restarts automatically', async () => {
  const folder = await installServer();
  const known = [
    { uuid: '01234567-89ab-cdef-0123-456789abcdef', name: 'Mara' },
    { uuid: 'e9e1ed15-60fd-489c-9e91-1bd6ef6f8c69', name: 'Juno' }, // the id that the game will use
  ];
  writeFileSync(join(folder, 'usercache.json'), JSON.stringify(known));
  // Juno alone is on the whitelist at first. Mara is merely known from the cache, so she must be
  // added through the window before `join Mara` can work further down.
  writeFileSync(join(folder, 'whitelist.json'), JSON.stringify([known[1]]));
  const log = () => readFileSync(join(folder, 'logs', 'latest.log'), 'utf8');

  const { application, page } = await user.open();
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
  const dialog = page.getByRole('dialog');
  await button('Friday').press('Enter');
  await page.getByRole('heading', { name: 'Server Performance' }).waitFor();
  await page.keyboard.press('Control+Enter');
  await button('Stop').waitFor();
  await page.keyboard.press('Alt+3');

  // Finds a player's row in the list by its checkbox; `online` below looks in the side panel
  // instead, which shows who is in the game.
  const player = (name: string) =>
    page.getByRole('listitem').filter({ has: page.getByRole('checkbox', { name }) });
  await player('Mara').getByRole('button').first().click();
  await dialog.getByRole('button', { name: 'Add to Whitelist' }).click();
  await page.keyboard.press('Enter');
  await player('Mara').getByText('WHITELISTED').waitFor();
  const say = (command: string) =>
    page.evaluate(
      (command) => window.hostBridge.ipc.invoke('server-send-command', { serverId: 'friday', command }),
      command,
    );
  await say('join Juno');
  const online = (name: string) => page.getByRole('complementary').getByRole('button', { name });
  await online('Juno').click();
  await dialog.getByRole('button', { name: 'Kick Player' }).click();
  // The two spaces are deliberate: the game's log is expected to show the reason with a single
  // one.
  await page.keyboard.type('Be  nice');
  await page.keyboard.press('Enter');
  // Unlike `expect.poll`, `until` gives up at once when the application has ended, and adds the
  // application's output to the error.
  await application.until(() => expect(log()).toContain('Juno lost connection: Be nice'));
  await dialog.waitFor({ state: 'hidden' });
  await online('Juno').waitFor({ state: 'hidden' });
  await say('join Juno');
  await online('Juno').waitFor();
  // This ban goes through the selection of several players: one ticked row makes the button read
  // `Actions (1)`.
  await page.getByRole('checkbox', { name: 'Juno' }).click();
  await button('Actions (1)').click();
  await page.getByRole('menuitem', { name: 'Ban', exact: true }).click();
  await player('Juno').getByText('BANNED').waitFor();
  await online('Juno').waitFor({ state: 'hidden' });
  // A refused join changes nothing in the window, so the log has to prove it.
  await say('join Juno');
  await application.until(() => expect(log()).toContain('You are banned from this server.\nReason'));

  // The same in the other direction, with the mouse.
  await player('Juno').getByRole('button').first().click();
  await dialog.getByRole('button', { name: 'Unban Player' }).click();
  await dialog.getByRole('button', { name: 'Confirm' }).click();
  await player('Juno').getByText('BANNED').waitFor({ state: 'hidden' });
  await application.until(() => expect(log()).toContain('Unbanned Juno')); // the window does not wait for the game
  await say('join Juno');
  await online('Juno').waitFor();
  // The address given here is the one that `Ban IP` must pass on to `banned-ips.json`.
  await say('join Mara 10.0.0.7');
  await online('Mara').click();
  await dialog.getByRole('button', { name: 'Ban IP' }).click();
  await dialog.getByRole('button', { name: 'Confirm' }).click();
  await online('Mara').waitFor({ state: 'hidden' });
  const bannedIps = () => readFileSync(join(folder, 'banned-ips.json'), 'utf8');
  await expect.poll(bannedIps).toContain('10.0.0.7'); // the game writes the file after the player has left

  await page.keyboard.press('Alt+4');
  await button('Backup Server Now').click();
  await button('Restore Backup').waitFor();
  const level = join(folder, 'world', 'level.dat');
  // Taken after the backup and before the damage, so the bytes can be compared once the restored
  // server has started again.
  const whole = readFileSync(level);
  writeFileSync(level, 'broken');
  await button('Restore Backup').click();
  await dialog.getByRole('button', { name: 'Restore Backup' }).click();
  await page.getByText('Server started').waitFor();
  expect(readFileSync(level)).toEqual(whole);

  await page.keyboard.press('Alt+5');
  await button('Create New Task').click();
  await button('Add Step').click();
  await page.getByRole('menuitem', { name: 'Minecraft Command' }).click();
  await page.getByRole('textbox', { name: 'Minecraft Command' }).fill('say Back in a minute');
  await button('Move up').last().click();
  await page.getByRole('radio', { name: 'Once' }).click();
  // The field takes a local time of day with seconds: at 14:05:58 this gives 14:06:01. It matches
  // the application's clock because `TestUser` passes on the time zone.
  const soon = new Date(Date.now() + 3000).toTimeString().slice(0, 8);
  await page.getByRole('textbox', { name: 'Time' }).fill(soon);
  // Kept for comparison, because `Done (` can already be in the old log. A different first line
  // shows that the server has really restarted.
  const before = log();
  await button('Save Task').click();
  await page.getByText('Enabled').waitFor();
  await application.until(() => {
    expect(log()).toContain('Done (');
    expect(log().split('\n')[0]).not.toBe(before.split('\n')[0]); // the game starts a new log file
  });
  // A task that runs once switches itself off afterwards.
  await page.getByText('Disabled').waitFor();
});

it('shares a log, and shows why an upload failed', async () => {
  const reports = logReports();
  const world = await OutsideWorld.start(user, [reports]);
  // Vitest runs this after the `afterEach` hooks, so the application has ended before its outside
  // world stops.
  onTestFinished(() => world.stop());
  const folder = await installServer();
  // The server is not started in this test, so the folder and its log have to be made by hand.
  mkdirSync(join(folder, 'logs'));
  writeFileSync(join(folder, 'logs', 'latest.log'), '[12:00:00] [Server thread/INFO]: Too deep\n');
  reports.behave({ refuse: 429 });

  const { page } = await user.open({ env: world.env });
  await page.getByRole('button', { name: 'Friday', exact: true }).press('Enter');
  await page.getByRole('heading', { name: 'Server Performance' }).waitFor();
  await page.keyboard.press('Alt+2');
  await page.getByRole('button', { name: 'Upload log and generate shareable link' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('button', { name: 'Upload & Share' }).click();
  await dialog.getByRole('alert').waitFor();
  // Drops the refusal, so the second click in the same open dialog can succeed. The failed attempt
  // must leave the dialog ready for another one.
  reports.behave();
  await dialog.getByRole('button', { name: 'Upload & Share' }).click();
  const address = await dialog.getByRole('textbox').inputValue();
  expect(await (await fetch(address)).text()).toContain('Too deep');
});
