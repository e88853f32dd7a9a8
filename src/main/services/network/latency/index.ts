/*
 * Connects the window's requests to the latency tests and passes the result of each region back
 * while a full run goes on. The tests themselves keep the state; a run is known here only by the
 * id that the window chose.
 */
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, sendToWindow } from '../../../channels';
import { cancelPlayitPingTest, testAllPlayitRegions, testPlayitAnycast, testPlayitTarget } from './tests';

export { cancelPlayitPingTest, getPlayitPingSnapshot, testAllPlayitRegions, testPlayitTarget } from './tests';

const MAX_RUN_ID_LENGTH = 128;

/** Registers the handlers that measure the latency to the tunnel service's regions. */
export function registerPlayitPingHandlers(): void {
  handle(IPC_CHANNELS.PLAYIT_PING_TARGET, (_event, targetId) => testPlayitTarget(targetId));
  handle(IPC_CHANNELS.PLAYIT_PING_ANYCAST, () => testPlayitAnycast());
  handle(IPC_CHANNELS.PLAYIT_PING_ALL, ({ window }, runId) => {
    // The id returns with every progress message, so its type and length are checked before a run
    // starts.
    if (typeof runId !== 'string' || runId.length > MAX_RUN_ID_LENGTH) throw new Error('Invalid ping run ID');
    return testAllPlayitRegions((targetId, summary) => {
      // Nobody is left to see the results of a closed window, so its run stops at the next
      // finished region.
      if (window.destroyed) cancelPlayitPingTest(runId);
      sendToWindow(window, IPC_CHANNELS.PLAYIT_PING_PROGRESS, { runId, targetId, summary });
    }, runId);
  });
  handle(IPC_CHANNELS.PLAYIT_PING_CANCEL, (_event, runId) => cancelPlayitPingTest(runId));
}
