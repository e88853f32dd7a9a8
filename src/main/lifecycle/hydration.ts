import type { Step } from '#node/steps';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { sendToRenderer } from '../services/app/broadcast';
import { userPreferencesService } from '../services/app/preferences';
import { broadcastRunningCreations } from '../services/servers/creation';
import { getServerListSnapshot, sendServerList } from '../services/servers/list';
import {
  broadcastAllCachedStatuses,
  initializeAllStatusesOffline,
  startWatchers,
} from '../services/servers/live';
import { refreshServerProperties } from '../services/servers/properties';
import { cleanServerProcesses, startServersOnLaunch } from '../services/servers/running';

/** Each server alone: one whose folder cannot be reached is left out. */
async function readProperties(): Promise<void> {
  await Promise.all(
    getServerListSnapshot().map(({ id, serverPath }) =>
      serverPath ? refreshServerProperties({ id, serverPath }) : undefined,
    ),
  );
}

/** One server after another: many at once would keep the page from being answered. */
async function followFiles(): Promise<void> {
  for (const { id } of getServerListSnapshot()) {
    await startWatchers(id).catch((error) => console.error(`[Hydration] Files of ${id}:`, error));
  }
}

/**
 * Fills a page that has begun to listen with the state of the host, in this order. `first` is true once in the
 * life of the host: a page that was reloaded must not stop, clean or start anything again.
 */
export function hydration(first: boolean): readonly Step[] {
  const once = (step: Step): readonly Step[] => (first ? [step] : []);
  return [
    { name: 'server list', run: sendServerList },
    {
      name: 'statuses',
      run: () =>
        first ? initializeAllStatusesOffline(getServerListSnapshot()) : broadcastAllCachedStatuses(),
    },
    { name: 'servers that come into being', run: broadcastRunningCreations },
    // Not waited for: a folder on a drive that sleeps would hold up the window.
    { name: 'properties of the servers', run: () => void readProperties() },
    // Knows of them at once; a server that starts meanwhile waits for the end of its own.
    ...once({ name: 'games of an earlier run', run: cleanServerProcesses }),
    {
      name: 'preferences',
      run: async () =>
        sendToRenderer(IPC_CHANNELS.PREFERENCES_UPDATED, await userPreferencesService.getAll()),
    },
    ...once({ name: 'files of the servers', run: () => void followFiles() }),
    ...once({ name: 'servers that start with the application', run: startServersOnLaunch }),
  ];
}
