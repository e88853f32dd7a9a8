import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, sendToWindow } from '../../../channels';
import { cancelPlayitPingTest, testAllPlayitRegions, testPlayitAnycast, testPlayitTarget } from './tests';

export { cancelPlayitPingTest, getPlayitPingSnapshot, testAllPlayitRegions, testPlayitTarget } from './tests';

const LONGEST_RUN_ID = 128;

/** Measures for the window how far away the places of the tunnel service are. */
export function registerPlayitPingHandlers(): void {
  handle(IPC_CHANNELS.PLAYIT_PING_TARGET, (_event, targetId) => testPlayitTarget(targetId));
  handle(IPC_CHANNELS.PLAYIT_PING_ANYCAST, () => testPlayitAnycast());
  handle(IPC_CHANNELS.PLAYIT_PING_ALL, ({ window }, runId) => {
    if (typeof runId !== 'string' || runId.length > LONGEST_RUN_ID) throw new Error('Invalid ping run ID');
    return testAllPlayitRegions((targetId, summary) => {
      if (window.destroyed) cancelPlayitPingTest(runId);
      sendToWindow(window, IPC_CHANNELS.PLAYIT_PING_PROGRESS, { runId, targetId, summary });
    }, runId);
  });
  handle(IPC_CHANNELS.PLAYIT_PING_CANCEL, (_event, runId) => cancelPlayitPingTest(runId));
}
