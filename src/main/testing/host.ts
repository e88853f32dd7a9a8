import { mkdtempSync, realpathSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { vi } from 'vitest';
import { startStandIns } from '../../../sandbox/services-file';
import type { StandIn } from '../../../sandbox/stand-in';
import { WatchingWindow } from '../services/servers/running/testing/window';

/**
 * Starts the stand-ins and loads the host's modules anew, with a temporary folder and a window. Import the modules under
 * test afterwards. Services without a stand-in are unreachable, unless the test has set their addresses itself.
 */
export async function setUpHost(...standIns: readonly StandIn[]) {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'vezorivarive-host-')));
  const argv = [...process.argv];
  const hasAddresses = standIns.length === 0 && process.env.VEZORIVARIVE_SERVICES;
  const stopStandIns = hasAddresses ? undefined : await startStandIns(...standIns);
  process.argv.push(`--user-data=${join(folder, 'user-data')}`);
  vi.resetModules();
  const { receiveFromPage } = await import('../channels');
  const { setBroadcastRendererWindow } = await import('../services/app/broadcast');
  const page = new WatchingWindow(receiveFromPage);
  setBroadcastRendererWindow(page.window);
  return {
    folder,
    page,
    async leave(): Promise<void> {
      await stopStandIns?.();
      process.argv = argv;
      await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
    },
  };
}
