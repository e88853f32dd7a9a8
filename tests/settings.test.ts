/*
 * Works through the settings page of a server by its visible controls and compares the outcome
 * with the disk: server.properties in the server's folder and the record in the application's
 * list. Each test installs a game and writes the list before it opens the application. The later
 * two start with something broken, a missing folder or a failing version service, and repair it
 * while the page stays open.
 */
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { installGame } from '../sandbox/game';
import { paper } from '../sandbox/stand-ins/paper';
import { TestUser } from './application';
import { OutsideWorld } from './outside-world';

let user: TestUser;
beforeEach(() => {
  user = new TestUser();
});
afterEach(() => user.leave());

it('saves all changed settings of a server together, asks before they are lost, and renames it', async () => {
  const folder = join(user.home, 'servers', 'friday');
  // These values reveal a careless rewrite: read as numbers, 1.20 would become 1.2 and 007 would
  // become 7.
  await installGame(folder, {
    properties: { 'level-name': '1.20', motd: '§6Friday §8» Hi', difficulty: 'easy', 'rcon.password': '007' },
  });
  mkdirSync(user.userData, { recursive: true });
  const list = join(user.userData, 'servers.json');
  const server = {
    id: 'friday',
    name: 'Friday',
    serverPath: folder,
    serverType: 'vanilla',
    version: '1.21.4',
  };
  const jvmArgs = ['-Xss4M', '-Dlog4j2.formatMsgNoLookups=true'];
  writeFileSync(list, JSON.stringify([{ ...server, ram: 512, jvmArgs }]));
  // Split into lines so that single entries can be checked wherever they stand in the file.
  const properties = () => readFileSync(join(folder, 'server.properties'), 'utf8').split('\n');
  const record = () => JSON.parse(readFileSync(list, 'utf8'))[0];

  const { page } = await user.open();
  const { keyboard } = page;
  // Pressing a switch inverts it, so the result depends on the state before: PVP is on by default
  // and ends up as false.
  const flip = (name: string) => page.getByRole('switch', { name }).press('Space');
  await page.getByRole('button', { name: 'Friday', exact: true }).press('Enter');
  await page.getByRole('heading', { name: 'Server Performance' }).waitFor();
  await keyboard.press('Alt+8');
  for (const name of ['Enable PVP', 'Allow Flying', 'Enable Whitelist', 'Auto-Restart on Crash'])
    await flip(name);
  await page.getByRole('spinbutton', { name: 'Max Players' }).fill('500');
  // One step to the right raises the memory from 512 to the 1024 expected below.
  await page.getByRole('slider', { name: 'Memory Slider' }).press('ArrowRight');
  // Filling the field replaces -Xss4M. The -Xmx9G does not reach the record, where the slider's
  // value sets the memory, while the -D argument survives although the field does not mention it.
  await page.getByRole('textbox', { name: 'Extra JVM -X args' }).fill('-Xmx9G -XX:+UseSerialGC');
  await keyboard.press('Control+S');
  await page.getByText('Settings saved').waitFor();
  // Other lines and their order do not matter here. The one whitelist switch accounts for two
  // entries, white-list and enforce-whitelist.
  expect(properties()).toEqual(
    expect.arrayContaining([
      ...['level-name=1.20', 'rcon.password=007', 'difficulty=easy'],
      ...['pvp=false', 'allow-flight=true', 'white-list=true', 'enforce-whitelist=true', 'max-players=500'],
    ]),
  );
  // Arrays must match in full even in a partial comparison, so a leftover -Xmx9G would fail here.
  expect(record()).toMatchObject({
    ram: 1024,
    autoRestartOnCrash: true,
    jvmArgs: ['-XX:+UseSerialGC', '-Dlog4j2.formatMsgNoLookups=true'],
  });

  // Letting strangers in needs a confirmation, and unsaved changes are never lost silently.
  await flip('Enable Whitelist');
  await page.getByRole('button', { name: 'I Understand, Continue' }).press('Enter');
  await keyboard.press('Alt+2');
  await page.getByRole('dialog', { name: 'Unsaved Changes' }).waitFor();
  await keyboard.press('Escape');
  // Escape only closes the question: the user stays on the page and the unsaved change is still
  // there.
  expect(await page.getByRole('switch', { name: 'Enable Whitelist' }).isChecked()).toBe(false);
  await keyboard.press('Alt+2');
  await page.getByRole('button', { name: 'Save & Proceed' }).press('Enter');
  // This text belongs to the page that Alt+2 leads to. Waiting for it makes sure that the save is
  // done before the file is read.
  await page.getByText('No log output recorded yet.').waitFor();
  expect(properties()).toEqual(expect.arrayContaining(['white-list=false', 'enforce-whitelist=false']));

  await page.getByRole('button', { name: 'More actions' }).press('Enter');
  await page.getByRole('menuitem', { name: 'Edit server icon and name' }).press('Enter');
  await page.getByRole('textbox', { name: 'Server Name' }).fill('Sunday best');
  await keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Sunday-best' }).waitFor();
  expect(record().name).toBe('Sunday-best');
  // Only the name inside the motd is replaced: the colour codes and the greeting around Friday
  // stay as they were.
  expect(properties()).toContain('motd=§6Sunday-best §8» Hi');

  await keyboard.press('Control+Enter');
  await page.getByRole('log').getByText('Done (').waitFor();
  // Checked again after a start, since the running game has used the same file.
  expect(properties()).toEqual(expect.arrayContaining(['max-players=500', 'level-name=1.20']));
});

