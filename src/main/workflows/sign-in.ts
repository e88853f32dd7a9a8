import type { Step } from '#node/steps';
import { linkMinecraftAccount } from '../services/game/accounts';
import { closeStaleConnections, handleTunnelExposure } from '../services/network/exposure';
import { serverPortOf } from '../services/network/tunnels';
import {
  type Account,
  confirmSignIn,
  endLateSession,
  mergeGuestPins,
  openSession,
  openSignedInAccount,
  replacesAccount,
  type SignIn,
  sendSignedIn,
  waitForAccountData,
} from '../services/online/account';
import { refreshRecentlyJoinedServers } from '../services/online/invitations';
import { publishServerChanges } from '../services/online/server-rows';
import { followSharedSettings } from '../services/online/shared-settings';
import { resumePendingUploads, stopSharedServers, waitForUploads } from '../services/online/shared-worlds';
import { getServerListSnapshot } from '../services/servers/list';
import { getCachedServerStatus } from '../services/servers/live';

/** From the user's input (a code or a link) to a signed-in account with its data. */
export const signIn: readonly Step<SignIn>[] = [
  // Runs before any token is used, because any web page can open a link of the application.
  { name: 'confirm sign-in', run: confirmSignIn, limitMs: 15_000, onFailure: 'abort' },
  // The worlds of the previous account can only be uploaded with its session, which the next step replaces.
  { name: 'stop shared servers of previous account', run: leaveSharedServers, after: ['confirm sign-in'] },
  {
    name: 'open session',
    run: openSession,
    undo: endLateSession,
    after: ['stop shared servers of previous account'],
    limitMs: 15_000,
    onFailure: 'abort',
  },
  { name: 'open account', run: openSignedInAccount, after: ['open session'], onFailure: 'report' },
  { name: 'send account to window', run: sendSignedIn, after: ['open account'] },
  { name: 'merge guest pins', run: mergeGuestPins, after: ['send account to window'], mode: 'background' },
  {
    name: "friends' access to running servers",
    run: openToFriends,
    after: ['open session'],
    mode: 'background',
  },
];

/** Runs for each signed-in account, also for one from the last run of the application. */
export const openAccount: readonly Step<Account>[] = [
  { name: "account's data", run: waitForAccountData, onFailure: 'report' },
  {
    name: 'start presence',
    run: async ({ data, presence }) => {
      await data;
      presence.start();
    },
    mode: 'background',
  },
  {
    name: "friends' access of an earlier run",
    run: ({ user }) => closeStaleConnections(user.id),
    mode: 'background',
  },
  { name: 'resume shared worlds', run: resumePendingUploads, mode: 'background' },
  {
    name: 'sync server rows',
    // Reads changes from the user's other computers first, so that they are not overwritten.
    run: async (account) => {
      await followSharedSettings(account);
      await publishServerChanges(account);
    },
    mode: 'background',
  },
  {
    name: 'refresh recently joined servers',
    run: async ({ data }) => {
      await data;
      await refreshRecentlyJoinedServers();
    },
    mode: 'background',
  },
  {
    name: 'link game account',
    // Waits for the data, because the mirror accepts the link only when it knows the user.
    run: async ({ data }) => {
      await data;
      await linkMinecraftAccount();
    },
    mode: 'background',
  },
];

async function leaveSharedServers(signIn: SignIn): Promise<void> {
  if (!replacesAccount(signIn)) return;
  await stopSharedServers();
  await waitForUploads('Signing Out');
}

/** Opens servers that were started while no user was signed in. */
async function openToFriends(): Promise<void> {
  const running = getServerListSnapshot().filter(({ id }) => getCachedServerStatus(id)?.status === 'online');
  await Promise.all(running.map((server) => handleTunnelExposure(server, serverPortOf(server))));
}
