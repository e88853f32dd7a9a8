import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { fabric, forge } from '../sandbox/stand-ins/loaders';
import { modrinth } from '../sandbox/stand-ins/modrinth';
import { paper } from '../sandbox/stand-ins/paper';
import { webApi } from '../sandbox/stand-ins/web-api';
import { javaWorldFiles, putFiles } from '../sandbox/worlds';
import { zipOf } from '../sandbox/zip';
import { type RunningApplication, TestUser } from './application';
import { OutsideWorld } from './outside-world';

vi.setConfig({ testTimeout: 180_000 });
const SOON = { timeout: 60_000 };

let user: TestUser;
let world: OutsideWorld;
let mods: ReturnType<typeof modrinth>;
let application: RunningApplication;
let page: Page;
/** Outside the checkout, because the application creates no servers in its own folder. */
let home: string;
beforeEach(async () => {
  user = new TestUser();
  home = mkdtempSync(join(tmpdir(), 'home-'));
  // Kept in a variable of its own so that single tests can delay its answers.
  mods = modrinth();
  world = await OutsideWorld.start(user, [fabric(), forge(), paper(), mods, webApi()]);
  // HOME comes after the world's variables and so wins over any value there. The worlds that a
  // test places under this folder are then found by the import.
  ({ application, page } = await user.open({ env: { ...world.env, HOME: home } }));
  await page.getByRole('button', { name: 'Custom Server Setup' }).click(SOON);
});
afterEach(async () => {
  application.process.kill('SIGTERM'); // the application also ends its servers
  // The home folder may be deleted only after the application has ended, because its servers live
  // there. The retries below cover files that are released a little later.
  await application.exited;
  await user.leave();
  await world.stop();
  rmSync(home, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
});

/**
 * These are functions because page is replaced before each test. A locator built once at this
 * place would have no page to work with.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
const heading = (name: string) => page.getByRole('heading', { name, exact: true });

async function choose(type: string): Promise<void> {
  // Arrow keys move within a radio group from the checked option, so that one needs the focus
  // first.
  await page.getByRole('radio', { checked: true }).focus();
  // Matches only the beginning, because the name of an option may go on after the type.
  const wanted = page.getByRole('radio', { name: new RegExp(`^${type}`) });
  // The limit of ten presses ends the search if the type does not exist. Next is then clicked with
  // whatever is selected, and the following step of the test fails.
  for (let presses = 0; presses < 10 && !(await wanted.isChecked()); presses++) {
    await page.keyboard.press('ArrowRight');
  }
  await button('Next').click();
}

/** Finishes the wizard, waits until the server runs, and returns the files in one of its folders. */
async function launch(folder: string): Promise<readonly string[]> {
  await button('Next').click();
  await heading('World Setup').waitFor();
  await expect.poll(() => button('Next').isEnabled(), SOON).toBe(true); // versions and Java are loaded
  await button('Next').click();
  await heading('Performance Setup').waitFor();
  await button('Next').click();
  await button('Launch Server').click();
  await button('Continue to Dashboard').click(SOON);
  await page.getByText('Online', { exact: true }).first().waitFor(SOON);
  // The path is read from the saved list, so the helper does not need to know how the wizard names
  // the folder. Each test creates one server, hence the first entry.
  const [server] = JSON.parse(readFileSync(join(user.userData, 'servers.json'), 'utf8'));
  return readdirSync(join(server.serverPath, folder));
}

it('finds mods while the user types, and adds them to a new server with their dependencies', async () => {
  await choose('Fabric');
  await button('Add mods').click();
  const search = page.getByRole('searchbox');
  await button('Fabric API').waitFor(SOON);

  // The answer to the first search arrives last.
  mods.behave({ delayMs: 1500, times: 1 });
  await search.fill('lantern');
  // Gives the application time to send the search for lantern, which uses up the single delayed
  // answer. Typing mill at once could replace it before it was sent, and the slow answer would
  // then belong to the wrong search.
  await page.waitForTimeout(500);
  await search.fill('mill');
  await button('Water Mill').waitFor(SOON);
  // The delayed answer was due 1500 ms after its request, which came before the search for mill.
  // After this pause it has arrived, and it must not replace the newer results.
  await page.waitForTimeout(1500);
  expect(await button('Lantern Lights').count()).toBe(0);

  await button('Water Mill').click();
  await button('Add mod').click();
  // One of its dependencies does not support Fabric.
  await page.getByText('It also needs Steam').waitFor(SOON);
  await button('Done').click();
  // Water Mill was the only mod chosen here. The other three headings are the dependencies that
  // came with it, while Steam is only reported.
  for (const name of ['Water Mill', 'Gears', 'Cogs', 'Axles']) await heading(name).waitFor();

  // From now on, the search finds only compatible mods.
  await button('Add mods').click();
  await button('MC Version: MC 1.21.1').waitFor();
  // Opening the dialog again keeps the earlier search text, and the version filter now follows the
  // mods already added.
  expect(await search.inputValue()).toBe('mill');
  await button('Done').click();
  const jars = ['axles-1.0.0.jar', 'cogs-1.0.0.jar', 'gears-1.0.0.jar', 'water-mill-1.0.0.jar'];
  // Other files may be in the folder too, because arrayContaining asks only that these are
  // present, in whatever order.
  expect(await launch('mods')).toEqual(expect.arrayContaining(jars));
});

it('adds plugins to a Paper server, including own files of the user', async () => {
  await choose('Paper');
  const own = join(home, 'Signs.JAR');
  // The ending in capitals is deliberate: the file must be accepted and arrive in the server as
  // Signs.jar.
  writeFileSync(own, await zipOf({ 'plugin.yml': 'name: Signs\nmain: Signs\nversion: 1\n' }));
  // Has the same file name but other contents, so neither may overwrite the other. The second one
  // arrives as Signs (2).jar.
  const namesake = join(home, 'other', 'Signs.JAR');
  mkdirSync(join(home, 'other'));
  writeFileSync(namesake, await zipOf({ 'plugin.yml': 'name: Lamps\nmain: Lamps\nversion: 1\n' }));
  writeFileSync(join(home, 'notes.txt'), '');
  // Measured before the first drop, because this text disappears once a plugin is in the list. The
  // point lies 5 pixels inside its corner.
  const place = await page.getByText('No plugins added.').boundingBox();
  const at = { x: (place?.x ?? 0) + 5, y: (place?.y ?? 0) + 5 };
  // Events made by a script in the page cannot carry real file paths, so the drop goes through the
  // DevTools protocol of the browser.
  const devTools = await page.context().newCDPSession(page);
  const drop = async (...files: readonly string[]) => {
    const data = { items: [], files: [...files], dragOperationsMask: 1 };
    // A browser sends these three in this order during a real drag, and the page must accept the
    // drag before the drop counts.
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await devTools.send('Input.dispatchDragEvent', { type, ...at, data });
    }
  };
  await drop(own, join(home, 'notes.txt'));
  await heading('Signs.JAR').waitFor(); // the browser may otherwise deliver this drop after the next drag has begun
  await drop(namesake);
  await expect.poll(() => heading('Signs.JAR').count()).toBe(2);
  await button('Add Plugins').click();
  await button('ViaVersion').click(SOON);
  await button('Add plugin').click();
  await button('Done').click();
  await heading('ViaVersion').waitFor();
  // The text file was dropped together with a plugin and must be left out without stopping the
  // plugin.
  expect(await page.getByRole('heading', { name: 'notes' }).count()).toBe(0);
  const jars = ['Signs.jar', 'Signs (2).jar', 'ViaVersion-5.6.0.jar'];
  expect(await launch('plugins')).toEqual(expect.arrayContaining(jars));
});

