import type { Step } from '#node/steps';
import { exposuresClosed } from '../services/network/exposure';
import { type Account, endSession, removeAccount } from '../services/online/account';
import { stopSharedServers, worldsSettled } from '../services/online/shared-worlds';

/** First whatever needs the session, all of it together within a few seconds; then nothing of the account is left here. */
export const signOut: readonly Step<Account | undefined>[] = [
  { name: 'shared servers', run: (account) => account && stopSharedServers() },
  { name: 'last uploads', run: () => worldsSettled('Signing Out'), after: ['shared servers'] },
  // Other servers run on. Nobody else could take back later what friends read about them.
  { name: "friends' access", run: exposuresClosed, waited: 'in time', limitMs: 2000 },
  { name: 'presence', run: (account) => account?.presence.end(), waited: 'in time', limitMs: 2000 },
  { name: 'session', run: endSession, after: ["friends' access", 'presence'], waited: 'in time' },
  { name: 'stored sign-in and rows', run: removeAccount, after: ['session'], onFailure: 'tells' },
];
