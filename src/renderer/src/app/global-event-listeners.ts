/*
 * Connects the window to what the host pushes over IPC: each event goes to a shared store, a toast
 * or the handler of one feature. The subscriptions come first and GLOBAL_LISTENERS_READY goes out
 * last, so that whatever the host sends in answer finds its handlers in place. The recently joined
 * servers are also requested once, because that answer can cross with an event. A module-wide flag
 * keeps the subscriptions from being made twice, and one list of end functions undoes them, both
 * on a normal end and after a failed start.
 */
import { toast } from 'sonner';
import type { CacheSnapshot } from '#shared/types/backend-rows';
import type { LiveStatus } from '#shared/types/contract/servers/live';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerRecord } from '#shared/types/server-record';
import { quitOrAsk } from '../components/app/quit-or-ask';
import { onCfBrowserDownloadStatus } from '../components/content/downloads/browser-downloads';
import { followClientLaunch } from '../components/game/client-launch';
import { onMinecraftAccounts } from '../components/game/minecraft-accounts';
import { showAccountLost } from '../components/network/account/lost-account';
import { followRunningServers } from '../components/network/latency/running-servers';
import { notificationAnnouncer } from '../components/online/friends/announce-notifications';
import { onCloudTransferProgress } from '../components/online/shared-world/cloud-transfers';
import { onRestoreUpdated } from '../components/servers/dashboard/backups/backup-work';
import { onResourcePackChanged } from '../components/servers/dashboard/settings/resource-pack-changes';
import { announceServerStates } from '../components/servers/shared/announce-states';
import { noteIconChange } from '../components/ui/ServerIcon';
import { noteFolderReturn } from '../hooks/useFolderReturns';
import { longTextOptions, toastFailure } from '../lib/failure-text';
import { getGuestPinned } from '../lib/guest-pins';
import { host } from '../lib/host';
import { t } from '../locales/i18n';
import { useRecentlyJoinedStore } from '../stores/useRecentlyJoinedStore';
import { useServerListStore } from '../stores/useServerListStore';
import { useServerPropertiesStore } from '../stores/useServerPropertiesStore';
import { followCreation } from '../stores/useServerStartupStore';
import { useServerStatusStore } from '../stores/useServerStatusStore';
import { useSupabaseCacheStore } from '../stores/useSupabaseCacheStore';
import { useTunnelsStore } from '../stores/useTunnelsStore';
import { useUserPreferencesGlobalStore } from '../stores/useUserPreferencesGlobalStore';
import { onMainRequestShow } from './show-handshake';

/**
 * Set before the first subscription and cleared when the subscriptions end or fail to start, so at
 * most one set of handlers exists at a time.
 */
let isInitialized = false;

function onServerListUpdated(servers: readonly ServerRecord[] | 'NONE'): void {
  useServerListStore.getState().setServers(servers);
  // The ids are read back from the store and not from the argument, which can be the string 'NONE'
  // instead of a list. Properties of servers that are gone are then dropped: with a and b listed
  // and properties held for a and c, only c is cleared.
  const listed = new Set(useServerListStore.getState().servers.map(({ id }) => id));
  const { byServer, clear } = useServerPropertiesStore.getState();
  for (const serverId of byServer.keys()) if (!listed.has(serverId)) clear(serverId);
}

/** Every update holds all known values: a missing one is no longer known. */
const onServerStatusUpdate = ({ serverId, onlinePlayers = [], ...live }: LiveStatus) => {
  // Naming the fields one by one passes a missing one on as an explicit undefined. Spreading the
  // rest object would leave its key out, and a merge could then keep the old value.
  const { status, version, reachability, ports, outside, lastEnd } = live;
  const { updateStatus } = useServerStatusStore.getState();
  updateStatus(serverId, { status, version, onlinePlayers, reachability, ports, outside, lastEnd });
};

/**
 * Created once with the module, so the same announcer goes on after the subscriptions have ended
 * and begun again.
 */
const announceNotifications = notificationAnnouncer();

function onSupabaseCacheUpdated(snapshot: CacheSnapshot): void {
  useSupabaseCacheStore.getState().setSnapshot(snapshot);
  // Comes after the store update, so that the store already holds this snapshot while the
  // notifications are announced.
  announceNotifications(snapshot);
}

/** Events that arrive before the answer are newer than the answer. */
async function readRecentlyJoined(): Promise<void> {
  // Remembers the list by identity. If an event puts another array in the store during the
  // request, the comparison below fails and the older answer is dropped, even if both hold the
  // same servers.
  const before = useRecentlyJoinedStore.getState().servers;
  const servers = await host().ipc.invoke(IPC_CHANNELS.GET_RECENTLY_JOINED_SERVERS);
  if (useRecentlyJoinedStore.getState().servers === before)
    useRecentlyJoinedStore.getState().setServers(servers);
}

/**
 * Subscribes the shared stores to the host's events, once for the window, and then tells the host that it can
 * send its state. The returned function ends the subscriptions; a later call subscribes again, and the host
 * sends everything again.
 */
