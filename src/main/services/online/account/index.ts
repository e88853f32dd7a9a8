/*
 * The user's account: signing in and out, being there, and what they change of it. The roads of the account are handed in,
 * since they lead through other families too.
 */
import { messageOf } from '#node/errors';
import { errorOf, plainAnswer } from '#node/failure';
import { walk } from '#node/steps';
import type { SignedIn } from '#shared/types/contract/online/account';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import type { Desktop } from '../../../shell';
import { sendToRenderer } from '../../app/broadcast';
import { clientOf, type StoredSession } from '../backend';
import type { Account } from './account';
import { addMembers, deleteServerRow, findUser, leaveServer, removeMember } from './members';
import { changePicture, changePreferences, changeUsername, changeVariants } from './profile';
import { beginGoogleSignIn, endFormerSession, SignIn, sendMagicLink } from './sign-in';
import { type AccountRoads, currentAccount, enterAccount, followSession, takeRoads } from './signed-in';
import { openWebsiteAs } from './website';

export { type Account, readAccount } from './account';
export { changePinnedServers, mergeGuestPins } from './pins';
export { checkWanted, endSession, openSession, type SignIn } from './sign-in';
export {
  type AccountRoads,
  announceLastAccount,
  dropSession,
  forgetAccount,
  takeUpSession,
} from './signed-in';

/** Tells friends that the user is gone, if somebody is signed in. */
export const endPresence = async (): Promise<void> => currentAccount()?.presence.end();

/** Whether a sign-in is about to replace somebody else on this computer. An unredeemed code does not say whose it is. */
export function replacesAccount({ proof, linkUserId }: SignIn): boolean {
  const user = currentAccount()?.user;
  if (!user) return false;
  if (proof.kind === 'link') return linkUserId !== undefined && linkUserId !== user.id;
  return proof.email.trim().toLowerCase() !== user.email?.toLowerCase();
}

/** Answers when the account of a sign-in is there. Fails with what the user must be told of it. */
export async function enterSignedIn({ user, former }: SignIn): Promise<void> {
  if (!user) throw new Error('No user in session');
  await followSession();
  const leaving = currentAccount();
  if (former && leaving && leaving.user.id === former.user.id && leaving.user.id !== user.id) {
    sayGoodbye(leaving, former).catch((error) =>
      console.warn('[Account] Friends of the former user were not told:', messageOf(error)),
    );
  }
  const [failure] = await enterAccount(user);
  if (failure) throw errorOf(failure);
}

/** Somebody else has signed in on this computer. Friends would see the former user as online for a while. */
async function sayGoodbye({ presence }: Account, former: StoredSession): Promise<void> {
  await presence.end(await clientOf(former.access_token));
  await endFormerSession(former);
}

export function tellSignedIn({ user }: SignIn): void {
  if (user) sendToRenderer(IPC_CHANNELS.AUTH_SIGNED_IN, { session: { user } });
}

/** For everything together that is told to others when somebody signs out. */
const SIGN_OUT_MS = 5000;

export interface AccountParts {
  readonly desktop: Pick<Desktop, 'openLink'>;
  readonly roads: AccountRoads;
  /** The page is told of a link without its secrets. This is the link itself. */
  readonly wholeLink: (told: string) => string;
}

export function registerAccountHandlers({ desktop, roads, wholeLink }: AccountParts): void {
  takeRoads(roads);
  const signIn = (proof: SignIn['proof']) =>
    plainAnswer(async (): Promise<{ readonly session: SignedIn }> => {
      const on = new SignIn(proof);
      const warnings = await walk('Sign-in', roads.signIn, { on });
      if (!on.user) throw new Error('No user in session');
      return { session: { user: on.user }, ...(warnings.length > 0 && { warnings }) };
    });

  handle(IPC_CHANNELS.AUTH_SEND_MAGIC_LINK, (_event, { email, redirectTo }) =>
    plainAnswer(() => sendMagicLink(email.trim(), redirectTo)),
  );
  handle(IPC_CHANNELS.AUTH_VERIFY_OTP, (_event, { email, token }) =>
    signIn({ kind: 'mail', email: email.trim(), token: token.replace(/\D/g, '') }),
  );
  handle(IPC_CHANNELS.AUTH_OAUTH_GOOGLE, () =>
    plainAnswer(async () => {
      const url = await beginGoogleSignIn();
      if (!url) return { url, isOpened: false };
      const isOpened = await desktop.openLink(url).then(
        () => true,
        (error) => {
          console.error('[Account] No browser opens:', messageOf(error));
          return false;
        },
      );
      return { url, isOpened };
    }),
  );
  handle(IPC_CHANNELS.AUTH_PROCESS_DEEP_LINK, (_event, url, isAgreed = false) =>
    signIn({ kind: 'link', url: wholeLink(url), isAgreed }),
  );
  handle(IPC_CHANNELS.AUTH_SIGN_OUT, () =>
    plainAnswer(async () => {
      const [failure] = await walk('Sign-out', roads.signOut, {
        on: currentAccount(),
        budgetMs: SIGN_OUT_MS,
      });
      sendToRenderer(IPC_CHANNELS.AUTH_SIGN_OUT_WAIT, { done: true });
      if (failure) throw errorOf(failure);
    }),
  );

  handle(IPC_CHANNELS.GET_AUTHENTICATED_WEB_URL, (_event, { redirect } = {}) =>
    plainAnswer(async () => ({ url: await openWebsiteAs(redirect) })),
  );
  handle(IPC_CHANNELS.CLOUD_VERIFY_USERNAME, (_event, { username, serverId }) =>
    plainAnswer(async () => ({ userId: await findUser(username, serverId) })),
  );
  handle(IPC_CHANNELS.CLOUD_ADD_SERVER_USERS_BATCH, (_event, { serverId, userIds }) =>
    plainAnswer(async () => ({ data: await addMembers(serverId, userIds) })),
  );
  handle(IPC_CHANNELS.CLOUD_REMOVE_SERVER_USER, (_event, { serverId, username, keepsLastPlay }) =>
    plainAnswer(() => {
      const end = () => removeMember(serverId, username);
      if (username !== currentAccount()?.user.id) return end();
      return roads.leaveGroup(username, serverId, { keepsLastPlay, end });
    }),
  );
  handle(IPC_CHANNELS.CLOUD_LEAVE_PHANTOM_SERVER, (_event, { serverId }) =>
    plainAnswer(() => leaveServer(serverId, roads.endGroup)),
  );
  handle(IPC_CHANNELS.CLOUD_DELETE_SERVER, (_event, { serverId }) =>
    plainAnswer(() => deleteServerRow(serverId)),
  );

  handle(IPC_CHANNELS.CLOUD_UPDATE_USERNAME, (_event, { newUsername }) =>
    plainAnswer(async () => ({ data: await changeUsername(newUsername) })),
  );
  handle(IPC_CHANNELS.CLOUD_UPDATE_PROFILE_ICON, (_event, { profileIconDataUrl }) =>
    plainAnswer(async () => ({ data: await changePicture(profileIconDataUrl) })),
  );
  handle(IPC_CHANNELS.CLOUD_UPDATE_EQUIPPED_VARIANTS, (_event, variants) =>
    plainAnswer(async () => ({ data: await changeVariants(variants) })),
  );
  handle(IPC_CHANNELS.CLOUD_UPDATE_USER_PREFERENCES, (_event, preferences) =>
    plainAnswer(async () => ({ data: await changePreferences(preferences) })),
  );
}
