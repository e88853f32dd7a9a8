import type { Session } from '@supabase/supabase-js';
import { abortable, timeLimit } from '#node/cancellation';
import { codeOf } from '#node/errors';
import { FailureError } from '#node/failure';
import type { SignedIn } from '#shared/types/contract/online/account';
import {
  backendSilentError,
  requireBackendClient,
  type StoredSession,
  storedSession,
  withEachSignInSecret,
} from '../backend';
import { followVerification, type LinkContent, readSignInLink, SIGN_IN_RETURN } from './sign-in-link';

/** One attempt to sign in. */
export class SignIn {
  /** What the sign-in link contains. Undefined for a code that the user typed. */
  content: LinkContent | undefined;
  /** The session, which may still arrive after the user has seen the sign-in fail. */
  opening: Promise<Session> | undefined;
  /** Undefined until the session is open. */
  user: SignedIn['user'] | undefined;
  /** The user of the tokens in a link, known before the tokens are used here. */
  linkUserId: string | undefined;
  /** The session of the user who was signed in before. */
  previous: StoredSession | undefined;

  constructor(
    readonly proof:
      | { readonly kind: 'mail'; readonly email: string; readonly token: string }
      | { readonly kind: 'link'; readonly url: string; readonly isAgreed: boolean },
  ) {}
}

interface AuthAnswer {
  readonly error: { readonly name: string; readonly message: string } | null;
}

/** Errors of the client when the service did not answer, or when something else answered in its place. */
const NO_ANSWER_ERRORS: ReadonlySet<string> = new Set(['AuthRetryableFetchError', 'AuthUnknownError']);
/** The code in a link was used already or has expired. */
const EXPIRED_CODES: ReadonlySet<string> = new Set(['flow_state_not_found', 'flow_state_expired']);

/** Whether the code belongs to another sign-in than the stored secret. */
const isOfOtherSignIn = (error: AuthAnswer['error']): boolean =>
  error?.name === 'AuthPKCECodeVerifierMissingError' || codeOf(error) === 'bad_code_verifier';

/** Whether the service refuses another e-mail because it sent one less than a minute ago. Other limits name no seconds. */
const isMailJustSent = (error: AuthAnswer['error']): boolean =>
  codeOf(error) === 'over_email_send_rate_limit' && /\bseconds?\b/.test(error?.message ?? '');

/** The client returns errors instead of throwing them; this throws them. */
async function throwOnError<Answer extends AuthAnswer>(answering: Promise<Answer>): Promise<Answer> {
  const answer = await answering;
  const { error } = answer;
  if (!error) return answer;
  if (NO_ANSWER_ERRORS.has(error.name)) throw backendSilentError(error);
  if (isOfOtherSignIn(error) || EXPIRED_CODES.has(codeOf(error) ?? ''))
    throw new FailureError('signInLinkOfOthers');
  if (codeOf(error) === 'otp_expired') throw new FailureError('signInCodeWrong');
  if (isMailJustSent(error)) throw new FailureError('signInMailJustSent');
  throw error;
}

/** Sends the user an e-mail with a code and a link. */
export async function sendMagicLink(email: string, redirectTo = SIGN_IN_RETURN): Promise<void> {
  if (!email) throw new FailureError('emailMissing');
  const { auth } = await requireBackendClient();
  await throwOnError(auth.signInWithOtp({ email, options: { emailRedirectTo: redirectTo } }));
}

/** Returns the address of the page where the user signs in with Google. */
export async function beginGoogleSignIn(): Promise<string | null> {
  const { auth } = await requireBackendClient();
  const options = { redirectTo: SIGN_IN_RETURN, skipBrowserRedirect: true };
  const { data } = await throwOnError(auth.signInWithOAuth({ provider: 'google', options }));
  return data.url;
}

/** The link that the user is being asked about. Kept because a link to the backend returns its tokens only once. */
let pendingConfirmation:
  | { readonly url: string; readonly content: LinkContent; readonly userId: string | undefined }
  | undefined;

/**
 * Checks that the user wants this sign-in, because any web page can open a link of the application. A code
 * can be redeemed only on the computer where the sign-in began. Tokens could belong to anyone, so the user
 * must confirm the account first.
 */
export async function confirmSignIn(signIn: SignIn, signal: AbortSignal): Promise<void> {
  const { proof } = signIn;
  if (proof.kind === 'mail') {
    if (!proof.email) throw new FailureError('emailMissing');
    if (proof.token.length < 6) throw new FailureError('signInCodeIncomplete');
    return;
  }
  if (!proof.url) throw new FailureError('signInLinkMissing');
  const confirmation =
    proof.isAgreed && pendingConfirmation?.url === proof.url ? pendingConfirmation : undefined;
  pendingConfirmation = undefined;
  const content = confirmation?.content ?? readSignInLink(await followVerification(proof.url, signal));
  signIn.content = content;
  signIn.linkUserId = confirmation?.userId;
  if (content.kind === 'code' || confirmation) return;
  const { auth } = await requireBackendClient();
  const { data } = await throwOnError(auth.getUser(content.access_token));
  signIn.linkUserId = data.user?.id;
  if (proof.isAgreed) return;
  pendingConfirmation = { url: proof.url, content, userId: data.user?.id };
  throw new FailureError('signInLinkUnasked', { email: data.user?.email ?? '?' });
}

async function open({ proof, content }: SignIn): Promise<Session> {
  const { auth } = await requireBackendClient();
  const exchangeProof = () => {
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
  const { data } = await throwOnError<AuthAnswer & { readonly data: { readonly session: Session | null } }>(
    exchangeProof(),
  );
  if (!data.session) throw new FailureError('signInWithoutSession');
  return data.session;
}

export async function openSession(signIn: SignIn): Promise<void> {
  signIn.previous = await storedSession();
  signIn.opening = open(signIn);
  signIn.user = userOf(await signIn.opening);
}

/** Ends the session of the previous user on this computer. */
export async function endPreviousSession({ access_token }: StoredSession): Promise<void> {
  const { auth } = await requireBackendClient();
  await throwOnError(auth.admin.signOut(access_token, 'local'));
}

/** How long the client may take to load the stored session. */
const INITIALIZE_TIMEOUT_MS = 1000;

/** Signs out on this computer only; the user's other computers stay signed in. */
export async function endSession(): Promise<void> {
  const { auth } = await requireBackendClient();
  // While the service is offline the client would wait 30 seconds, and then end any newer session too.
  await abortable(auth.initialize(), timeLimit(INITIALIZE_TIMEOUT_MS));
  await throwOnError(auth.signOut({ scope: 'local' }));
}

export const userOf = ({ user: { id, email } }: Session): SignedIn['user'] => ({
  id,
  ...(email && { email }),
});
