import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { BUTTON_BELOW, toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { t } from '../../../locales/i18n';
import { failureIn } from '../../../locales/useHostTexts';
import { attempt } from '../shared/attempt';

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

/**
 * Ends the user's own membership. What was played on this computer reaches the others first; where it cannot, the user is
 * asked whether to leave all the same.
 */
export async function leaveSharedServer(
  cloudServerId: string,
  userId: string,
  keepsLastPlay = false,
): Promise<boolean> {
  const request = { serverId: cloudServerId, username: userId, keepsLastPlay };
  try {
    const answer = await host().ipc.invoke(IPC_CHANNELS.CLOUD_REMOVE_SERVER_USER, request);
    if (!answer.success) throw answer;
  } catch (problem) {
    const isQuestion = failureIn(problem).code === 'lastPlayStaysHere';
    const leaveAnyway = {
      label: t('dashboard:multiHost.footer.leaveAnyway'),
      onClick: () => void leaveSharedServer(cloudServerId, userId, true),
    };
    toastFailure(t('dashboard:multiHost.toast.failedToLeaveServer'), problem, {
      ...(isQuestion && {
        action: leaveAnyway,
        duration: Number.POSITIVE_INFINITY,
        classNames: BUTTON_BELOW,
      }),
    });
    return false;
  }
  toast.success(t('dashboard:multiHost.toast.leftServerTitle'), {
    description: t('dashboard:multiHost.toast.leftServerDesc'),
  });
  return true;
}