it('asks before opening a browser window for a download, and treats closing the question as no', async () => {
  await choose('Forge');
  await button('Add mods').click();
  await button('Guarded Gates').click(SOON);
  await button('Add mod').click();
  await page.getByRole('alertdialog', { name: 'Manual download required' }).waitFor(SOON);
  await page.keyboard.press('Escape');
  // Escape counts as refusing, so the download ends here and no mod is added.
  await page.getByText('Download cancelled or failed').waitFor();
  await button('Done').click(); // the dialog has kept its search
  await page.getByText('No mods added.').waitFor();
});

it('continues after all downloads, and ignores the second click of a double click', async () => {
  await choose('Fabric');
  await button('Add mods').click();
  await button('Water Mill').click(SOON);
  // The button must be ready before the answers are slowed down, so the delay falls on the
  // requests that adding the mod causes.
  await expect.poll(() => button('Add mod').isEnabled(), SOON).toBe(true);
  mods.behave({ delayMs: 1500 });
  // Each press is held for 40 ms, and the second follows directly, as in a real double click.
  await button('Add mod').dblclick({ delay: 40 });
  await page.waitForTimeout(600);
  await button('Done').click();
  // The downloads are still running at this moment. The wizard shows what it is waiting for and
  // then goes on to World Setup by itself, without a second click on Next.
  await button('Next').click();
  await page.getByText('Adding Water Mill…').waitFor();
  await heading('World Setup').waitFor(SOON);
});

