/*
 * The user's account: sign-in, sign-out, presence and profile. The steps of a sign-in are passed in, because they
 * involve other families of services too.
 */
import { messageOf } from '#node/errors';
import { errorOf, toPlainResult } from '#node/failure';
import { runSteps } from '#node/steps';
import type { SignedIn } from '#shared/types/contract/online/account';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, handlePlain } from '../../../channels';
import type { Desktop } from '../../../shell';
import { sendToRenderer } from '../../app/broadcast';
import { clientOf, type StoredSession } from '../backend';
import type { Account } from './account';
import { addMembers, deleteServerRow, findUser, leaveServer, removeMember } from './members';
import { changePicture, changePreferences, changeUsername, changeVariants } from './profile';
import { beginGoogleSignIn, endPreviousSession, SignIn, sendMagicLink } from './sign-in';
import { type AccountWorkflows, currentAccount, followSession, openAccount, setWorkflows } from './signed-in';
import { openWebsiteAs } from './website';

export { type Account, waitForAccountData } from './account';
export { changePinnedServers, mergeGuestPins } from './pins';
export { confirmSignIn, endSession, openSession, type SignIn } from './sign-in';
export {
  type AccountWorkflows,
  announceStoredAccount,
  endLateSession,
  removeAccount,
  resumeSession,
} from './signed-in';

/** Tells friends that the user is offline, if a user is signed in. */
export const endPresence = async (): Promise<void> => currentAccount()?.presence.end();

/**
 * Whether a sign-in would replace another user on this computer. A code does not reveal its user before it
 * is redeemed.
 */
export function replacesAccount({ proof, linkUserId }: SignIn): boolean {
  const user = currentAccount()?.user;
  if (!user) return false;
  // For a link with a code linkUserId stays undefined, so the answer is false even if the code
  // turns out to belong to someone else.
  if (proof.kind === 'link') return linkUserId !== undefined && linkUserId !== user.id;
  // Case and outer spaces do not make another user. If the signed-in user has no e-mail address,
  // any typed address counts as a replacement.
  return proof.email.trim().toLowerCase() !== user.email?.toLowerCase();
}

/** Resolves when the account of a sign-in is loaded. Throws the failure that the user must see. */
export async function openSignedInAccount({ user, previous }: SignIn): Promise<void> {
  // The user is set by openSession, so that step must have succeeded before this one.
  if (!user) throw new Error('No user in session');
  await followSession();
  const current = currentAccount();
  // Applies only if the stored session belonged to the account that is still open here and the new
  // user is a different one. Signing in again as the same user must not show that user as offline.
  if (previous && current && current.user.id === previous.user.id && current.user.id !== user.id) {
    // Not awaited, so that slow or failing messages for the previous user do not hold up the new
    // sign-in. It keeps its own reference to the old account, which openAccount may replace
    // meanwhile.
    publishOffline(current, previous).catch((error) =>
      console.warn('[Account] Could not show the previous user as offline:', messageOf(error)),
    );
  }
  const [failure] = await openAccount(user);
  if (failure) throw errorOf(failure);
}

/** Shows the previous user as offline at once after another user has signed in. */
async function publishOffline({ presence }: Account, previous: StoredSession): Promise<void> {
  // The client is made from the previous user's token, because the stored session now belongs to
  // the new user. The offline status is written first and the session behind that token is ended
  // last.
  await presence.end(await clientOf(previous.access_token));
  await endPreviousSession(previous);
}

export function sendSignedIn({ user }: SignIn): void {
  if (user) sendToRenderer(IPC_CHANNELS.AUTH_SIGNED_IN, { session: { user } });
}

/** The time limit for all messages to other users during a sign-out. */
const SIGN_OUT_MS = 5000;

export interface AccountParts {
  readonly desktop: Pick<Desktop, 'openLink'>;
  readonly workflows: AccountWorkflows;
  /** The page receives links without their tokens. Returns the original link. */
  readonly originalLink: (replacement: string) => string;
}