export function initializeGlobalEventListeners(): () => void {
  // A second caller gets a function that does nothing, so it cannot end the subscriptions of the
  // first one.
  if (isInitialized) return () => {};
  isInitialized = true;

  const disposers: (() => void)[] = [];
  const dispose = () => {
    // splice(0) empties the list before the first end function runs, so none of them is called
    // twice.
    for (const end of disposers.splice(0)) end();
    isInitialized = false;
  };

  try {
    // Inside the try, so that a host() that throws is handled like a failed subscription.
    const { ipc } = host();
    // Collected one by one, so that a failed subscription still lets the earlier ones end.
    const addDisposer = (end: () => void) => disposers.push(end);
    addDisposer(ipc.on(IPC_CHANNELS.SERVER_LIST_UPDATED, onServerListUpdated));
    addDisposer(ipc.on(IPC_CHANNELS.SERVER_STATUS_STORE_UPDATE, onServerStatusUpdate));
    addDisposer(ipc.on(IPC_CHANNELS.SERVER_FOLDER_RETURNED, noteFolderReturn));
    addDisposer(ipc.on(IPC_CHANNELS.SERVER_ICON_CHANGED, noteIconChange));
    addDisposer(
      ipc.on('SERVER_PROPERTIES_UPDATED', ({ serverId, properties }) =>
        useServerPropertiesStore.getState().setProperties(serverId, properties),
      ),
    );
    addDisposer(
      ipc.on(IPC_CHANNELS.TUNNELS_UPDATED, ({ tunnels, meta }) =>
        useTunnelsStore.getState().setTunnels(tunnels, meta),
      ),
    );
    addDisposer(ipc.on(IPC_CHANNELS.PLAYIT_AGENT_INVALIDATED, showAccountLost));
    addDisposer(ipc.on(IPC_CHANNELS.SUPABASE_CACHE_UPDATED, onSupabaseCacheUpdated));
    addDisposer(
      ipc.on(IPC_CHANNELS.RECENTLY_JOINED_SERVERS_CHANGED, useRecentlyJoinedStore.getState().setServers),
    );
    addDisposer(
      ipc.on(IPC_CHANNELS.SERVER_NOT_PUBLISHED, ({ serverName, failure }) =>
        toastFailure(t('dashboard:friendsSidebar.serverNotPublished', { serverName }), { failure }),
      ),
    );
    // A question and its answer are two separate messages here. The pin is read when the question
    // comes, not when the window subscribes.
    addDisposer(
      ipc.on(IPC_CHANNELS.REQUEST_GUEST_PINNED, () =>
        ipc.send(IPC_CHANNELS.REPLY_GUEST_PINNED, getGuestPinned()),
      ),
    );
    addDisposer(ipc.on(IPC_CHANNELS.PREFERENCES_UPDATED, useUserPreferencesGlobalStore.getState().setAll));
    addDisposer(ipc.on('MAIN_REQUEST_SHOW', onMainRequestShow));
    addDisposer(ipc.on('ASK_BEFORE_QUIT', () => void quitOrAsk()));
    // The fixed id makes a repeated event update the toast that is already shown instead of
    // stacking another one.
    addDisposer(
      ipc.on('SHUTDOWN_UNHEARD', () =>
        toast.warning(t('common:shutdown.unheard'), {
          ...longTextOptions(t('common:shutdown.unheardDescription')),
          id: 'shutdown',
        }),
      ),
    );
    addDisposer(ipc.on(IPC_CHANNELS.WIZARD_CREATION_UI_UPDATE, followCreation));
    addDisposer(ipc.on(IPC_CHANNELS.CF_BROWSER_DOWNLOAD_STATUS, onCfBrowserDownloadStatus));
    addDisposer(ipc.on(IPC_CHANNELS.RESTORE_UPDATED, onRestoreUpdated));
    addDisposer(ipc.on(IPC_CHANNELS.RESOURCE_PACK_CHANGED, onResourcePackChanged));
    addDisposer(ipc.on(IPC_CHANNELS.CLOUD_TRANSFER_PROGRESS, onCloudTransferProgress));
    // Starts after the subscription to the change event, so no change can slip by between the two.
    // It is not awaited: a failure is only logged here, does not reach the catch below, and leaves
    // the subscriptions in place.
    readRecentlyJoined().catch((error) =>
      console.error('[Window] Could not read the recently joined servers:', error),
    );
    addDisposer(ipc.on(IPC_CHANNELS.MC_ACCOUNTS_UPDATED, onMinecraftAccounts));
    // This call and the next two set up their own following and hand back a function that ends it,
    // so they join the same list.
    addDisposer(followClientLaunch());
    addDisposer(followRunningServers());
    addDisposer(announceServerStates());
    ipc.send('GLOBAL_LISTENERS_READY');
  } catch (error) {
    console.error('[Window] Could not listen to the host:', error);
    // Ends what was subscribed before the error and clears the flag, so that a later call can try
    // again from the start.
    dispose();
    return () => {};
  }
  return () => {
    host().ipc.send('GLOBAL_LISTENERS_ENDED');
    dispose();
  };
}
