import type { Session, SupabaseClient } from '@supabase/supabase-js';
import { codeOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { services } from '#node/services';
import type { SignedIn } from '#shared/types/contract/online/account';
import { backendClient } from '../backend';
import { followVerification, type LinkContent, readSignInLink, SIGN_IN_RETURN } from './sign-in-link';

/** How long a sign-in that goes on in the browser is waited for. */
const BROWSER_MS = 15 * 60_000;

/** Until then, a link with tokens is taken for the end of a sign-in that began here. */
let expectedUntil = Number.NEGATIVE_INFINITY;

/** One attempt to sign in, with what the user has in hand. */
export class SignIn {
  content: LinkContent | undefined;
  opening: Promise<Session> | undefined;
  user: SignedIn['user'] | undefined;

  constructor(
    readonly proof:
      | { readonly kind: 'mail'; readonly email: string; readonly token: string }
      | { readonly kind: 'link'; readonly url: string; readonly isAgreed: boolean },
  ) {}
}

interface AuthAnswer {
  readonly error: { readonly name: string; readonly message: string } | null;
}

/** The client puts failures into its answers. */
async function checked<Answer extends AuthAnswer>(answering: Promise<Answer>): Promise<Answer> {
  const answer = await answering;
  const { error } = answer;
  if (!error) return answer;
  if (error.name === 'AuthRetryableFetchError') {
    throw new FailureError(
      'serviceSilent',
      { service: new URL(services().backend.url).host },
      { cause: error },
    );
  }
  if (error.name === 'AuthPKCECodeVerifierMissingError') throw new FailureError('signInLinkOfOthers');
  if (codeOf(error) === 'otp_expired') throw new FailureError('signInCodeWrong');
  throw error;
}

export async function accountService(): Promise<SupabaseClient> {
  const client = await backendClient();
  if (!client) throw new FailureError('accountServiceNotSetUp');
  return client;
}

/** Has a code and a link sent to the user. */
export async function sendMagicLink(email: string, redirectTo = SIGN_IN_RETURN): Promise<void> {
  if (!email) throw new FailureError('emailMissing');
  const { auth } = await accountService();
  await checked(auth.signInWithOtp({ email, options: { emailRedirectTo: redirectTo } }));
  expectedUntil = performance.now() + BROWSER_MS;
}

/** The page on which the user signs in with Google. */
export async function beginGoogleSignIn(): Promise<string | null> {
  const { auth } = await accountService();
  const options = { redirectTo: SIGN_IN_RETURN, skipBrowserRedirect: true };
  const { data } = await checked(auth.signInWithOAuth({ provider: 'google', options }));
  expectedUntil = performance.now() + BROWSER_MS;
  return data.url;
}

/**
 * Every web page can open a link of the application. One with tokens is taken at once only while a sign-in that began
 * here waits for it. For any other the user is asked whether this is their account.
 */
export async function checkWanted(signIn: SignIn, signal: AbortSignal): Promise<void> {
  const { proof } = signIn;
  if (proof.kind === 'mail') {
    if (!proof.email) throw new FailureError('emailMissing');
    if (proof.token.length < 6) throw new FailureError('signInCodeIncomplete');
    return;
  }
  if (!proof.url) throw new FailureError('signInLinkMissing');
  signIn.content = readSignInLink(await followVerification(proof.url, signal));
  if (signIn.content.kind === 'code' || proof.isAgreed || performance.now() < expectedUntil) return;
  const { auth } = await accountService();
  const { data } = await checked(auth.getUser(signIn.content.access_token));
  throw new FailureError('signInLinkUnasked', { email: data.user?.email ?? '?' });
}

async function open({ proof, content }: SignIn): Promise<Session> {
  const { auth } = await accountService();
  const begin = () => {
    if (proof.kind === 'mail')
      return auth.verifyOtp({ email: proof.email, token: proof.token, type: 'email' });
    if (content?.kind === 'code') return auth.exchangeCodeForSession(content.code);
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
  signIn.opening = open(signIn);
  signIn.user = userOf(await signIn.opening);
  expectedUntil = Number.NEGATIVE_INFINITY;
}

/** Ends the session of this computer; the user's other computers stay signed in. */
export async function endSession(): Promise<void> {
  const { auth } = await accountService();
  await checked(auth.signOut({ scope: 'local' }));
}

export const userOf = ({ user: { id, email } }: Session): SignedIn['user'] => ({
  id,
  ...(email && { email }),
});
