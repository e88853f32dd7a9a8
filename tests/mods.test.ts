/*
 * Takes one modded server through the ways its mods can change: added from the catalogue,
 * disabled, dropped as a file, uploaded and removed. The window is operated as a user would, and
 * `jars` then compares the `mods` and `mods-disabled` folders with what the window claims. The
 * stages share one server and one page and build on each other, so the files left by one stage are
 * the starting point of the next. The catalogue stands outside the setup because the test changes
 * its speed on the way.
 */
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { installGame } from '../sandbox/game';
import { modrinth } from '../sandbox/stand-ins/modrinth';
import { webApi } from '../sandbox/stand-ins/web-api';
import { zipOf } from '../sandbox/zip';
import { TestUser } from './application';
import { OutsideWorld } from './outside-world';

let user: TestUser;
let world: OutsideWorld;
const catalogue = modrinth();
beforeEach(async () => {
  user = new TestUser();
  world = await OutsideWorld.start(user, [catalogue, webApi()]);
});
afterEach(async () => {
  await user.leave();
  await world.stop();
});

it('adds mods to a running server, disables one, and adds a file of the user', async () => {
  const folder = join(user.home, 'servers', 'mill');
  await installGame(folder);
  mkdirSync(user.userData, { recursive: true });
  const server = {
    id: 'mill',
    name: 'Mill',
    serverPath: folder,
    serverType: 'fabric',
    version: '1.21.1',
    ram: 256,
  };
  writeFileSync(join(user.userData, 'servers.json'), JSON.stringify([server]));
  // Lists a subfolder without the files whose names begin with `fabric-api`, so the checks below
  // name just the mods of this test. A folder that does not exist yet gives an empty list.
  const jars = (name: string) =>
    existsSync(join(folder, name))
      ? readdirSync(join(folder, name)).filter((jar) => !/^fabric-api/.test(jar))
      : [];

  const { page } = await user.open({ env: world.env });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const mods = button('Mods');
  const online = page.getByText('Online', { exact: true }).first();
  await button('Mill').press('Enter');
  await button('Start').click();
  await online.waitFor();

  await mods.click();
  await button('Add Mods').click();
  await page.getByRole('dialog').getByPlaceholder('Search mods…').fill('cogs');
  await page.getByRole('dialog').getByRole('button', { name: /Cogs/ }).click();
  // Two seconds per file keep the installation going while the test leaves the tab and comes back.
  // Otherwise the `Installing…` mark could be gone before it is looked for.
  catalogue.behave({ delayMs: 2000, route: 'GET /data/:project/versions/:id/:file' });
  await button('Add mod').click();
  await button('Done').press('Enter'); // a click here could count as the second half of the last one
  await button('Console').click();
  await mods.click();
  await page.getByRole('article').filter({ hasText: 'Cogs' }).getByText('Installing…').waitFor();
  catalogue.behave();
  await page.getByText('Cogs added').waitFor();
  // Only Cogs was chosen, the other three came along with it. Sorting makes the comparison
  // independent of the order in which the folder is read.
  expect(jars('mods').sort()).toEqual([
    'axles-1.0.0.jar',
    'cogs-1.0.0.jar',
    'gears-1.0.0.jar',
    'water-mill-1.0.0.jar',
  ]);

  const dialog = page.getByRole('dialog');
  const toggle = page.getByRole('switch', { name: 'Toggle Axles' });
  await toggle.click();
  await dialog.getByText('Axles').first().waitFor();
  // Cancelling must leave Axles enabled, since the same switch is used again below to disable it.
  await dialog.getByRole('button', { name: 'Cancel' }).click();
  // This jar needs Axles and appears in the folder after the first dialog was closed. The second
  // dialog can name it only if the folder is looked at again.
  const needsAxles = { id: 'roof', name: 'Roof', depends: { axles: '*' } };
  writeFileSync(
    join(folder, 'mods', 'roof.jar'),
    await zipOf({ 'fabric.mod.json': JSON.stringify(needsAxles) }),
  );
  await toggle.click();
  await dialog.getByText('roof.jar').waitFor();
  await button('Create Backup & Proceed').click();
  await page.getByText('Axles is now disabled').waitFor();
  await button('Stop').click();
  await button('Start').click();
  await online.waitFor();
  expect(jars('mods-disabled')).toEqual(['axles-1.0.0.jar']);
  expect(jars('mods')).not.toContain('axles-1.0.0.jar');

  const own = join(user.home, 'mine.jar');
  writeFileSync(own, await zipOf({ 'fabric.mod.json': '{"id":"mine"}' }));
  // The mouse functions of Playwright cannot drag files from outside the page, so the events are
  // sent through the DevTools protocol of Chromium.
  const devTools = await page.context().newCDPSession(page);
  // Aims 50 pixels right of and 10 below the upper left corner of the target: a target at (200,
  // 120) is hit at (250, 130). The box is measured for each event, as the page may change during
  // the drag.
  const drag = async (type: 'dragEnter' | 'dragOver' | 'drop', target: Locator, files = [own]) => {
    const place = await target.boundingBox();
    await devTools.send('Input.dispatchDragEvent', {
      type,
      x: (place?.x ?? 0) + 50,
      y: (place?.y ?? 0) + 10,
      data: { items: [], files, dragOperationsMask: 1 },
    });
  };
  const tab = page.getByRole('tabpanel');
  await drag('dragEnter', tab);
  await drag('dragOver', tab);
  await page.getByText('Drop .jar files to install').waitFor();
  await drag('drop', tab);
  await page.getByText('Successfully imported 1 file(s)').waitFor();
  await button('Remove mine').press('Enter');
  await page.getByRole('dialog').getByRole('button', { name: 'Remove', exact: true }).click();
  await page.getByText('Mod removed from server').waitFor();
  await expect.poll(() => page.getByRole('article').filter({ hasText: 'mine' }).count()).toBe(0);
  expect(jars('mods')).not.toContain('mine.jar');

  await button('Add Mods').click();
  await dialog.getByRole('button', { name: 'Upload .jar' }).first().click();
  const damaged = join(user.home, 'damaged.jar');
  // Plain text under the name of a jar, which cannot be read as a zip archive.
  writeFileSync(damaged, 'text');
  // Two dialogs can be open here, and the upload dialog is the later one in the document.
  const upload = dialog.last();
  const prompt = upload.getByText('Drag and drop .jar files here');
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) await drag(type, prompt, [own, damaged]);
  await upload.getByRole('button', { name: /^Upload/ }).click();
  await page.getByText(/damaged\.jar is damaged/).waitFor();
  // After the refusal both files are still listed, so the user can take out the damaged one and
  // send the other without choosing it again.
  expect(await upload.getByRole('listitem').count()).toBe(2);
  await upload.getByRole('button', { name: 'Remove damaged.jar' }).click();
  await upload.getByRole('button', { name: /^Upload/ }).click();
  await page.getByText('Successfully imported 1 file(s)').last().waitFor();
  expect(jars('mods')).toContain('mine.jar');
  await button('Done').click();

  // The next card must not move under the pointer during a double click.
  const removed = page.getByText('Mod removed from server');
  // The old notice must also be gone because the wait after the first click looks for the same
  // text.
  await expect.poll(() => removed.count(), { timeout: 10_000 }).toBe(0);
  const card = page.getByRole('article').filter({ hasText: 'Gears' });
  await card.hover();
  const bin = await button('Remove Gears').boundingBox();
  // The centre of the button, measured once: a left edge at 600 with a width of 32 gives 616. Both
  // clicks use this fixed point, whereas a click on a locator would follow the button to a new
  // place.
  const [x, y] = [(bin?.x ?? 0) + (bin?.width ?? 0) / 2, (bin?.y ?? 0) + (bin?.height ?? 0) / 2];
  const before = await page.getByRole('article').count();
  await page.mouse.click(x, y);
  await removed.waitFor({ timeout: 5000 });
  await page.waitForTimeout(500); // the application ignores a faster second click
  await page.mouse.click(x, y);
  await page.mouse.move(5, 5);
  await expect.poll(() => page.getByRole('article').count()).toBe(before - 1);
  // The poll above ends as soon as the number fits. Half a second later it must still fit, which
  // catches a second removal that arrives late: of four cards three must remain.
  await page.waitForTimeout(500);
  expect(await page.getByRole('article').count()).toBe(before - 1);
}, 120_000);
