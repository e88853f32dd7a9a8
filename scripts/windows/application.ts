import assert from 'node:assert/strict';
import type { ChildProcess } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { writeServicesFile } from '../../sandbox/services-file';
import { connectivity } from '../../sandbox/stand-ins/connectivity';
import { javaVendor } from '../../sandbox/stand-ins/java-vendor';
import { forge, neoForge } from '../../sandbox/stand-ins/loaders';
import { minecraft } from '../../sandbox/stand-ins/minecraft';
import { nameServer } from '../../sandbox/stand-ins/name-server';
import { freePort, RunningApplication } from '../../tests/application';

interface Wine {
  /** The folder that Windows calls C:. */
  readonly drive: string;
  readonly env: NodeJS.ProcessEnv;
  /**
   * `args` begins with the script to run; `log` is the file whose content is added to the error
   * when the trial fails.
   */
  start(args: readonly string[], log: string, variables: object): ChildProcess;
}

const SOON = { timeout: 180_000 };
/**
 * Short, because the loop that uses it looks again anyway, and should not wait long for a step
 * that has gone.
 */
const AT_ONCE = { timeout: 1000 };

/** Creates a server of a type in the wizard and returns its card on the home screen, when it is online. */
async function createServer(page: Page, type: string): Promise<Locator> {
  // Looks first and then presses, every half second until the wanted element is visible, since one
  // press may come before the page listens. If the state holds already, no key is pressed.
  const press = async (key: string, wanted: Locator) => {
    for (; !(await wanted.isVisible()); await page.waitForTimeout(500)) await page.keyboard.press(key);
  };
  const next = page.getByRole('button', { name: 'Next', exact: true });
  await press('Control+n', page.getByRole('heading', { name: 'Server Type Setup' }));
  // The `^` matters: without it, "Forge" would also match the choice "NeoForge".
  await press('ArrowRight', page.getByRole('radio', { name: new RegExp(`^${type}`), checked: true }));
  const launch = page.getByRole('button', { name: 'Launch Server' });
  const name = page.getByLabel('Name Your Server');
  // Does whatever the present step allows, filling in the name or pressing Next, until the launch
  // button appears. Failures of single actions are ignored, because the next round looks again.
  while (!(await launch.isVisible())) {
    // The step can change between the look and the act.
    if (await name.isVisible()) await name.fill(type, AT_ONCE).catch(() => {});
    if (await next.isEnabled(AT_ONCE).catch(() => false)) await next.click(AT_ONCE).catch(() => {});
    await page.waitForTimeout(200);
  }
  await launch.click();
  await page.getByRole('button', { name: 'Continue to Dashboard' }).click(SOON);
  await page.getByRole('button', { name: 'Home' }).click();
  // `hasText` matches parts of a text, so "Forge" would also find a NeoForge card. It finds one
  // card here because NeoForge is created after Forge.
  const card = page.getByRole('article').filter({ hasText: type });
  await card.getByText('Online').waitFor(SOON);
  return card;
}

/** Uses the built application as a player does, with the browser of Linux as its window. Throws when something fails. */
export async function tryApplication({ drive, env, start }: Wine, log: string): Promise<void> {
  process.env.STAND_IN_JAVA = join(drive, 'Java/java.exe');
  const java = await javaVendor();
  const standIns = [java, connectivity(), nameServer(), minecraft(), forge(), neoForge()];
  await Promise.all(standIns.map((standIn) => standIn.start()));
  writeServicesFile(standIns, join(drive, 'services.json'));
  // Servers are not kept in the user's own folder, whose name contains a blank.
  const isSaved = (type: string) => existsSync(join(drive, 'VezorIvarive', type, 'world/level.dat'));
  let application: RunningApplication | undefined;
  const open = async () => {
    const port = await freePort();
    const host = start(['dist/main.js', `--remote-debugging-port=${port}`], log, {
      ...java.environment(),
      NODE_OPTIONS: `${env.NODE_OPTIONS} --import=file:///Z:${resolve('sandbox/https-transport.mjs')}`,
      VEZORIVARIVE_SERVICES: 'C:\\services.json',
    });
    // Assigned before `attach`, so that `finally` can also kill an application whose page never
    // opens.
    application = new RunningApplication(host);
    return { application, page: await application.attach(port) };
  };
  try {
    const first = await open();
    await first.page.getByRole('button', { name: 'Accept & Continue' }).click(SOON);
    await first.page.getByRole('button', { name: 'Awesome, Got it!' }).click(SOON);
    const card = await createServer(first.page, 'Vanilla');
    await card.getByRole('button', { name: 'Stop' }).click();
    await card.getByRole('button', { name: 'Start' }).waitFor(SOON);
    assert.ok(isSaved('Vanilla'), 'a server that is stopped saves its world');

    await createServer(first.page, 'Forge');
    await first.page.evaluate("hostBridge.ipc.invoke('apply-close-behavior-and-close', 'quit')");
    // The exit must come first: the world is checked right after it, and the next launch uses the
    // same drive.
    assert.equal(await first.application.exited, 0);
    assert.ok(isSaved('Forge'), 'a server saves its world when the application quits');

    const second = await open();
    await createServer(second.page, 'NeoForge');
    await second.application.kill();
    // The world is saved only after the kill, by what outlives the application, so the check is
    // handed to `until` and not made once.
    await second.application.until(() =>
      assert.ok(isSaved('NeoForge'), 'a server saves its world after a crash'),
    );
  } catch (error) {
    // The output of the application is only in the log, so it is added to the message for whoever
    // reports the error.
    throw new Error(`${error}\n${readFileSync(log, 'utf8')}`);
  } finally {
    await application?.kill();
    await Promise.all(standIns.map((standIn) => standIn.stop()));
  }
}
