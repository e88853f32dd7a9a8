/*
 * Removes a server while its game, left behind by a killed process, still needs 2000 ms to save.
 * The removal must succeed and leave no folder, even if the processes are cleaned up in the middle
 * of it.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { setUpServers } from './testing/setup';

vi.setConfig({ testTimeout: 60_000 });

let setup: Awaited<ReturnType<typeof setUpServers>>;
beforeAll(async () => {
  setup = await setUpServers();
});
afterAll(() => setup.leave());

it('removes a server whose leftover game is still saving', async () => {
  const folder = await setup.addServer('left', {}, { saveMs: 2000 });
  const service = await setup.services.spawnMcServerForDir(folder, 'java');
  await setup.services.askService(service, 'POST /start', { body: { ramMB: 64 } });
  await vi.waitFor(() => expect(existsSync(join(folder, 'world'))).toBe(true), 20_000);
  // `SIGKILL` cannot be caught, so the process gets no chance to end the game first.
  process.kill(setup.services.getMcServerProcessDebugState(folder)?.pid as number, 'SIGKILL');

  const removed = setup.page.ask('REMOVE_SERVER', 'left');
  // After 500 ms, the save of 2000 ms cannot be over, so the cleanup meets a removal in progress.
  await new Promise((resolve) => setTimeout(resolve, 500));
  setup.runtime.cleanServerProcesses();
  expect(await removed).toEqual({ success: true });
  expect(existsSync(folder)).toBe(false);
});
