import { FailureError } from '#node/failure';
import { request } from '#node/http';
import { services } from '#node/services';

/** Where the browser hands a sign-in over to the application. */
export const SIGN_IN_RETURN = 'vezorivarive://auth-callback';

export type LinkContent =
  /** Good only together with a secret that the beginning of the sign-in has left on this computer. */
  | { readonly kind: 'code'; readonly code: string }
  /** Good for whoever has them, wherever they come from. */
  | { readonly kind: 'tokens'; readonly access_token: string; readonly refresh_token: string };

/** What a link brings to sign in with, after its fragment mark or in its query. */
export function readSignInLink(link: string): LinkContent {
  const { search, hash } = new URL(link);
  const query = new URLSearchParams(search);
  const fragment = new URLSearchParams(hash.slice(1));
  const value = (name: string) => fragment.get(name) || query.get(name) || '';
  const [access_token, refresh_token, code] = [value('access_token'), value('refresh_token'), value('code')];
  if (access_token && refresh_token) return { kind: 'tokens', access_token, refresh_token };
  if (code) return { kind: 'code', code };
  // The backend names its own reasons by a code. A page of another service, on which the user has said no, has none.
  if (value('error') === 'access_denied' && !value('error_code')) throw new FailureError('signInCancelled');
  throw new FailureError(value('error') ? 'signInLinkOfOthers' : 'signInLinkEmpty');
}

/**
 * The address in an e-mail leads to the backend, which sends the browser on to the application. Only the backend itself is
 * asked: whoever made up a link must not choose whom this computer talks to.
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
