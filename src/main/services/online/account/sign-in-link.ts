import { FailureError } from '#node/failure';
import { request } from '#node/http';
import { services } from '#node/services';

/** The link with which the browser returns a sign-in to the application. */
export const SIGN_IN_RETURN = 'vezorivarive://auth-callback';

export type LinkContent =
  /** Can be redeemed only with a secret that the start of the sign-in stored on this computer. */
  | { readonly kind: 'code'; readonly code: string }
  /** Valid for any holder, so their origin is unknown. */
  | { readonly kind: 'tokens'; readonly access_token: string; readonly refresh_token: string };

/** The code or the tokens in a sign-in link, from its fragment or its query. */
export function readSignInLink(link: string): LinkContent {
  const { search, hash } = new URL(link);
  const query = new URLSearchParams(search);
  const fragment = new URLSearchParams(hash.slice(1));
  const value = (name: string) => fragment.get(name) || query.get(name) || '';
  const [access_token, refresh_token, code] = [value('access_token'), value('refresh_token'), value('code')];
  if (access_token && refresh_token) return { kind: 'tokens', access_token, refresh_token };
  if (code) return { kind: 'code', code };
  // The backend's errors have an error code. A refusal on the page of another service, such as Google, has none.
  if (value('error') === 'access_denied' && !value('error_code')) throw new FailureError('signInCancelled');
  throw new FailureError(value('error') ? 'signInLinkOfOthers' : 'signInLinkEmpty');
}

/**
 * Follows the link in an e-mail, which leads to the backend and from there back to the application.
 * Requests go to the backend only, because a forged link must not make this computer contact other servers.
 */
export async function followVerification(link: string, signal: AbortSignal): Promise<string> {
  const { url } = services().backend;
  if (!url || !URL.canParse(link) || new URL(link).origin !== new URL(url).origin) return link;
  try {
    const { headers, body } = await request(link, { signal });
    await body.dump();
    const location = [headers.location].flat()[0];
    return location ? new URL(location, link).href : link;
  } catch {
    return link;
  }
}
