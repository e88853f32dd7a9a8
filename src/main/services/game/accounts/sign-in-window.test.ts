/*
 * Drives SignInWindow with real windows against a simulated Microsoft service on this computer.
 * Both tests share one setup, and the service's settings choose which player clicks on the page
 * and how slowly it answers. The steps of the first test therefore depend on their order.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { startStandIns } from '../../../../../sandbox/services-file';
import { microsoft, PLAYERS } from '../../../../../sandbox/stand-ins/microsoft';
import { type ForeignWindow, openForeignWindow } from '../../../shell';
import { openTestWindow, until } from '../../../shell/window/testing/setup';
import { microsoftSignIn } from './microsoft';
import { SignInWindow } from './sign-in-window';

const service = microsoft();
let setup: Awaited<ReturnType<typeof openTestWindow>>;
beforeAll(() => startStandIns(service));
beforeAll(async () => {
  setup = await openTestWindow({ 'index.html': '<!doctype html><p>Hello' });
});
afterAll(() => setup.end());

it("signs in on Microsoft's page, one window at a time, and treats a closed window as a refusal", async () => {
  const opened: ForeignWindow[] = [];
  const page = new SignInWindow(async (options) => {
    const window = await openForeignWindow(options);
    opened.push(window);
    return window;
  }, microsoftSignIn);
  // The rejection is caught at once, because it arrives when the window closes below, before
  // anything awaits `waiting`.
  const waiting = page.ask().catch((error) => error);
  await until(async () => (await setup.pages()).some((url) => url.includes('oauth20_authorize')));
  await expect(page.ask()).rejects.toThrow('already open');
  await opened[0]?.close();
  expect((await waiting).message).toContain('closed before');

  service.settings.clicks = PLAYERS[0];
  expect(await page.ask()).toMatchObject({ session: { name: 'Mara' }, refreshToken: expect.any(String) });
  service.behave({ delayMs: 500 });
  // The mock is passed as `onPageDone`, which runs once completion has begun. The inner call must
  // then share that work, so `toBe` expects the very same object.
  const again = vi.fn(() => page.ask()); // the user presses the button again while the services are slow
  expect(await page.ask(again)).toBe(await again.mock.results[0]?.value);
  service.behave();
  service.settings.clicks = PLAYERS[2];
  await expect(page.ask()).rejects.toThrow('does not have Minecraft');
  expect(await setup.pages()).toHaveLength(1);
});

it('opens no window when Microsoft cannot be reached', async () => {
  const pages = () => ({ start: 'http://127.0.0.1:1/authorize', end: 'http://127.0.0.1:1/end' });
  const open = vi.fn(openForeignWindow);
  const page = new SignInWindow(open, { ...microsoftSignIn, pages });
  // The second attempt checks the network anew, because `ask` forgets its window promise after a
  // failure too.
  for (const _ of ['first', 'again']) await expect(page.ask()).rejects.toThrow('Microsoft cannot be reached');
  expect(open).not.toHaveBeenCalled();
});
