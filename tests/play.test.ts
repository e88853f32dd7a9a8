/*
 * Checks that a launched game outlives the application. The test has the application call a
 * launcher script, ends the application with a signal, and then looks whether the two processes
 * reported by the script still run.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { isAlive } from '#node/processes';
import { LauncherScript } from '../sandbox/game-launcher';
import { TestUser } from './application';
import { OutsideWorld } from './outside-world';

test('the game continues when the application closes', async () => {
  const user = new TestUser();
  const world = await OutsideWorld.start(user);
  const launcher = new LauncherScript(user.home);
  try {
    const { application, page } = await user.open({ env: { ...world.env, ...launcher.environment } });
    const options = { serverId: 'bay', mcVersion: '1.21.1', loader: 'fabric', guest: true } as const;
    const launch = () =>
      page.evaluate((given) => window.hostBridge.ipc.invoke('launch-client', given), options);
    expect(await launch()).toEqual({ success: true });
    await expect.poll(() => launcher.calls.length, { timeout: 10_000 }).toBe(1);
    // The zeros only satisfy the types: the poll above has already seen one call.
    const { pid, game } = launcher.calls[0] ?? { pid: 0, game: 0 };
    application.process.kill('SIGTERM');
    expect(await application.exited).toBe(0);
    // A kill that arrives late would go unnoticed if the processes were checked at once.
    await sleep(500);
    expect([pid, game].map(isAlive)).toEqual([true, true]);
    // A negative id signals the whole process group led by that process.
    process.kill(-pid, 'SIGKILL');
  } finally {
    await user.leave();
    await world.stop();
  }
});
