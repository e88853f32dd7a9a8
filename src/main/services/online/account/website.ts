import { FailureError } from '#node/failure';
import { services } from '#node/services';
import { askWebApi, requireBackendClient } from '../backend';

const LANDING_PAGE = '/dashboard';

/**
 * A path on the product's website. An address that leads elsewhere, such as "//example.org", is replaced by
 * the landing page.
 */
export function pageOfSite(redirect: unknown, site: string): string {
  if (typeof redirect !== 'string' || !redirect.startsWith('/') || !URL.canParse(redirect, site)) {
    return LANDING_PAGE;
  }
  const { origin, pathname, search, hash } = new URL(redirect, site);
  const isOfSite = origin === new URL(site).origin && !pathname.startsWith('//');
  return isOfSite ? pathname + search + hash : LANDING_PAGE;
}

/** Returns an address that opens a page of the website with the user signed in. */
export async function openWebsiteAs(redirect: unknown): Promise<string> {
  if (!services().webApi) throw new FailureError('accountServiceNotSetUp');
  const { auth } = await requireBackendClient();
  const { data, error } = await auth.getSession();
  if (error) console.warn('[GET_AUTHENTICATED_WEB_URL] getSession failed', error.message);
  const refresh_token = data.session?.refresh_token;
  if (!refresh_token) throw new FailureError('notSignedIn');
  const body = { refresh_token, redirect: pageOfSite(redirect, services().webApi) };
  const answer = await askWebApi('/api/auth/desktop-handoff', { method: 'POST', body, what: 'Handoff' });
  const { url, error: refusal } = (answer ?? {}) as { readonly url?: unknown; readonly error?: unknown };
  if (typeof url === 'string' && url) return url;
  throw typeof refusal === 'string' ? new Error(refusal) : new FailureError('websiteLinkMissing');
}
