/*
 * Measures whether the row with the voice chat button fits in Spanish at three window widths, then
 * takes one English picture for comparison. The server and the preferences are written before the
 * application opens, so it starts in Spanish on a known list. The test ends by throwing, so it
 * never passes.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { it, onTestFinished } from 'vitest';
import { version } from '../package.json';
import { installGame } from '../sandbox/game';
import { TestUser } from './application';
import { OutsideWorld } from './outside-world';
it('es', async () => {
  const user = new TestUser();
  const world = await OutsideWorld.start(user, []);
  // Registered as soon as the world runs, so the clean-up also follows a failure, including the
  // throw at the end.
  onTestFinished(async () => { await user.leave(); await world.stop(); });
  const serverPath = join(user.home, 'servers', 'Friday');
  await installGame(serverPath);
  mkdirSync(user.userData, { recursive: true });
  writeFileSync(join(user.userData, 'user-preferences.json'), JSON.stringify({ initialSetupCompleted: true, lastSeenVersion: version, language: 'es' }));
  writeFileSync(join(user.userData, 'servers.json'), JSON.stringify([{ id: 'f', name: 'Friday', serverPath, serverType: 'paper', version: '1.21.8', ram: 256 }]));
  const { page } = await user.open({ env: world.env });
  await page.getByRole('button', { name: 'Friday', exact: true }).press('Enter');
  await page.getByRole('button', { name: /^Plugins y /i }).click();
  const b = page.getByRole('button', { name: 'Configurar el chat de voz' });
  await b.waitFor();
  for (const w of [1280, 1340, 800]) {
    await page.setViewportSize({ width: w, height: w === 800 ? 600 : 800 });
    await new Promise((r) => setTimeout(r, 700));
    await page.screenshot({ path: `/tmp/busyfix-es-${w}.png` });
    // The content overflows when need is larger than row: a row of 700 with a need of 760 lacks 60
    // pixels. The widths of the children show which part takes the space.
    console.log(w, JSON.stringify(await b.evaluate((e) => { const row = e.closest('.justify-between') as HTMLElement; return { row: row.clientWidth, need: row.scrollWidth, parts: [...row.children].map((c) => c.getBoundingClientRect().width), font: getComputedStyle(document.documentElement).fontSize }; })));
  }
  await page.setViewportSize({ width: 1280, height: 800 });
  // The preference is saved before the reload, so the page comes back in English.
  await page.evaluate(() => window.hostBridge.setUserPreference('language', 'en'));
  await page.reload();
  // A failure is ignored here, as the page may not show the list after the reload; the next click
  // decides.
  await page.getByRole('button', { name: 'Friday', exact: true }).press('Enter').catch(() => {});
  await page.getByRole('button', { name: 'Plugins and Mods' }).click();
  await page.getByRole('button', { name: 'Setup Voice Chat' }).waitFor();
  await new Promise((r) => setTimeout(r, 700));
  await page.screenshot({ path: '/tmp/busyfix-en.png' });
  // The project's Vitest configuration hides console output of passed tests, so failing makes the
  // measurements visible.
  throw new Error('shown');
});
