import { afterEach, expect, it } from 'vitest';
import { StandIn } from '../../../../../sandbox/stand-in';
import { setUpHost } from '../../../testing/host';

let host: Awaited<ReturnType<typeof setUpHost>> | undefined;
afterEach(() => host?.leave());

it.each([
  [
    'For security purposes, you can only request this after 57 seconds.',
    'failure.code',
    'signInMailJustSent',
  ],
  ['email rate limit exceeded', 'message', 'email rate limit exceeded'],
])('tells a recent e-mail from other limits: %s', async (msg, property, expected) => {
  // Both cases share status and error code, so only the word "seconds" in the message can tell
  // them apart.
  const json = { code: 429, error_code: 'over_email_send_rate_limit', msg };
  const service = new StandIn('sign-in', { 'POST /auth/v1/otp': { status: 429, json } }, (url) => ({
    backend: { url, anonymousKey: 'key' },
  }));
  host = await setUpHost(service);
  const { sendMagicLink } = await import('./sign-in');
  // If nothing is thrown, refusal is undefined and the expectation below fails.
  const refusal = await sendMagicLink('mara@example.org').catch((error) => error);
  expect(refusal).toHaveProperty(property, expected);
});
