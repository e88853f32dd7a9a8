/*
 * Runs the application on its own virtual display and message bus, and checks how its window
 * hides, returns and quits. Opening a Panel on the bus provides the tray, and the test that opens
 * none expects the application to report that it has no tray. Visibility is asked of the display
 * and not of the page, because a page can go on answering while its window is hidden. The panel is
 * opened before the application in the tray tests, and both use the bus whose address desktopOf
 * puts into the environment.
 */
import { afterEach, beforeEach, expect, it, onTestFinished } from 'vitest';
import { runProgram } from '#node/processes';
import { VirtualDisplay } from '../sandbox/display';
import { TestBus } from '../src/main/shell/desktop/linux/stand-ins';
import { Panel } from '../src/main/shell/desktop/linux/test-panel';
import { TestUser } from './application';
import { People } from './people';

let user: TestUser;
let display: VirtualDisplay;
let bus: TestBus;
beforeEach(async () => {
  user = new TestUser();
  [display, bus] = await Promise.all([VirtualDisplay.start(), TestBus.start()]);
});
// The application uses both the display and the bus, so it has to be gone before they stop.
afterEach(async () => {
  await user.leave();
  await Promise.all([display.stop(), bus.end()]);
});

/**
 * Returns the environment for the application together with a check that uses the same one, so
 * both refer to the same display.
 */
function desktopOf(screen: VirtualDisplay, address: string) {
  const env = { DISPLAY: screen.name, DBUS_SESSION_BUS_ADDRESS: address };
  const isShown = async () => {
    const search = ['search', '--onlyvisible', '--name', '^VezorIvarive'];
    // xdotool exits with 0 when it finds a visible window with a matching title. Any other exit
    // code counts as hidden. The current environment is kept underneath, so that the program is
    // still found through PATH.
    return (await runProgram('xdotool', search, { env: { ...process.env, ...env } })).code === 0;
  };
  return { env, isShown };
}

/**
 * Reads the menu anew for each choice and takes the first entry whose label starts with the given
 * text. Without a match the id passed to click is undefined.
 */
const choosing = (panel: Panel) => async (label: string) =>
  panel.click((await panel.menu()).find((entry) => String(entry.label).startsWith(label))?.id);

it('closes to the tray, and opens and quits from there', async () => {
  const panel = await Panel.open(bus);
  const { env, isShown } = desktopOf(display, bus.address);
  const { application, page } = await user.open({ env });
  const choose = choosing(panel);
  // The tray item has to exist before the window is closed, because the menu is then the way back
  // to it.
  await application.until(() => expect(panel.items).toHaveLength(1));
  await expect.poll(isShown).toBe(true);

  // Without runBeforeUnload the page would close without running its unload handlers, and the
  // question about the tray would not appear.
  await page.close({ runBeforeUnload: true });
  await page.getByRole('radio', { name: /tray/i }).click();
  await page.getByRole('button', { name: 'Continue' }).click();
  await expect.poll(isShown).toBe(false);
  await choose('Go to Dashboard');
  await expect.poll(isShown).toBe(true);

  await page.close({ runBeforeUnload: true }); // the answer is stored, so the user is asked only once
  await expect.poll(isShown).toBe(false);
  await choose('Quit');
  expect(await application.exited).toBe(0);
});

it('minimises on a desktop without a tray, and a second start brings the window back', async () => {
  const { env, isShown } = desktopOf(display, bus.address);
  const { application, page } = await user.open({ env });
  await application.until(async () => expect(await isShown()).toBe(true));
  expect(await page.evaluate(() => window.hostBridge.ipc.invoke('has-tray'))).toBe(false);
  await page.evaluate(() => window.hostBridge.ipc.invoke('apply-close-behavior-and-close', 'tray'));
  await application.until(async () => expect(await isShown()).toBe(false));
  // The second process must end by itself with 0, while the first one shows its window again.
  const second = user.start({ env });
  expect(await second.exited).toBe(0);
  await application.until(async () => expect(await isShown()).toBe(true));
  application.process.kill('SIGTERM');
  expect(await application.exited).toBe(0);
});

// Three of the polls may take up to 30 seconds each, which is why the limit at the end is 120
// seconds.
it('shows a running upload when the user quits from the tray, with a button to skip it', async () => {
  const people = new People();
  onTestFinished(() => people.leave());
  const panel = await Panel.open(bus);
  const { env, isShown } = desktopOf(display, bus.address);
  const page = await people.open('Mara', 'Cove', env);
  const share = () =>
    page.evaluate(() => window.hostBridge.ipc.invoke('LINK_SERVER_FULL', { localServerId: 'Cove' }));
  // The account must contain the server first.
  await expect.poll(share, { timeout: 30_000 }).toMatchObject({ success: true });
  const started = await page.evaluate(() =>
    window.hostBridge.ipc.invoke('start-existing-server', { serverId: 'Cove' }),
  );
  expect(started).toMatchObject({ success: true });
  await page.evaluate(() => window.hostBridge.ipc.invoke('apply-close-behavior-and-close', 'tray'));
  await expect.poll(isShown).toBe(false);

  // Slow answers keep the upload running long enough for the window to come back and offer the
  // button.
  people.cloud.behave({ delayMs: 1500 });
  await choosing(panel)('Quit');
  await expect.poll(isShown, { timeout: 30_000 }).toBe(true);
  const skip = page.getByRole('button', { name: 'Skip waiting' });
  await skip.waitFor();
  await page.reload(); // a page that loads meanwhile shows the same state
  await skip.click();
  people.cloud.behave();
  await expect.poll(isShown, { timeout: 30_000 }).toBe(false);
}, 120_000);
