/*
 * Signs a user in through a link from a web page and follows the account's status in the backend's
 * database. The user, the backend and the outside world are shared by the whole file and live
 * until `afterAll`, where the user leaves before the world stops.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { HostedBackend, userIdOf } from '../sandbox/backend';
import { TestUser } from './application';
import { OutsideWorld } from './outside-world';

const EMAIL = 'mara@example.org';
const user = new TestUser();
const cloud = new HostedBackend();
let world: OutsideWorld;
beforeAll(async () => {
  world = await OutsideWorld.start(user, [cloud]);
}, 60_000);
afterAll(async () => {
  await user.leave();
  await world.stop();
});

const status = async () =>
  (await cloud.query('select status from users where id = $1', [userIdOf(EMAIL)]))[0]?.['status'];

it('a sign-in link from a web page needs a confirmation, and quitting sets the status to offline', async () => {
  const { application, page } = await user.open({ env: world.env });
  await page.getByRole('heading').first().waitFor();
  // Not awaited yet: the page has to listen before the second start delivers the link, and the
  // promise resolves with that delivery.
  const told = page.evaluate(
    () => new Promise<string>((resolve) => window.hostBridge.ipc.on('supabase-auth-callback', resolve)),
  );
  const { access_token, refresh_token } = await cloud.accounts.open(EMAIL);
  const tokens = new URLSearchParams({ access_token, refresh_token });
  await user.start({ args: [`vezorivarive://auth-callback#${tokens}`] }).exited;
  const link = await told;
  expect(link).not.toContain('token');

  const take = (isAgreed?: boolean) =>
    page.evaluate(([url, agreed]) => window.hostBridge.ipc.invoke('AUTH_PROCESS_DEEP_LINK', url, agreed), [
      link,
      isAgreed,
    ] as const);
  // Without agreement the link is refused but stays usable, as the next call shows.
  expect(await take()).toMatchObject({ failure: { code: 'signInLinkUnasked', values: { email: EMAIL } } });
  expect(await take(true)).toMatchObject({ success: true });
  await expect.poll(status).toBe('online');

  application.process.kill('SIGTERM');
  expect(await application.exited).toBe(0);
  // Read once, without polling: the application has to store the status before its process ends.
  expect(await status()).toBe('offline');

  const next = await user.open({ env: world.env });
  await expect.poll(status, { timeout: 20_000 }).toBe('online');
  next.application.process.kill('SIGTERM');
  await next.application.exited;
}, 120_000);
