/*
 * Plays out how two users share one world through the cloud, with an application open for each of
 * them. The long test goes from sharing and inviting through hosting in turns, conflicting changes
 * and a restored backup to leaving and signing out. Each stage builds on the state left by the one
 * before, so stages cannot be reordered. Waiting for visible text keeps the two pages in step, as
 * one user's action reaches the other only after a while. The second test checks that an
 * unreadable server list does not make a shared world look absent.
 */
import { appendFileSync, existsSync, mkdirSync, renameSync, rmdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { freePort } from '../sandbox/free-port';
import { People } from './people';

let people: People;
beforeEach(() => {
  people = new People();
});
afterEach(() => people.leave());

/**
 * Exact, because a name otherwise matches as a part too: Cove would also find Cove-copy.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
/**
 * The same words can stand in several places, and waiting on more than one match is an error in
 * Playwright.
 */
const text = (page: Page, words: string) => page.getByText(words, { exact: true }).first();

it('two users host one world in turns', async () => {
  const mara = await people.open('Mara', 'Cove');
  const ilja = await people.open('Ilja', 'Hills');

  // Mara shares her server, and the first upload starts automatically.
  await button(mara, 'Cove').click();
  await button(mara, 'Razez-Eziv').click();
  await button(mara, 'Link Server to Cloud').click();
  await text(mara, 'State Synced').waitFor();
  await button(mara, 'Add Users').click();
  const username = mara.getByPlaceholder('Enter username');
  // Waits for the answer to one name, so that the next is not typed while the last is still being
  // looked up.
  const add = async (name: string, answer: string) => {
    await username.fill(name);
    await username.press('Enter');
    await mara.getByText(answer).first().waitFor();
  };
  await add('nobody', 'User not found');
  await add('Ilja', 'Send a friend request first');
  await people.befriend('Mara', 'Ilja');
  // The same name got a refusal a moment ago, so the answer must be looked up again and not
  // remembered.
  await add('Ilja', 'Ready to add');
  await button(mara, 'Add 1 User(s)').click();
  await text(mara, 'Users added').waitFor();

  // Ilja sets the server up on his computer and plays.
  await text(ilja, 'from Mara').waitFor();
  await button(ilja, 'Add Locally').click();
  await button(ilja, 'Set Up Server').click();
  await button(ilja, 'Add Locally').waitFor({ state: 'detached' });
  // The cards must not move while Ilja points at one of them.
  await button(ilja, 'Hills').hover();
  const { x = 0, y = 0 } = (await button(ilja, 'Hills').boundingBox()) ?? {};
  // A click on the button itself would follow a card that moves. The mouse clicks 5 pixels inside
  // the corner measured before, so a card that has moved away is missed and the next step fails.
  await ilja.mouse.click(x + 5, y + 5);
  await button(ilja, 'Back to server list').click();
  await button(ilja, 'Cove').click();
  await button(ilja, 'Razez-Eziv').click();
  await text(ilja, 'Download Available').waitFor();
  // Other tests use the usual port too.
  const folder = join(people.serversOf('Ilja'), 'Cove');
  // Nothing has been downloaded yet, so the folder may not exist.
  mkdirSync(folder, { recursive: true });
  // In a Java properties file the last line for a key wins, so the port can be appended without
  // changing what is already there.
  appendFileSync(join(folder, 'server.properties'), `\nserver-port=${await freePort()}\n`);
  await button(ilja, 'Start').click();
  await button(ilja, 'Stop').waitFor({ timeout: 60_000 });
  await text(mara, 'Server is Active').waitFor();
  // Only one of the two may host at a time, so the other's button is locked meanwhile.
  expect(await button(mara, 'Start').isDisabled()).toBe(true);
  await button(mara, 'Remove Ilja').click();
  await mara.getByRole('dialog').getByText('Let Ilja stop the server first').waitFor();
  await button(mara, 'Cancel').click();
  // Ilja has no tunnel: only players in his network can join.
  await button(mara, 'Start').locator('..').hover();
  await mara.getByText('To join, ask them to add a tunnel').first().waitFor();
  expect(await button(mara, 'Join').count()).toBe(0);
  // As if both started the server at the same time.
  const second = await mara.evaluate(() =>
    window.hostBridge.ipc.invoke('start-existing-server', { serverId: 'Cove' }),
  );
  // The call went past the disabled button, so the refusal comes from the host and not from the
  // page.
  expect(second).toMatchObject({ failure: { code: 'hostedElsewhere' } });
  await text(mara, 'Hosted').waitFor();
  await mara.getByRole('complementary').getByText('Nobody is playing').waitFor();
  // Losing this race must not be shown as a failed start.
  expect(await mara.getByText('Did not start').count()).toBe(0);
  await button(ilja, 'Stop').click();

  // Ilja's changes belong to both, and Mara keeps them in a backup.
  await text(mara, 'Download Available').waitFor();
  await button(mara, 'Download').click();
  await text(mara, 'State Synced').waitFor();
  await button(mara, 'Create Backup Entry').click();
  await mara.getByLabel('Backup name').fill('First evening');
  await mara.keyboard.press('Enter');
  await mara.getByRole('row', { name: /First evening/ }).waitFor();

  // Both change the world at the same time, and Mara is asked which copy to keep.
  writeFileSync(join(people.serversOf('Mara'), 'Cove', 'world', 'sign.txt'), 'Mara was here');
  // The two users change different files, yet a choice is needed, because one copy of the world
  // replaces the other as a whole.
  writeFileSync(join(folder, 'notes.txt'), 'The door is open');
  await button(ilja, 'Upload').click();
  await text(mara, 'Download Available').waitFor();
  await button(mara, 'Start').click();
  await button(mara, 'Override with Cloud').waitFor();
  // Closing the question is not a choice. Nothing starts, no failure is shown, and the next press
  // of Start asks again.
  await mara.keyboard.press('Escape');
  await mara.getByRole('dialog').waitFor({ state: 'detached' });
  expect(await mara.getByText('Did not start').count()).toBe(0);
  await button(mara, 'Start').click();
  await button(mara, 'Override with Cloud').click();
  await button(mara, 'Stop').waitFor({ timeout: 60_000 });
  const notes = join(people.serversOf('Mara'), 'Cove', 'notes.txt');
  // This file was written only on the other user's computer, so it proves that the copy from the
  // cloud was taken.
  expect(existsSync(notes)).toBe(true);

  // Mara restores the earlier backup and continues from there.
  await button(mara, 'Stop').click();
  // The restore waits until the changes of the last session have been uploaded.
  await text(mara, 'State Synced').waitFor();
  await button(mara, 'Restore Backup').click();
  // The button that opens the dialog has the same name as the one that confirms, so the search is
  // limited to the dialog.
  await mara.getByRole('dialog').getByRole('button', { name: 'Restore Backup' }).click();
  await mara.getByRole('dialog').waitFor({ state: 'detached' });
  // The backup is older than this file, so restoring has to remove files as well as bring them
  // back.
  expect(existsSync(notes)).toBe(false);
  await ilja.getByText('A backup of this server was restored').waitFor();
  await button(mara, 'Start').click();
  await button(mara, 'Stop').waitFor({ timeout: 60_000 });

  await button(ilja, 'Leave Server').click();
  // The confirming button has the same name and comes later in the page, hence the last match.
  await button(ilja, 'Leave Server').last().click();
  await text(ilja, 'Link Your Server').waitFor();
  await text(mara, 'Ilja').waitFor({ state: 'detached' });

  // Mara's changes are still uploading when she signs out.
  people.cloud.behave({ delayMs: 1500 });
  // Not awaited yet: the sign-out is still waiting for the upload, and the click below is what
  // lets it go on.
  const signedOut = mara.evaluate(() => window.hostBridge.ipc.invoke('auth-sign-out'));
  await button(mara, 'Skip waiting').click();
  // Lifts the delay so that the rest of the sign-out is not slowed down.
  people.cloud.behave({});
  expect(await signedOut).toEqual({ success: true });

  // Without her account, Mara can only play on a separate copy.
  await text(mara, 'Sign in to access versioned server').waitFor();
  expect(await button(mara, 'Start').isDisabled()).toBe(true);
  await button(mara, 'Create Non-Versioned Copy').click();
  // The original and the copy both have a Start button, so the search stays within the card of the
  // copy.
  const copy = mara.getByRole('article').filter({ hasText: 'Cove-copy' });
  await copy.getByRole('button', { name: 'Start', exact: true }).click();
  await copy.getByRole('button', { name: 'Stop', exact: true }).click({ timeout: 60_000 });
  await copy.getByRole('button', { name: 'Start', exact: true }).waitFor({ timeout: 30_000 });
}, 300_000);

it('offers no shared world for deletion while the servers of this computer are unknown', async () => {
  let mara = await people.open('Mara', 'Cove');
  await button(mara, 'Cove').click();
  await button(mara, 'Razez-Eziv').click();
  await button(mara, 'Link Server to Cloud').click();
  await text(mara, 'State Synced').waitFor();
  let list = '';
  // The restart gives a new page, so the variable is replaced. The callback swaps the list for a
  // folder, and the path is kept to undo this later.
  mara = await people.restart('Mara', (userData) => {
    list = join(userData, 'servers.json');
    renameSync(list, `${list}.away`);
    mkdirSync(list); // cannot be read as a file
  });
  // The test works whether or not the sign-in survives the restart.
  if (await mara.getByText('Not logged in').isVisible()) await people.signIn(mara, 'Mara');
  await mara.getByText('The list of your servers cannot be read').waitFor();
  // While the list is unknown, the shared world must not be presented as one that is missing from
  // this computer.
  expect(await button(mara, 'Add Locally').count()).toBe(0);
  const [row] = await people.cloud.query<{ id: string }>('select id from multihost_servers');
  // The page offers no button for this, so the host is asked directly and has to refuse on its
  // own.
  const deleted = mara.evaluate(
    (serverId) => window.hostBridge.ipc.invoke('cloud-leave-phantom-server', { serverId }),
    row?.id ?? '',
  );
  expect(await deleted).toMatchObject({ success: false, failure: { code: 'serverListUnreadable' } });
  // This succeeds only on an empty folder, so it also shows that nothing was written into it. It
  // must be gone before the real list gets its name back.
  rmdirSync(list);
  renameSync(`${list}.away`, list);
  // The server returns without another restart once the list can be read.
  await button(mara, 'Cove').waitFor();
  expect(await button(mara, 'Add Locally').count()).toBe(0);
}, 120_000);
