import type { Session } from '@supabase/supabase-js';
import { abortable } from '#node/cancellation';
import { codeOf } from '#node/errors';
import { FailureError } from '#node/failure';
import type { SignedIn } from '#shared/types/contract/online/account';
import {
  accountService,
  backendSilent,
  type StoredSession,
  storedSession,
  withEachSignInSecret,
} from '../backend';
import { followVerification, type LinkContent, readSignInLink, SIGN_IN_RETURN } from './sign-in-link';

/** One attempt to sign in, with what the user has in hand. */
export class SignIn {
  content: LinkContent | undefined;
  opening: Promise<Session> | undefined;
  user: SignedIn['user'] | undefined;
  /** Whose tokens a link holds, known before they are used here. */
  linkUserId: string | undefined;
  /** Of whoever was signed in here before. */
  former: StoredSession | undefined;

  constructor(
    readonly proof:
      | { readonly kind: 'mail'; readonly email: string; readonly token: string }
      | { readonly kind: 'link'; readonly url: string; readonly isAgreed: boolean },
  ) {}
}

interface AuthAnswer {
  readonly error: { readonly name: string; readonly message: string } | null;
}

/** The client's names for a service that has not answered, and for an answer that is not the service's own. */
const SILENT: ReadonlySet<string> = new Set(['AuthRetryableFetchError', 'AuthUnknownError']);
/** The code in a link was used already, or is too old. */
const SPENT: ReadonlySet<string> = new Set(['flow_state_not_found', 'flow_state_expired']);

/** Whether the secret that the client has sent along, if there was one, belongs to another sign-in than the code. */
const isOfOtherSignIn = (error: AuthAnswer['error']): boolean =>
  error?.name === 'AuthPKCECodeVerifierMissingError' || codeOf(error) === 'bad_code_verifier';

/** The client puts failures into its answers. */
async function checked<Answer extends AuthAnswer>(answering: Promise<Answer>): Promise<Answer> {
  const answer = await answering;
  const { error } = answer;
  if (!error) return answer;
  if (SILENT.has(error.name)) throw backendSilent(error);
  if (isOfOtherSignIn(error) || SPENT.has(codeOf(error) ?? '')) throw new FailureError('signInLinkOfOthers');
  if (codeOf(error) === 'otp_expired') throw new FailureError('signInCodeWrong');
  throw error;
}

/** Has a code and a link sent to the user. */
export async function sendMagicLink(email: string, redirectTo = SIGN_IN_RETURN): Promise<void> {
  if (!email) throw new FailureError('emailMissing');
  const { auth } = await accountService();
  await checked(auth.signInWithOtp({ email, options: { emailRedirectTo: redirectTo } }));
}

/** The page on which the user signs in with Google. */
export async function beginGoogleSignIn(): Promise<string | null> {
  const { auth } = await accountService();
  const options = { redirectTo: SIGN_IN_RETURN, skipBrowserRedirect: true };
  const { data } = await checked(auth.signInWithOAuth({ provider: 'google', options }));
  return data.url;
}

/** What the user is being asked about. An address of the backend leads to its tokens only once. */
let asked:
  | { readonly url: string; readonly content: LinkContent; readonly userId: string | undefined }
  | undefined;

/**
 * Every web page can open a link of the application. Sign-ins that began here come back with a code that only this
 * computer can redeem. Tokens may be anybody's, so the user is always asked whether this is their account.
 */
export async function checkWanted(signIn: SignIn, signal: AbortSignal): Promise<void> {
  const { proof } = signIn;
  if (proof.kind === 'mail') {
    if (!proof.email) throw new FailureError('emailMissing');
    if (proof.token.length < 6) throw new FailureError('signInCodeIncomplete');
    return;
  }
  if (!proof.url) throw new FailureError('signInLinkMissing');
  const known = proof.isAgreed && asked?.url === proof.url ? asked : undefined;
  asked = undefined;
  const content = known?.content ?? readSignInLink(await followVerification(proof.url, signal));
  signIn.content = content;
  signIn.linkUserId = known?.userId;
  if (content.kind === 'code' || proof.isAgreed) return;
  const { auth } = await accountService();
  const { data } = await checked(auth.getUser(content.access_token));
  asked = { url: proof.url, content, userId: data.user?.id };
  throw new FailureError('signInLinkUnasked', { email: data.user?.email ?? '?' });
}

async function open({ proof, content }: SignIn): Promise<Session> {
  const { auth } = await accountService();
  const begin = () => {
    if (proof.kind === 'mail')
      return auth.verifyOtp({ email: proof.email, token: proof.token, type: 'email' });
    if (content?.kind === 'code') {
      const { code } = content;
      return withEachSignInSecret(
        () => auth.exchangeCodeForSession(code),
        ({ error }) => !isOfOtherSignIn(error),
      );
    }
    if (content) return auth.setSession(content);
    throw new FailureError('signInLinkEmpty');
  };
  const { data } = await checked<AuthAnswer & { readonly data: { readonly session: Session | null } }>(
    begin(),
  );
  if (!data.session) throw new FailureError('signInWithoutSession');
  return data.session;
}

export async function openSession(signIn: SignIn): Promise<void> {
  signIn.former = await storedSession();
  signIn.opening = open(signIn);
  signIn.user = userOf(await signIn.opening);
}

/** Ends a session that another one has replaced on this computer. */
export async function endFormerSession({ access_token }: StoredSession): Promise<void> {
  const { auth } = await accountService();
  await checked(auth.admin.signOut(access_token, 'local'));
}

/** So long the client may take to make up its mind about the sign-in of the last run. */
const READY_MS = 1000;

/** Ends the session of this computer; the user's other computers stay signed in. */
export async function endSession(): Promise<void> {
  const { auth } = await accountService();
  // While nobody answers, the client would wait half a minute and then end whatever sign-in is there by then.
  await abortable(auth.initialize(), AbortSignal.timeout(READY_MS));
  await checked(auth.signOut({ scope: 'local' }));
}

export const userOf = ({ user: { id, email } }: Session): SignedIn['user'] => ({
  id,
  ...(email && { email }),
});