export function registerAccountHandlers({ desktop, workflows, originalLink }: AccountParts): void {
  setWorkflows(workflows);
  // Shared by typed codes and links. The steps communicate through one SignIn object: they get it
  // as their context and fill in its fields, and the user is read from it once they have run. A
  // new object for each attempt keeps a failed attempt from leaking into the next.
  const signIn = (proof: SignIn['proof']) =>
    toPlainResult(async (): Promise<{ readonly session: SignedIn }> => {
      const signIn = new SignIn(proof);
      const warnings = await runSteps('Sign-in', workflows.signIn, { context: signIn });
      if (!signIn.user) throw new Error('No user in session');
      // The warnings key is left out when there are none, so its presence alone tells the page
      // that something went wrong beside a successful sign-in.
      return { session: { user: signIn.user }, ...(warnings.length > 0 && { warnings }) };
    });

  handlePlain(IPC_CHANNELS.AUTH_SEND_MAGIC_LINK, (_event, { email, redirectTo }) =>
    sendMagicLink(email.trim(), redirectTo),
  );
  // Everything but digits is dropped, so a pasted "123 456" becomes "123456". confirmSignIn
  // refuses a code of fewer than six digits.
  handle(IPC_CHANNELS.AUTH_VERIFY_OTP, (_event, { email, token }) =>
    signIn({ kind: 'mail', email: email.trim(), token: token.replace(/\D/g, '') }),
  );
  handlePlain(IPC_CHANNELS.AUTH_OAUTH_GOOGLE, async () => {
    const url = await beginGoogleSignIn();
    if (!url) return { url, isOpened: false };
    // A browser that does not open is an answer here, not a failure: the page still receives the
    // address together with isOpened false.
    const isOpened = await desktop.openLink(url).then(
      () => true,
      (error) => {
        console.error('[Account] Could not open the browser:', messageOf(error));
        return false;
      },
    );
    return { url, isOpened };
  });
  // A link with tokens usually comes twice. The first call fails with signInLinkUnasked, which
  // names the account, and the second has isAgreed set. Both must resolve to the same original
  // link, because confirmSignIn finds the content it kept by comparing the address.
  handle(IPC_CHANNELS.AUTH_PROCESS_DEEP_LINK, (_event, url, isAgreed = false) =>
    signIn({ kind: 'link', url: originalLink(url), isAgreed }),
  );
  handlePlain(IPC_CHANNELS.AUTH_SIGN_OUT, async () => {
    // The account is read before the steps run, since they may close it. It is undefined when
    // nobody is signed in, and the steps must cope with that.
    const [failure] = await runSteps('Sign-out', workflows.signOut, {
      context: currentAccount(),
      budgetMs: SIGN_OUT_MS,
    });
    // Sent before a failure is thrown, so the window learns that the waiting is over in either
    // case.
    sendToRenderer(IPC_CHANNELS.AUTH_SIGN_OUT_WAIT, { done: true });
    if (failure) throw errorOf(failure);
  });

  handlePlain(IPC_CHANNELS.GET_AUTHENTICATED_WEB_URL, async (_event, { redirect } = {}) => ({
    url: await openWebsiteAs(redirect),
  }));
  handlePlain(IPC_CHANNELS.CLOUD_VERIFY_USERNAME, async (_event, { username, serverId }) => ({
    userId: await findUser(username, serverId),
  }));
  handlePlain(IPC_CHANNELS.CLOUD_ADD_SERVER_USERS_BATCH, async (_event, { serverId, userIds }) => ({
    data: await addMembers(serverId, userIds),
  }));
  handlePlain(
    IPC_CHANNELS.CLOUD_REMOVE_SERVER_USER,
    (_event, { serverId, username: userId, keepsLastPlay }) => {
      // The field called username carries a user id. Removing someone else just deletes the
      // membership. For the user's own id the deletion is handed to leaveGroup as a function, so
      // that workflow decides when the membership ends.
      const end = () => removeMember(serverId, userId);
      if (userId !== currentAccount()?.user.id) return end();
      return workflows.leaveGroup(userId, serverId, { keepsLastPlay, end });
    },
  );
  // endSharing is used only if the user owns the server; otherwise leaveServer removes just the
  // membership.
  handlePlain(IPC_CHANNELS.CLOUD_LEAVE_PHANTOM_SERVER, (_event, { serverId }) =>
    leaveServer(serverId, workflows.endSharing),
  );
  handlePlain(IPC_CHANNELS.CLOUD_DELETE_SERVER, (_event, { serverId }) => deleteServerRow(serverId));

  handlePlain(IPC_CHANNELS.CLOUD_UPDATE_USERNAME, async (_event, { newUsername }) => ({
    data: await changeUsername(newUsername),
  }));
  handlePlain(IPC_CHANNELS.CLOUD_UPDATE_PROFILE_ICON, async (_event, { profileIconDataUrl }) => ({
    data: await changePicture(profileIconDataUrl),
  }));
  handlePlain(IPC_CHANNELS.CLOUD_UPDATE_EQUIPPED_VARIANTS, async (_event, variants) => ({
    data: await changeVariants(variants),
  }));
  handlePlain(IPC_CHANNELS.CLOUD_UPDATE_USER_PREFERENCES, async (_event, preferences) => ({
    data: await changePreferences(preferences),
  }));
}