it('names incompatible mods, and creates no server with them', async () => {
  await choose('Fabric');
  await button('Add mods').click();
  // Fabric API is added for 1.20.1 and Axles for 1.21.1, so no single game version fits both.
  for (const [version, mod] of [
    ['1.20.1', 'Fabric API'],
    ['1.21.1', 'Axles'],
  ] as const) {
    await page.getByRole('button', { name: /^MC Version/ }).click(SOON);
    await page.getByRole('option', { name: version, exact: true }).click();
    await button(mod).click(SOON);
    await button('Add mod').click(SOON);
  }
  await button('Done').click();
  await heading('Axles').waitFor(SOON);
  await button('Next').click();
  await page.getByText('Made for 1.21.1: Axles. Not made for it: Fabric API.').waitFor(SOON);
  await page.waitForTimeout(1000); // no version is chosen automatically
  // The pause above gives a wrong automatic choice time to happen. Next must still be blocked
  // after it.
  expect(await button('Next').isEnabled()).toBe(false);

  // An older game would damage an imported world, so the world's version is kept.
  putFiles(join(home, '.minecraft/saves/Harbour'), javaWorldFiles({ version: '1.21.4' }));
  await page.getByRole('tab', { name: 'Import Existing World' }).click();
  await page.getByRole('option', { name: 'Harbour' }).click();
  // The world needs 1.21.4, while the mods were chosen for 1.20.1 and 1.21.1, so the message names
  // both of them.
  await page
    .getByText('Your world needs Minecraft 1.21.4, which does not run Fabric API, Axles')
    .waitFor(SOON);
  await page.waitForTimeout(1000);
  // The text may continue after the version. The word boundary stops a longer number such as
  // 1.21.40 from matching.
  expect(await page.getByRole('button', { name: /^Minecraft Version/ }).innerText()).toMatch(/^1\.21\.4\b/);
  expect(await button('Next').isEnabled()).toBe(false);
});

describe('a page from which the user downloads a file', () => {
  // A function again, because page has no value yet when this block is read.
  const notice = () => page.getByText('Another file came from CurseForge');
  // Runs after the outer preparation, so the wizard is already open. It leaves each test at the
  // list of mods with one download still waiting for the user.
  beforeEach(async () => {
    await choose('Forge');
    await button('Add mods').click();
    await button('Crooked Tower').click(SOON);
    await button('Add mod').click(SOON);
    // The double click must open only one page. Two notices would make the wait below fail,
    // because Playwright refuses a locator that matches several elements.
    await button('Open browser').dblclick({ delay: 40 });
    await notice().waitFor(SOON);
    await button('Done').click(); // the dialog shows no other mod
  });

  it('delays Next only as long as the user wants', async () => {
    await button('Next').click();
    await page.getByText('Waiting for you to download Crooked Tower').waitFor(SOON);
    // Gives up the waiting download and lets the wizard move on. Going back then shows that the
    // mod was dropped from the list.
    await button('Continue without it').click();
    await heading('World Setup').waitFor(SOON);
    await button('Back').click();
    await page.getByText('No mods added.').waitFor();
  });

  it('closes with the wizard', async () => {
    await button('Close and return to server list').click();
    // The notice has to vanish with the wizard, because nothing is left that could use the file.
    await notice().waitFor({ state: 'detached' });
  });
});
