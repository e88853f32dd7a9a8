import type { Step } from '#node/steps';
import { linkMinecraftAccount } from '../services/game/accounts';
import { closeStaleConnections, handleTunnelExposure } from '../services/network/exposure';
import { serverPortOf } from '../services/network/tunnels';
import {
  type Account,
  confirmSignIn,
  endLateSession,
  openSignedInAccount,
  mergeGuestPins,
  openSession,
  waitForAccountData,
  replacesAccount,
  type SignIn,
  sendSignedIn,
} from '../services/online/account';
import { refreshRecentlyJoinedServers } from '../services/online/invitations';
import { publishServerChanges } from '../services/online/server-rows';
import { followSharedSettings } from '../services/online/shared-settings';
import { stopSharedServers, takeUpWorlds, worldsSettled } from '../services/online/shared-worlds';
import { getServerListSnapshot } from '../services/servers/list';
import { getCachedServerStatus } from '../services/servers/live';

/** From what the user has in hand (a code, a link) to an account whose rows are there. */
export const signIn: readonly Step<SignIn>[] = [
  // Before any token is used: every web page can open a link of the application.
  { name: 'wanted here', run: confirmSignIn, limitMs: 15_000, onFailure: 'ends' },
  // Their worlds can only be uploaded with the session that the next step replaces.
  { name: 'shared servers of the account before', run: leaveSharedServers, after: ['wanted here'] },
  {
    name: 'session',
    run: openSession,
    undo: endLateSession,
    after: ['shared servers of the account before'],
    limitMs: 15_000,
    onFailure: 'ends',
  },
  { name: 'account', run: openSignedInAccount, after: ['session'], onFailure: 'tells' },
  { name: 'window is told', run: sendSignedIn, after: ['account'] },
  { name: 'pins of a guest', run: mergeGuestPins, after: ['window is told'], waited: 'no' },
  { name: "friends' access to running servers", run: openToFriends, after: ['session'], waited: 'no' },
];

/** What begins with an account, also with one that was signed in when the application last ran. */
export const openAccount: readonly Step<Account>[] = [
  { name: "account's data", run: waitForAccountData, onFailure: 'tells' },
  {
    name: 'presence',
    run: async ({ data, presence }) => {
      await data;
      presence.start();
    },
    waited: 'no',
  },
  {
    name: "friends' access of an earlier run",
    run: ({ user }) => closeStaleConnections(user.id),
    waited: 'no',
  },
  { name: 'unsent play and old claims', run: takeUpWorlds, waited: 'no' },
  {
    name: 'server rows',
    // What somebody has changed on another computer meanwhile must not be taken back.
    run: async (account) => {
      await followSharedSettings(account);
      await publishServerChanges(account);
    },
    waited: 'no',
  },
  {
    name: 'recently joined servers',
    run: async ({ data }) => {
      await data;
      await refreshRecentlyJoinedServers();
    },
    waited: 'no',
  },
  {
    name: 'game account',
    // The mirror takes the link in, once it knows the user.
    run: async ({ data }) => {
      await data;
      await linkMinecraftAccount();
    },
    waited: 'no',
  },
];

async function leaveSharedServers(signIn: SignIn): Promise<void> {
  if (!replacesAccount(signIn)) return;
  await stopSharedServers();
  await worldsSettled('Signing Out');
}

/** Servers that were started while nobody was signed in. */
async function openToFriends(): Promise<void> {
  const running = getServerListSnapshot().filter(({ id }) => getCachedServerStatus(id)?.status === 'online');
  await Promise.all(running.map((server) => handleTunnelExposure(server, serverPortOf(server))));
}
