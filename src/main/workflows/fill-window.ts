import { runSteps, type Step } from '#node/steps';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { whenWindowReady } from '../lifecycle/main-window';
import { sendToRenderer } from '../services/app/broadcast';
import { userPreferencesService } from '../services/app/preferences';
import { sendMinecraftAccounts } from '../services/game/accounts';
import { sendClientLaunch } from '../services/game/launch';
import { broadcastTunnels, closeStaleTunnels } from '../services/network/tunnels';
import { broadcastSnapshot } from '../services/online/mirror';
import { showUploadWait } from '../services/online/shared-worlds';
import { sendPendingMessages } from '../services/online/world-transfer';
import { followBackupSchedules } from '../services/servers/backups';
import { broadcastCreations } from '../services/servers/creation';
import {
  getServerListSnapshot,
  isServerListComplete,
  onServerListChange,
  readServerList,
  sendRestoreStates,
  sendServerList,
} from '../services/servers/list';
import {
  broadcastAllCachedStatuses,
  initializeAllStatusesOffline,
  startWatchers,
} from '../services/servers/live';
import { refreshServerProperties } from '../services/servers/properties';
import { cleanServerProcesses, startServersOnLaunch } from '../services/servers/running';

/** A drive in standby must not delay the window. Late data is sent when it arrives. */
const MAX_WAIT_MS = 2000;

/** The data that each new page receives as soon as it listens. */
export const pageSteps: readonly Step[] = [
  // First, because the servers of an account that is not signed in are locked.
  { name: 'account and friends', run: broadcastSnapshot },
  { name: 'server list', run: sendServerList, limitMs: MAX_WAIT_MS },
  { name: 'statuses', run: broadcastAllCachedStatuses, after: ['server list'] },
  { name: 'creations', run: broadcastCreations, after: ['server list'] },
  { name: 'tunnels', run: broadcastTunnels },
  { name: 'messages about shared worlds', run: sendPendingMessages },
  { name: 'game accounts', run: sendMinecraftAccounts, limitMs: MAX_WAIT_MS },
  { name: 'running game launch', run: sendClientLaunch },
  { name: 'pending uploads', run: showUploadWait },
  { name: 'restores', run: sendRestoreStates, after: ['server list'] },
  { name: 'preferences', run: sendPreferences, limitMs: MAX_WAIT_MS },
  { name: 'server properties', run: readProperties, mode: 'background' },
];

/** Steps that run once per host, as soon as the server list is known. */
export const serverSteps: readonly Step[] = [
  { name: 'statuses', run: () => initializeAllStatusesOffline(getServerListSnapshot()) },
  // Finds these games at once; a server that is started meanwhile waits for the end of its old game.
  { name: 'end games of an earlier run', run: cleanServerProcesses, after: ['statuses'] },
  {
    name: 'close stale tunnels',
    run: closeStaleTunnels,
    after: ['end games of an earlier run'],
    mode: 'background',
  },
  { name: 'wait for window', run: whenWindowReady },
  // The tasks of a server are loaded together with its files.
  { name: 'watch server files', run: watchServerFiles, mode: 'background' },
  { name: 'start backup schedules', run: followBackupSchedules },
  {
    name: 'start servers automatically',
    run: startServersOnLaunch,
    after: ['end games of an earlier run', 'wait for window'],
  },
];

export async function fillWindow(): Promise<void> {
  await runSteps('Filling the window', pageSteps, { context: undefined });
  void startServerSteps();
}

let serverStepsRun: Promise<void> | undefined;

/** Called for each page, and also without any page, because servers do not need a window. */
export function startServerSteps(): Promise<void> {
  serverStepsRun ??= whenServersAreKnown().then(async () => {
    await runSteps('Servers', serverSteps, { context: undefined });
  });
  return serverStepsRun;
}

/** A virus scanner may have the list open, or the list may be on a drive that is connected late. */
function whenServersAreKnown(): Promise<void> {
  return new Promise((resolve) => {
    const look = () => {
      if (!isServerListComplete()) return;
      stop();
      resolve();
    };
    const stop = onServerListChange(look);
    void readServerList().then(look);
  });
}

async function sendPreferences(): Promise<void> {
  sendToRenderer(IPC_CHANNELS.PREFERENCES_UPDATED, await userPreferencesService.getAll());
}

/** Reads each server separately, so that an unreachable folder affects only its own server. */
async function readProperties(): Promise<void> {
  await Promise.all(
    getServerListSnapshot().map(({ id, serverPath }) =>
      serverPath ? refreshServerProperties({ id, serverPath }) : undefined,
    ),
  );
}

/** Starts one watcher after another, since many at once would delay the page's requests. */
async function watchServerFiles(): Promise<void> {
  for (const { id } of getServerListSnapshot()) {
    await startWatchers(id).catch((error) =>
      console.error(`[Servers] Could not watch the files of ${id}:`, error),
    );
  }
}
