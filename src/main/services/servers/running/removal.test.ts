import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { stageServers } from './testing/stage';

vi.setConfig({ testTimeout: 60_000 });

let stage: Awaited<ReturnType<typeof stageServers>>;
beforeAll(async () => {
  stage = await stageServers();
});
afterAll(() => stage.leave());

it('removes a server whose leftover game is still saving', async () => {
  const folder = await stage.addServer('left', {}, { saveMs: 2000 });
  const service = await stage.services.spawnMcServerForDir(folder, 'java');
  await stage.services.askService(service, 'POST /start', { body: { ramMB: 64 } });
  await vi.waitFor(() => expect(existsSync(join(folder, 'world'))).toBe(true), 20_000);
  process.kill(stage.services.getMcServerProcessDebugState(folder)?.pid as number, 'SIGKILL');

  const removed = stage.page.ask('REMOVE_SERVER', 'left');
  await new Promise((resolve) => setTimeout(resolve, 500));
  stage.runtime.cleanServerProcesses();
  expect(await removed).toEqual({ success: true });
  expect(existsSync(folder)).toBe(false);
});
