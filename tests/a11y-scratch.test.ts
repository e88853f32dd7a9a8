/*
 * Walks through one long session in the app, mostly by keyboard, and appends to a text file what
 * assistive technology would receive. The steps share one page and build on each other, so their
 * order matters: each starts with the screen and focus that the previous one left. After a step,
 * the helpers log either the focused element or the announcements since the last reading. Apart
 * from the backup count, the results are logged for reading and not asserted. An error ends the
 * session and goes to the same log with a screenshot.
 */
import { appendFileSync } from 'node:fs';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { PopulatedHome } from './populated-home';
const home = new PopulatedHome();
let page: any;
beforeAll(async () => { await home.start(); page = await home.open({}); }, 60000);
afterAll(() => home.leave());
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).last();
it('tries', async () => {
  const { keyboard } = page;
  const out: string[] = [];
  // Strings are written as they are and other values as JSON. An undefined value becomes an empty
  // field, so a step without a focused node still gives a line with its label.
  const log = (...x: unknown[]) => appendFileSync('/tmp/a11y/out.txt', x.map((y) => typeof y === 'string' ? y : JSON.stringify(y)).join(' ') + '\n');
  // The accessibility tree is read through the DevTools protocol, which Playwright offers only for
  // Chromium.
  const cdp = await page.context().newCDPSession(page);
  const heard = async (label: string) => {
    await page.waitForTimeout(400);
    const { nodes } = await cdp.send('Accessibility.getFullAXTree');
    // More than one node can claim the focus, for example the document and a control in it; the
    // last in the list is taken.
    const node = nodes.filter((n: any) => n.properties?.some((p: any) => p.name === 'focused' && p.value.value)).at(-1);
    log(label, '=>', node?.role?.value, '|', node?.name?.value, '|', node?.description?.value);
  };
  // Presses Tab until the label or text of the focused element begins with the name, so "Pin to"
  // also finds a longer label. The search starts at the current focus, and a name not reached
  // within the limit is logged without ending the session.
  const tabTo = async (name: string, max = 60) => {
    for (let i = 0; i < max; i++) {
      await keyboard.press('Tab');
      const at = await page.evaluate(() => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent);
      if (at?.startsWith(name)) return heard(`tab to ${name}`);
    }
    log('not reached', name);
  };
  try {
  await home.signIn(page);
  await home.addServers(page);
  await button('Quiet Hills').waitFor();
  // Must be installed before the steps whose announcements are read. Elements are remembered, not
  // texts: a new element with an old text is recorded again, but a known element whose text
  // changes is not. The list lives in the window, so a reload would lose it.
  await page.evaluate(() => {
    const w = window as any; w.spoken = [];
    const seen = new Set<Element>();
    new MutationObserver(() => {
      for (const p of document.querySelectorAll('[aria-live=polite].sr-only p, [role=alert], [data-sonner-toast]')) if (!seen.has(p)) { seen.add(p); w.spoken.push((p.getAttribute('role') ?? p.tagName) + ': ' + p.textContent); }
    }).observe(document.body, { childList: true, subtree: true });
  });
  // Taking the messages out of the list means that each label shows only what was added since the
  // previous call.
  const spoken = async (label: string) => log(label, await page.evaluate(() => (window as any).spoken.splice(0)));
  await button('Accept').press('Enter');
  await page.getByRole('dialog').getByRole('button', { name: /Accept/ }).press('Enter');
  await page.waitForTimeout(1500);
  await heard('after accepting');
  await spoken('accept');
  await tabTo('More actions', 80);
  await button('Public Server List').click();
  await page.getByRole('list', { name: 'Public Servers' }).getByText('Lantern Cove').waitFor();
  await tabTo('Pin to');
  await tabTo('Join server');
  await button('Home').press('Enter');
  await button('Cogs & Steam').press('Enter');
  await page.getByRole('heading', { name: 'Server Performance' }).waitFor();
  await page.waitForTimeout(700);
  await button('Start').press('Enter');
  await button('Stop').waitFor();
  await page.getByText('Online', { exact: true }).first().waitFor();
  await page.waitForTimeout(800);
  await spoken('started');
  await button('Console').press('Enter');
  await page.getByPlaceholder('Type a command...').fill('exit 1');
  await keyboard.press('Enter');
  await page.waitForTimeout(5000);
  await spoken('crashed');
  await heard('after crash');
  await page.screenshot({ path: '/tmp/a11y/crash.png' });
  // The shortcut is sent only if there is a Start button, so a server that is already running
  // again is left alone.
  if (await button('Start').count()) await keyboard.press('Control+Enter');
  await page.waitForTimeout(4000);
  await heard('after start');
  await button('Stop').press('Enter');
  await page.waitForTimeout(3000);
  await spoken('stopped by button');
  await button('Backups').press('Enter');
  // Waiting for each count makes sure that the first backup is listed before the second is
  // requested.
  for (const n of [1, 2]) { await button('Backup Server Now').press('Enter'); await expect.poll(() => page.getByRole('button', { name: 'Delete Backup', exact: true }).count()).toBe(n); }
  await tabTo('Delete Backup');
  await button('Tunnels').click();
  await button('Add tunnel').click();
  await page.waitForTimeout(500);
  await page.screenshot({ path: '/tmp/a11y/tunnel0.png' });
  await page.getByText(/Java/).last().click();
  await page.waitForTimeout(600);
  await page.screenshot({ path: '/tmp/a11y/tunnel1.png' });
  // Clicks the first kind of button that exists, "Create" before "Add"; if the dialog has neither,
  // the session goes on without a click.
  for (const n of [/^Create/, /^Add/]) { const b = page.getByRole('dialog').getByRole('button', { name: n }); if (await b.count()) { await b.last().click(); break; } }
  await page.waitForTimeout(4000);
  await page.screenshot({ path: '/tmp/a11y/tunnel2.png' });
  await spoken('tunnel');
  await tabTo('Local port', 60); await tabTo('Main Java', 60); await tabTo('Enable', 60); await tabTo('Actions', 60);
  await button('Performance').click();
  await page.emulateMedia({ forcedColors: 'active' });
  await page.waitForTimeout(1500);
  await page.screenshot({ path: '/tmp/a11y/forced.png' });
  // Without this reset, the later screenshots would also show forced colours.
  await page.emulateMedia({ forcedColors: 'none' });
  await button('Settings').press('Enter');
  await button('Delete Server').press('Enter');
  await page.getByRole('dialog').getByRole('textbox').fill('delete');
  await page.getByRole('dialog').getByRole('button', { name: 'Delete', exact: true }).press('Enter');
  await page.waitForTimeout(3000);
  await heard('after deletion');
  await spoken('deleted');
  await button('Create Server').press('Enter');
  await page.getByRole('menuitem', { name: 'Latest Vanilla Release' }).press('Enter');
  await page.waitForTimeout(3000);
  await spoken('quick creation');
  await page.screenshot({ path: '/tmp/a11y/quick.png' });
  } catch (e) { log(String(e)); await page.screenshot({ path: '/tmp/a11y/failed.png' }); }
}, 120000);
