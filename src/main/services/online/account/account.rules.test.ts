/*
 * Checks three rules with plain function calls and no backend: what a sign-in link yields or which
 * failure refuses it, which page of the website a redirect may open, and when this computer is the
 * account's last online installation.
 */
import { expect, it } from 'vitest';
import { isLastInstallation } from './presence';
import { readSignInLink } from './sign-in-link';
import { pageOfSite } from './website';

const RETURN = 'vezorivarive://auth-callback';
const tokens = { kind: 'tokens', access_token: 'a', refresh_token: 'r' };

it.each([
  [`${RETURN}#access_token=a&refresh_token=r&type=magiclink`, tokens],
  [`${RETURN}?access_token=a&refresh_token=r`, tokens],
  [`${RETURN}?from=mail#access_token=a&refresh_token=r`, tokens],
  [`${RETURN}?code=c`, { kind: 'code', code: 'c' }],
])('reads the content of the link %s', (link, content) => {
  expect(readSignInLink(link)).toEqual(content);
});

// An access token without its refresh token counts as an empty link. The two access_denied links
// differ in error_code, which separates a refusal by the backend from a user who cancelled.
it.each([
  [`${RETURN}#access_token=a`, 'signInLinkEmpty'],
  [`${RETURN}#error=access_denied&error_code=otp_expired`, 'signInLinkOfOthers'],
  [`${RETURN}?error=access_denied&error_description=The+user+denied+access`, 'signInCancelled'],
])('refuses the link %s', (link, code) => {
  expect(() => readSignInLink(link)).toThrow(expect.objectContaining({ failure: { code, values: {} } }));
});

// The refused paths that start with a slash look local, but URL parsing drops the tab, reads the
// backslash as a slash and removes the dot segment. What is left, //example.org/, names another
// host.
it.each([
  ['/servers/7?tab=a#top', '/servers/7?tab=a#top'],
  [undefined, '/dashboard'],
  ['servers', '/dashboard'],
  ['https://example.org/', '/dashboard'],
  ['//example.org/', '/dashboard'],
  ['/\\example.org/', '/dashboard'],
  ['/\t/example.org/', '/dashboard'],
  ['/.//example.org/', '/dashboard'],
])('opens the page for %o: %s', (redirect, page) => {
  expect(pageOfSite(redirect, 'https://site.test')).toBe(page);
});

it("detects the last online installation by the backend's clock", () => {
  const at = (install_id: string, seconds: number) => ({
    install_id,
    last_seen: new Date(1e12 + seconds * 1000).toISOString(),
  });
  // The last heartbeat of this computer was at second 100, 20 s ago.
  const isLast = (...others: readonly number[]) =>
    isLastInstallation(
      [at('here', 100), ...others.map((seconds, index) => at(`other ${index}`, seconds))],
      'here',
      20_000,
    );
  expect(isLast()).toBe(true);
  // It is now second 120, so a heartbeat at 84 is 36 s old and past the 35 s limit, while one at
  // 86 is 34 s old and still counts as online.
  expect(isLast(84)).toBe(true);
  expect(isLast(86)).toBe(false);
  expect(isLast(10, 119)).toBe(false);
});