it('shows no invented settings while the drive of a server is disconnected', async () => {
  // Both paths lie in the same home, so one rename later makes the whole drive appear at once.
  const [drive, unplugged] = [join(user.home, 'drive'), join(user.home, 'unplugged')];
  await installGame(join(unplugged, 'friday'), { properties: { 'white-list': 'true' } });
  mkdirSync(user.userData, { recursive: true });
  // The record points into the drive folder, which does not exist yet when the application opens.
  const server = { id: 'friday', name: 'Friday', serverPath: join(drive, 'friday'), serverType: 'vanilla' };
  writeFileSync(join(user.userData, 'servers.json'), JSON.stringify([server]));
  const { page } = await user.open();
  await page.getByRole('button', { name: 'Friday', exact: true }).press('Enter');
  await page.getByRole('heading', { name: 'Server Performance' }).waitFor();
  await page.keyboard.press('Alt+8');
  await page.getByText('connect that drive').waitFor();
  const whitelist = page.getByRole('switch', { name: 'Enable Whitelist' });
  // The switch must be absent, not merely off: the real value is true, and an off switch would
  // misstate it.
  expect(await whitelist.count()).toBe(0);
  renameSync(unplugged, drive);
  // Nothing is clicked or reloaded after the rename, so the page has to notice the drive by
  // itself.
  await whitelist.waitFor();
  expect(await whitelist.isChecked()).toBe(true);
});

it('loads the versions again after a failure, and lets the owner take back a wrong one', async () => {
  // Kept in a variable because the test changes its behaviour while the application runs.
  const maker = paper();
  const world = await OutsideWorld.start(user, [maker]);
  const folder = join(user.home, 'servers', 'harbour');
  await installGame(folder);
  mkdirSync(user.userData, { recursive: true });
  const list = join(user.userData, 'servers.json');
  const server = { id: 'harbour', name: 'Harbour', serverPath: folder, serverType: 'paper' };
  // The record names 1.20.6 as the version but 1.20.4 as the one played, so the owner can go back
  // to the latter.
  const versions = { version: '1.20.6', paperBuild: 151, playedVersion: '1.20.4' };
  writeFileSync(list, JSON.stringify([{ ...server, ...versions }]));

  // Set before the application opens, so that its first request for versions already fails.
  maker.behave({ refuse: 503 });
  const { page } = await user.open({ env: world.env });
  await page.getByRole('button', { name: 'Harbour', exact: true }).press('Enter');
  await page.getByRole('heading', { name: 'Server Performance' }).waitFor();
  await page.keyboard.press('Alt+8');
  const retry = page.getByRole('button', { name: 'Retry' });
  await retry.waitFor();
  // Without an argument the service answers normally again, so the retry can succeed.
  maker.behave();
  await retry.click();
  await retry.waitFor({ state: 'detached' });
  await page.getByRole('button', { name: /1\.20\.6/ }).click();
  await page.getByRole('combobox', { name: /^Search/ }).fill('1.20.4');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+S');
  await page.getByText('Settings saved').waitFor();
  // The build has to change along with the version: 151 was recorded for 1.20.6 and must not stay
  // beside 1.20.4.
  expect(JSON.parse(readFileSync(list, 'utf8'))[0]).toMatchObject({ version: '1.20.4', paperBuild: 499 });
  await world.stop();
});
