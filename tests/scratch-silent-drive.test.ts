/*
 * Tries out how the application copes with a backup drive that does not answer. A preloaded module
 * gets a fault for the path of the backup folder; the test then asks for a backup, waits for the
 * message about the drive, sets another backup path and asks again. Times, log lines and
 * screenshots are put out along the way for a person to judge.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { installGame } from '../sandbox/game';
import { preload } from '../sandbox/preload';
import { TestUser } from './application';

vi.setConfig({ testTimeout: 180_000 });

it('scratch', async () => {
  const user = new TestUser();
  // Registered before anything else can fail, so the cleanup runs however the test ends.
  onTestFinished(() => user.leave());
  const serverPath = join(user.home, 'servers', 'castle');
  await installGame(serverPath, { saveMs: 100 });
  // This path contains /nas, the text that the fault entry below names.
  const backupPath = join(user.home, 'nas', 'castle-backups');
  mkdirSync(backupPath, { recursive: true });
  mkdirSync(join(user.home, 'other'), { recursive: true });
  const pipe = join(user.home, 'pipe');
  // Node has no function of its own for making a named pipe.
  execFileSync('mkfifo', [pipe]);
  mkdirSync(user.userData, { recursive: true });
  const list = join(user.userData, 'servers.json');
  writeFileSync(
    list,
    JSON.stringify([
      { id: 'c', name: 'castle', serverPath, serverType: 'vanilla', ram: 256, backupPath, startOnAppLaunch: true },
    ]),
  );
  const faults = new URL('../mc_server/src/backups/testing/faults.mjs', import.meta.url);
  // Node reads NODE_OPTIONS when it starts, and child processes that inherit the environment read
  // it too.
  const env = {
    NODE_OPTIONS: preload(faults),
    FAULTS: JSON.stringify([{ at: '/nas', code: 'SILENT' }]),
    SILENT_PIPE: pipe,
  };
  const { application, page } = await user.open({ env });
  const log = () => readFileSync(join(serverPath, 'logs', 'latest.log'), 'utf8');
  await application.until(() => expect(log()).toContain('Done ('));
  await page.getByRole('button', { name: 'castle', exact: true }).press('Enter');
  await page.getByRole('heading', { name: 'Server Performance' }).waitFor();
  await page.keyboard.press('Alt+4');
  // Taken before the fixed wait of 8000 ms, so a message that comes 5 seconds after the click is
  // printed as about 13000.
  const began = Date.now();
  await new Promise((r) => setTimeout(r, 8000));
  await page.screenshot({ path: '/tmp/wf/tab.png' });
  await page.getByRole('button', { name: 'Backup Server Now' }).click();
  await page.getByText(/does not answer/).first().waitFor({ timeout: 60_000 });
  console.log('told after', Date.now() - began);
  await page.screenshot({ path: '/tmp/wf/told.png' });
  console.log(log().split('\n').filter((l) => /saving|Saved/i.test(l)));
  // Both outcomes become text inside the page, so a rejected call is printed instead of ending the
  // test.
  const moved = await page.evaluate(
    ([serverId, newBackupPath]) =>
      // biome-ignore lint/suspicious/noExplicitAny: scratch
      (globalThis as any).hostBridge.ipc.invoke('update-backup-path', { serverId, newBackupPath }).then(JSON.stringify, String),
    ['c', '/home/wfother'],
  );
  console.log('moved', Date.now() - began, moved.slice(0, 600));
  await page.getByRole('button', { name: 'Backup Server Now' }).click();
  await page.getByRole('button', { name: 'Restore Backup' }).waitFor({ timeout: 30_000 });
  await page.screenshot({ path: '/tmp/wf/second.png' });
  const asked = Date.now();
  application.process.kill('SIGTERM');
  await application.exited;
  console.log('quit', Date.now() - asked);
  // The second grep drops the lines of the search itself. Since grep exits with 1 when nothing is
  // left, the final true keeps an empty result from throwing.
  console.log(execFileSync('sh', ['-c', `ps -eo pid,args | grep "${serverPath}" | grep -v grep || true`]).toString());
  expect(1).toBe(2);
});
