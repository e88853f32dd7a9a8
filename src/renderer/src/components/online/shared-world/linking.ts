import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../../lib/host';
import { t } from '../../../locales/i18n';
import { attempt } from '../shared/attempt';
import { leaveGroup } from '../shared/leave-group';

/** Puts a server into the cloud, so that others can host it too. Answers whether that worked. */
export const linkServerToCloud = (localServerId: string): Promise<boolean> =>
  attempt(t('dashboard:multiHost.toast.failedToLinkServer'), () =>
    host().ipc.invoke(IPC_CHANNELS.LINK_SERVER_FULL, { localServerId }),
  );

/** Deletes the world in the cloud, for everybody. The copies on the members' computers stay. */
export const unlinkServer = (cloudServerId: string, localServerId?: string): Promise<boolean> =>
  attempt(t('dashboard:multiHost.toast.failedToUnlink'), () =>
    host().ipc.invoke(IPC_CHANNELS.UNLINK_SERVER_FULL, { cloudServerId, localServerId }),
  );

/** Ends the user's own membership. Answers whether that worked without a question. */
export const leaveSharedServer = (cloudServerId: string, userId: string): Promise<boolean> =>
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
  });
