/*
 * Walks through the account screens of one signed-in user and takes pictures on the way: friends,
 * shop, signed-out shop and notifications. One of her two friends has a deleted account, and the
 * walk removes that friend through the window. The database is changed directly at the start and
 * read again at the end.
 */
import { expect, it } from 'vitest';
import { userIdOf } from '../sandbox/backend';
import { People } from './people';

it('looks', async () => {
  // Programs in this folder win over others of the same name, for whatever is started afterwards;
  // so it precedes opening the window.
  process.env['PATH'] = `/tmp/acc-bin:${process.env['PATH']}`;
  const people = new People();
  try {
    const mara = await people.open('Mara', 'Cove');
    const ids = ['Ilja', 'Oleg'].map((name) => userIdOf(`${name.toLowerCase()}@example.org`));
    const { cloud } = people;
    // The accounts must exist before the queries below refer to their ids.
    for (const name of ['ilja', 'oleg']) await cloud.accounts.open(`${name}@example.org`);
    // The first id belongs to Ilja, so only this friend appears as Unknown.
    await cloud.query('update users set deleted_at = now() where id = $1', [ids[0]]);
    // The unnest call makes one row for each id, so two friendships with Mara as requester.
    await cloud.query('insert into friends (requester_user, receiver_user) select $1, unnest($2::uuid[])', [
      userIdOf('mara@example.org'),
      ids,
    ]);
    const friends = mara.getByRole('complementary', { name: 'Friends' });
    await friends.getByRole('button', { name: 'Unknown Offline' }).waitFor();
    await mara.waitForTimeout(1500);
    await mara.screenshot({ path: '/tmp/acc-shots/home.png' });
    await mara.getByRole('button', { name: 'Item Shop' }).click();
    await mara.waitForTimeout(1500);
    await mara.screenshot({ path: '/tmp/acc-shots/shop.png' });
    await mara.evaluate(() => window.hostBridge.ipc.invoke('auth-sign-out'));
    // Waits until the window shows the sign-out, or the next picture could still show the account.
    await mara.getByText('Not logged in').waitFor();
    await mara.getByRole('button', { name: 'Item Shop' }).click();
    await mara.waitForTimeout(1500);
    await mara.screenshot({ path: '/tmp/acc-shots/shop-out.png' });
    await people.signIn(mara, 'Mara');
    await friends.getByRole('button', { name: 'Unknown Offline' }).click();
    await mara.getByRole('button', { name: 'Remove Friend', exact: true }).click();
    await mara.getByRole('dialog', { name: 'Remove Friend: Unknown' }).waitFor();
    await mara.screenshot({ path: '/tmp/acc-shots/remove.png' });
    // The same name now has to match the button that confirms in the dialog.
    await mara.getByRole('button', { name: 'Remove Friend', exact: true }).click();
    await mara.getByText('Unknown has been removed.').waitFor();
    await mara.getByRole('button', { name: 'VezorIvarive Account' }).click();
    await mara.getByRole('menuitem', { name: 'Profile' }).click();
    await mara.getByRole('tab', { name: 'Notifications' }).click();
    await mara.waitForTimeout(1000);
    await mara.screenshot({ path: '/tmp/acc-shots/mails.png' });
    // Two rows were inserted and one friend removed, so one row is left; this checks the database
    // and not just the message.
    expect(await cloud.query('select * from friends')).toHaveLength(1);
  } finally {
    await people.leave();
  }
});
