import type { Step } from '#node/steps';
import { closeExposures } from '../services/network/exposure';
import { type Account, endSession, removeAccount } from '../services/online/account';
import { stopSharedServers, waitForUploads } from '../services/online/shared-worlds';

/**
 * Steps that need the session run first, within a few seconds in total. Afterwards, all data of the account is
 * removed.
 */
export const signOut: readonly Step<Account | undefined>[] = [
  { name: 'stop shared servers', run: (account) => account && stopSharedServers() },
  { name: 'upload shared worlds', run: () => waitForUploads('Signing Out'), after: ['stop shared servers'] },
  // Other servers continue to run, and their public data can be removed only with this session.
  { name: "friends' access", run: closeExposures, mode: 'within budget', limitMs: 2000 },
  { name: 'end presence', run: (account) => account?.presence.end(), mode: 'within budget', limitMs: 2000 },
  { name: 'end session', run: endSession, after: ["friends' access", 'end presence'], mode: 'within budget' },
  { name: 'remove stored account', run: removeAccount, after: ['end session'], onFailure: 'report' },
];
