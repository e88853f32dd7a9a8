import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../../lib/host';
import { t } from '../../../locales/i18n';
import { attempt } from '../shared/attempt';
import { removeMember } from './members';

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

/** Ends the user's own membership. What was played on this computer reaches the others first. */
export async function leaveSharedServer(cloudServerId: string, userId: string): Promise<boolean> {
  const failed = t('dashboard:multiHost.toast.failedToLeaveServer');
  if (!(await removeMember(failed, cloudServerId, userId))) return false;
  toast.success(t('dashboard:multiHost.toast.leftServerTitle'), {
    description: t('dashboard:multiHost.toast.leftServerDesc'),
  });
  return true;
}
