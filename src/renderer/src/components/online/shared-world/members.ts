/*
 * Finds, adds and removes the members of a shared world. `findNewMember` compares a typed name
 * with the cached members first and asks the backend only if there is no match. The users it finds
 * can be collected and passed to `addMembers`, which sends their ids in one request. Adding and
 * removing leave the handling of failures to `attempt`.
 */
import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { isMember } from '../../../hooks/world-hosts';
import { attempt } from '../../../lib/attempt';
import { toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { t } from '../../../locales/i18n';
import { failureIn } from '../../../locales/useHostTexts';
import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { usernameOf } from './useSharedWorld';

/** A found user who is about to be added. */
export interface PendingMember {
  /**
   * The name as the user typed it, without outer spaces; the backend's answer supplies only the
   * id.
   */
  readonly username: string;
  readonly userId: string;
}

/** Tells the user why a name cannot be added. Resolves with undefined then, or with 'member' for a member. */
export async function findNewMember(
  cloudServerId: string,
  typed: string,
): Promise<PendingMember | 'member' | undefined> {
  const username = typed.trim();
  const { snapshot } = useSupabaseCacheStore.getState();
  // Saves a request if the cache already knows the member. Upper and lower case do not matter: "
  // Mara " matches "mara".
  const isThere = snapshot.multihost_server_users.some(
    (row) =>
      row.server_id === cloudServerId &&
      isMember(row) &&
      usernameOf(row.user_id, snapshot).toLowerCase() === username.toLowerCase(),
  );
  if (isThere) {
    toast(t('dashboard:multiHost.toast.userAlreadyAddedTitle'), {
      description: t('dashboard:multiHost.toast.alreadyMember', { username }),
    });
    return 'member';
  }
  try {
    const answer = await host().ipc.invoke(IPC_CHANNELS.CLOUD_VERIFY_USERNAME, {
      username,
      serverId: cloudServerId,
    });
    // Throwing the answer sends a refusal down the same path as a failed call, so the code is read
    // in one place.
    if (!answer.success) throw answer;
    return { username, userId: answer.userId };
  } catch (problem) {
    const { code } = failureIn(problem);
    const isUnknown = code === 'userNotFound';
    toastFailure(
      t(`dashboard:multiHost.toast.${isUnknown ? 'userNotFoundTitle' : 'failedToVerifyUser'}`),
      problem,
    );
    // The backend may know a member whom the cache lacks. The caller then gets the same result as
    // from the check above.
    return code === 'userIsMember' ? 'member' : undefined;
  }
}

/** Resolves with true on success. */
export const addMembers = (cloudServerId: string, members: readonly PendingMember[]): Promise<boolean> =>
  attempt(t('dashboard:multiHost.toast.failedToAddUsers'), () =>
    host().ipc.invoke(IPC_CHANNELS.CLOUD_ADD_SERVER_USERS_BATCH, {
      serverId: cloudServerId,
      userIds: members.map(({ userId }) => userId),
    }),
  );

/**
 * The id goes into the field `username`. The caller supplies the title, so that it can suit the
 * situation.
 */
export const removeMember = (failureTitle: string, cloudServerId: string, userId: string): Promise<boolean> =>
  attempt(failureTitle, () =>
    host().ipc.invoke(IPC_CHANNELS.CLOUD_REMOVE_SERVER_USER, { serverId: cloudServerId, username: userId }),
  );
