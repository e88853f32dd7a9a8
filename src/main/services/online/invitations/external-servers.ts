import { FailureError } from '#node/failure';
import { changePinnedServers } from '../account';
import { withSupabaseRetry } from '../backend';
import { signedIn } from '../friends';
import { getSupabaseCache } from '../mirror';
import { leaveGroup } from '../shared-worlds';
import { removeFromRecentlyJoined } from './recently-joined';

/** Pins or unpins another user's server. */
export async function pinExternalServer(serverId: string, pinned: boolean): Promise<void> {
  // The account is known before its profile is loaded.
  const { user, account = user } = getSupabaseCache();
  if (!account) throw new FailureError('notAuthenticated');
  await changePinnedServers(account.id, (pins) => {
    if (!pinned) return pins.filter((id) => id !== serverId);
    return pins.includes(serverId) ? pins : [...pins, serverId];
  });
}

/** Gives up the access to another user's server. A public server stays open to everyone. */
export async function leaveExternalServer(server_id: string, keepsLastPlay?: boolean): Promise<void> {
  const { client, user } = await signedIn();
  const end = async () => {
    await withSupabaseRetry(() =>
      client.from('multihost_server_users').delete().match({ server_id, user_id: user.id }),
    );
  };
  // The user may have joined the group and host its world by now.
  await leaveGroup(user.id, server_id, { end, keepsLastPlay });
  await pinExternalServer(server_id, false);
  await removeFromRecentlyJoined(server_id);
}
