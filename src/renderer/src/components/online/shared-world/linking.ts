import { toast } from 'sonner';
import { create } from 'zustand';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { attempt } from '../../../lib/attempt';
import { host } from '../../../lib/host';
import { t } from '../../../locales/i18n';
import { leaveGroup } from '../shared/leave-group';

/** The servers that are being linked, unlinked or left, also while the user looks at another screen. */
const useChanging = create<ReadonlySet<string>>()(() => new Set());
export const useIsLinkChanging = (id: string): boolean => useChanging((ids) => ids.has(id));

async function whileChanging(id: string, work: () => Promise<boolean>): Promise<boolean> {
  useChanging.setState((ids) => new Set(ids).add(id), true);
  try {
    return await work();
  } finally {
    useChanging.setState((ids) => new Set([...ids].filter((other) => other !== id)), true);
  }
}

/** Uploads a server to the cloud, so that other members can host it. Resolves with true on success. */
export const linkServerToCloud = (localServerId: string): Promise<boolean> =>
  whileChanging(localServerId, () =>
    attempt(t('dashboard:multiHost.toast.failedToLinkServer'), () =>
      host().ipc.invoke(IPC_CHANNELS.LINK_SERVER_FULL, { localServerId }),
    ),
  );

/** Deletes the world in the cloud for all members. Their local copies stay. */
export const unlinkServer = (cloudServerId: string, localServerId?: string): Promise<boolean> =>
  whileChanging(cloudServerId, () =>
    attempt(t('dashboard:multiHost.toast.failedToUnlink'), () =>
      host().ipc.invoke(IPC_CHANNELS.UNLINK_SERVER_FULL, { cloudServerId, localServerId }),
    ),
  );

/**
 * Ends the user's own membership. Resolves with true unless it failed or the user has to answer a question.
 */
export const leaveSharedServer = (cloudServerId: string, userId: string): Promise<boolean> =>
  whileChanging(cloudServerId, () =>
    leaveGroup({
      failureTitle: t('dashboard:multiHost.toast.failedToLeaveServer'),
      leave: (keepsLastPlay) =>
        host().ipc.invoke(IPC_CHANNELS.CLOUD_REMOVE_SERVER_USER, {
          serverId: cloudServerId,
          username: userId,
          keepsLastPlay,
        }),
      onLeft: () =>
        toast.success(t('dashboard:multiHost.toast.leftServerTitle'), {
          description: t('dashboard:multiHost.toast.leftServerDesc'),
        }),
    }),
  );
