import { randomUUID } from 'node:crypto';
import { StandIn } from '../frame';

const part = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');

/** The hosted backend, as far as it signs users in and keeps them signed in. It takes any password. */
export function backend() {
  const sessions = {
    /** How long the tokens are good that it gives out from now on. */
    lifetimeSeconds: 3600,
  };

  /** What stands in its tables, by their names. A test puts in what it needs. */
  const tables: Record<string, readonly object[]> = {};

  function open(email: string) {
    const expiresAt = Math.floor(Date.now() / 1000) + sessions.lifetimeSeconds;
    return {
      access_token: `${part({ alg: 'HS256', typ: 'JWT' })}.${part({ sub: email, exp: expiresAt })}.${part({ id: randomUUID() })}`,
      token_type: 'bearer',
      expires_in: sessions.lifetimeSeconds,
      expires_at: expiresAt,
      refresh_token: `${email}/${randomUUID()}`, // good in later runs too
      user: { id: email, aud: 'authenticated', role: 'authenticated', email },
    };
  }

  const standIn = new StandIn(
    'backend',
    {
      'POST /auth/v1/token': ({ query, body }) => {
        const given = JSON.parse(body.toString()) as { email?: string; refresh_token?: string };
        const withPassword = query.get('grant_type') === 'password';
        const email = withPassword ? given.email : /^(.+@.+)\//.exec(given.refresh_token ?? '')?.[1];
        if (!email)
          return {
            status: 400,
            json: { error_code: 'refresh_token_not_found', msg: 'Invalid Refresh Token' },
          };
        return { json: open(email) };
      },
      'POST /rest/v1/:table': { status: 201 },
      'DELETE /rest/v1/:table': { status: 204 },
      'GET /rest/v1/geyser_supported_versions': { json: [{ supported: ' 1.20.5-1.21.11, 26.1 ' }] },
      'GET /rest/v1/:table': (_request, { table = '' }) => ({ json: tables[table] ?? [] }),
    },
    (url) => ({ backend: { url, anonymousKey: 'sandbox' } }),
  );
  return Object.assign(standIn, { sessions, tables });
}
