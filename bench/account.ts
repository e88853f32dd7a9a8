/*
 * Measures a signed-in account with many friends: the time from verifying a code until the
 * friends' rows have arrived, the time to draw one more notification, and the connections opened
 * while the host is idle. The friends and invitations are inserted before the application opens,
 * and then the three measurements share one page and one backend. Each builds on the state left
 * before it: the last sign-in stays active, and the drawings need the Notifications tab with its
 * full count on screen.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { HostedBackend, userIdOf } from '../sandbox/backend';
import { TestUser } from '../tests/application';
import { OutsideWorld } from '../tests/outside-world';
import { type Figure, median } from './figure';

const EMAIL = 'mara@example.org';
const FRIENDS = 100;
const INVITATIONS = 200;
const CHANGES = 10;
const RUNS = 5;
const IDLE_MS = 65_000;

async function addFriends(cloud: HostedBackend): Promise<void> {
  await cloud.accounts.open(EMAIL);
  for (let number = 0; number < FRIENDS; number++) {
    const email = `friend${number}@example.org`;
    await cloud.accounts.open(email);
    const [id, user] = [userIdOf(email), userIdOf(EMAIL)];
    await cloud.query('update users set username = $1 where id = $2', [`Friend_${number}`, id]);
    await cloud.query('insert into friends (requester_user, receiver_user) values ($1, $2)', [id, user]);
    // Two rounds per friend: 200 / 100. INVITATIONS has to be a multiple of FRIENDS, because a
    // remainder adds a whole round: 250 would insert 300 rows, and the later wait for the text
    // "250" would not match them.
    for (let invitation = 0; invitation < INVITATIONS / FRIENDS; invitation++) {
      await cloud.query(
        `with server as (insert into servers (owner, server_name) values ($1, 'Cove') returning id)
         insert into notifications (type, sender_id, receiver_id, server_id)
         select 'server_invites', $1, $2, id from server`,
        [id, user],
      );
    }
  }
}

/** The time from the arrival of one more invitation in the page until the page has drawn it. */
async function drawingTime(page: Page, cloud: HostedBackend, number: number): Promise<number> {
  // The promise is wrapped in an object because a bare promise would be awaited here. This way the
  // call returns as soon as the listener is registered, and the insert below cannot come before
  // it.
  const drawn = await page.evaluateHandle(
    (before) => ({
      time: new Promise<number>((resolve) => {
        const stop = window.hostBridge.ipc.on('supabase-cache-updated', ({ notifications }) => {
          // With number 3 the page already holds 203 notifications, so updates up to 203 are
          // ignored and the 204th row starts the clock. The calls must therefore run one after
          // another, counting up from 0.
          if (notifications.length <= before) return;
          stop();
          const begun = performance.now();
          requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - begun)));
        });
      }),
    }),
    INVITATIONS + number,
  );
  await cloud.query(`insert into notifications (type, sender_id, receiver_id) values ('friends', $1, $2)`, [
    userIdOf(`friend${number}@example.org`),
    userIdOf(EMAIL),
  ]);
  return drawn.evaluate(({ time }) => time);
}

export async function benchAccount(): Promise<readonly Figure[]> {
  const user = new TestUser();
  const cloud = new HostedBackend();
  const world = await OutsideWorld.start(user, [cloud]);
  await addFriends(cloud);
  const { page } = await user.open({ env: world.env });
  await page.getByRole('heading').first().waitFor();

  const times: number[] = [];
  for (let run = 0; run < RUNS; run++) {
    await page.evaluate((email) => window.hostBridge.ipc.invoke('AUTH_SEND_MAGIC_LINK', { email }), EMAIL);
    const took = await page.evaluate(
      ([email, token, friends]) =>
        new Promise<number>((resolve) => {
          const begun = performance.now();
          const stop = window.hostBridge.ipc.on('supabase-cache-updated', (rows) => {
            const named = rows.users.filter(({ username }) => username?.startsWith('Friend'));
            // Rows may come in several updates. The run ends at the first one that holds the user,
            // 100 friends and 100 users with a name set by addFriends.
            if (!rows.user || rows.friends.length < friends || named.length < friends) return;
            stop();
            resolve(performance.now() - begun);
          });
          void window.hostBridge.ipc.invoke('AUTH_VERIFY_OTP', { email, token });
        }),
      [EMAIL, cloud.accounts.codeFor(EMAIL), FRIENDS] as const,
    );
    times.push(took);
    // The last run stays signed in, because the later measurements need the session.
    if (run < RUNS - 1) await page.evaluate(() => window.hostBridge.ipc.invoke('auth-sign-out'));
  }

  await page.getByRole('tab', { name: 'Notifications' }).click();
  await page.getByText(String(INVITATIONS), { exact: true }).waitFor();
  const drawings: number[] = [];
  for (let number = 0; number < CHANGES; number++) drawings.push(await drawingTime(page, cloud, number));

  await page.evaluate(() => window.hostBridge.notifyIdleStatus(true));
  // Five seconds for the switch to idle to settle, so that what it causes stays out of the counts
  // taken next.
  await sleep(5000);
  const [connections, requests] = [cloud.connections, cloud.requests.length];
  await sleep(IDLE_MS);
  // The heartbeats in the waiting time are both yardstick and limit: with two of them, two new
  // connections are still acceptable.
  const heartbeats = cloud.requests
    .slice(requests)
    .filter(({ path }) => path.endsWith('/handle_app_heartbeat'));
  const opened = cloud.connections - connections;
  await user.leave();
  await world.stop();
  return [
    {
      name: `From the code to the lists of ${FRIENDS} friends`,
      value: median(times),
      unit: 'ms',
      limit: 1000,
    },
    {
      name: `Drawing a change while ${INVITATIONS} invitations wait`,
      value: median(drawings),
      unit: 'ms',
      limit: 60,
    },
    {
      name: 'Connections that an idle signed-in host opens in a minute',
      value: opened,
      unit: '',
      yardstick: 'heartbeats',
      yardstickValue: heartbeats.length,
      limit: heartbeats.length,
    },
  ];
}
