import { type Step, walk } from '#node/steps';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { whenWindowReady } from '../lifecycle/main-window';
import { sendToRenderer } from '../services/app/broadcast';
import { userPreferencesService } from '../services/app/preferences';
import { sendMinecraftAccounts } from '../services/game/accounts';
import { sendClientLaunch } from '../services/game/launch';
import { broadcastTunnels, closeStaleTunnels } from '../services/network/tunnels';
import { broadcastSnapshot } from '../services/online/mirror';
import { sendWait } from '../services/online/shared-worlds';
import { sendEarlyNotes } from '../services/online/world-transfer';
import { followBackupSchedules } from '../services/servers/backups';
import { broadcastRunningCreations } from '../services/servers/creation';
import {
  getServerListSnapshot,
  isServerListComplete,
  onServerListChange,
  readServerList,
  sendServerList,
} from '../services/servers/list';
import {
  broadcastAllCachedStatuses,
  initializeAllStatusesOffline,
  startWatchers,
} from '../services/servers/live';
import { refreshServerProperties } from '../services/servers/properties';
import { cleanServerProcesses, startServersOnLaunch } from '../services/servers/running';

/** The window is not held up by a drive that sleeps. What comes later reaches it by itself. */
const PATIENCE_MS = 2000;

/** What each page is sent that has begun to listen: what the host knows at that moment. */
export const pageSteps: readonly Step[] = [
  { name: 'server list', run: sendServerList, limitMs: PATIENCE_MS },
  { name: 'statuses', run: broadcastAllCachedStatuses, after: ['server list'] },
  { name: 'servers that come into being', run: broadcastRunningCreations, after: ['server list'] },
  { name: 'tunnels', run: broadcastTunnels },
  { name: 'account and friends', run: broadcastSnapshot },
  { name: 'news of shared worlds', run: sendEarlyNotes },
  { name: 'game accounts', run: sendMinecraftAccounts, limitMs: PATIENCE_MS },
  { name: 'game on its way', run: sendClientLaunch },
  { name: 'uploads that are waited for', run: sendWait },
  { name: 'preferences', run: sendPreferences, limitMs: PATIENCE_MS },
  { name: 'properties of the servers', run: readProperties, waited: 'no' },
];

/** What happens to the servers once in the life of the host, as soon as it knows them. */
export const serverSteps: readonly Step[] = [
  { name: 'statuses', run: () => initializeAllStatusesOffline(getServerListSnapshot()) },
  // Knows of them at once; a server that starts meanwhile waits for the end of its own.
  { name: 'games of an earlier run', run: cleanServerProcesses, after: ['statuses'] },
  {
    name: 'tunnels that lead nowhere',
    run: closeStaleTunnels,
    after: ['games of an earlier run'],
    waited: 'no',
  },
  { name: 'window before the user', run: whenWindowReady },
  // The tasks of a server are taken in with its files.
  { name: 'files of the servers', run: watchServerFiles, waited: 'no' },
  { name: 'backup schedules', run: followBackupSchedules },
  {
    name: 'servers that start with the application',
    run: startServersOnLaunch,
    after: ['games of an earlier run', 'window before the user'],
  },
];

export async function fillWindow(): Promise<void> {
  await walk('Filling the window', pageSteps, { on: undefined });
  void setServersGoing();
}

let going: Promise<void> | undefined;

/** Called for each page, and also when none comes up: the servers need no window. */
export function setServersGoing(): Promise<void> {
  going ??= whenServersAreKnown().then(async () => {
    await walk('Servers', serverSteps, { on: undefined });
  });
  return going;
}

/** The list may be held by a virus scanner or lie on a drive that comes late. */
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

/** Each server alone: one whose folder cannot be reached is left out. */
async function readProperties(): Promise<void> {
  await Promise.all(
    getServerListSnapshot().map(({ id, serverPath }) =>
      serverPath ? refreshServerProperties({ id, serverPath }) : undefined,
    ),
  );
}

/** One server after another: many at once would keep the page from being answered. */
async function watchServerFiles(): Promise<void> {
  for (const { id } of getServerListSnapshot()) {
    await startWatchers(id).catch((error) => console.error(`[Servers] Files of ${id}:`, error));
  }
}
