/*
 * Opens dialogs through the hash of the address and through window events, and checks that a
 * request survives a sign-in but not a cancelled one. Both tests share one page and one list of
 * page errors, so each must leave the page signed in and without dialogs. The helpers send a
 * request, and shown waits for the named dialog and makes sure that it is the only one.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { People } from './people';

const people = new People();
let page: Page;
const errors: string[] = [];
beforeAll(async () => {
  page = await people.open('Mara', 'Cove');
  page.on('pageerror', (error) => errors.push(String(error)));
  // The account must be ready first, because a request without one leads to the Sign In dialog
  // instead.
  await page.getByText('Not logged in').waitFor({ state: 'detached' });
});
afterAll(() => people.leave());

/**
 * The type and detail travel as arguments because the function runs in the page. The void keeps
 * the result of dispatchEvent out of the answer.
 */
const ask = (type: string, detail?: unknown) =>
  page.evaluate(([type, detail]) => void dispatchEvent(new CustomEvent(type, { detail })), [
    type,
    detail,
  ] as const);
const goTo = (hash: string) =>
  page.evaluate((hash) => {
    location.hash = hash;
  }, hash);
/**
 * Hidden dialogs count too, so one left behind another is noticed.
 */
const dialogs = () => page.getByRole('dialog', { includeHidden: true });
const shown = async (name: string) => {
  await page.getByRole('dialog', { name }).waitFor();
  expect(await dialogs().count()).toBe(1);
};
const signOut = async () => {
  await page.evaluate(() => window.hostBridge.ipc.invoke('auth-sign-out'));
  await page.getByText('Not logged in').waitFor();
};

it('opens dialogs by the address of the window and by events, with and without an account', async () => {
  // Help shows that case matters, since help in small letters opens a dialog below. A lone % is
  // invalid percent-encoding and makes decodeURIComponent throw, which the check of the errors at
  // the end would reveal.
  for (const hash of ['nonsense', 'register', 'Help', '%', 'client-launch']) await goTo(hash);
  for (const detail of ['nonsense', '', undefined, 7, { dialog: [] }]) await ask('OPEN_DIALOG', detail);
  await ask('OPEN_SHARE_SERVER_LATEST_LOG', {});
  await page.waitForTimeout(300);
  expect(await dialogs().count()).toBe(0);

  // The part after the colon chooses the tab inside the dialog.
  await ask('OPEN_DIALOG', 'my-account:servers');
  await shown('Account Settings');
  await page.getByRole('tab', { name: 'Servers', selected: true }).waitFor();
  await goTo('diagnostics');
  await shown('System & Diagnostic Specs');
  await page.keyboard.press('Escape');
  await dialogs().waitFor({ state: 'detached' });
  // Closing must clear the hash. Setting the same hash again fires no event, so a leftover would
  // make that address work only once.
  expect(await page.evaluate(() => location.hash)).toBe('');

  await goTo('help');
  await page.getByRole('button', { name: 'Diagnostics', exact: true }).click();
  // Gives the closing help dialog time to finish, so the check sees whether it takes the new
  // dialog with it.
  await page.waitForTimeout(300);
  await shown('System & Diagnostic Specs');
  await page.keyboard.press('Escape');
  await dialogs().waitFor({ state: 'detached' });

  // No server is selected here, so F6 can only ask for one. The event below names its server and
  // needs no selection.
  await page.keyboard.press('F6');
  await page.getByText('Please select a server first.').waitFor();
  await ask('OPEN_SHARE_SERVER_LATEST_LOG', { serverId: 'Cove' });
  await page.getByRole('dialog').getByText('latest.log').waitFor();
  await page.keyboard.press('Escape');
  await dialogs().waitFor({ state: 'detached' });
  expect(errors).toEqual([]);
});

it('continues with the requested dialog after a sign-in', async () => {
  await signOut();
  await goTo('my-account');
  await shown('Sign In');
  await people.signIn(page, 'Mara');
  await shown('Account Settings');
  await page.keyboard.press('Escape');

  await signOut();
  await goTo('login');
  await shown('Sign In');
  await people.signIn(page, 'Mara');
  // A plain request to log in has nothing to continue with, so no dialog may follow.
  await dialogs().waitFor({ state: 'detached' });

  await signOut();
  await ask('OPEN_MULTIHOST_LINK_SERVER');
  await shown('Sign In');
  await page.keyboard.press('Escape');
  await dialogs().waitFor({ state: 'detached' });
  await people.signIn(page, 'Mara');
  // Leaves time for the cancelled dialog to appear wrongly before the count.
  await page.waitForTimeout(500);
  expect(await dialogs().count()).toBe(0); // the user cancelled this dialog before

  await signOut();
  await ask('OPEN_MULTIHOST_LINK_SERVER');
  await shown('Sign In');
  await people.signIn(page, 'Mara');
  await page.getByRole('dialog').getByRole('button', { name: /Cove/ }).waitFor();
  expect(errors).toEqual([]);
});
