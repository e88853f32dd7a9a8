import { createHash, createHmac, randomInt, randomUUID, timingSafeEqual } from 'node:crypto';
import type { Reply } from '../reply';
import type { Routes, SeenRequest } from '../stand-in';
import type { Caller } from './database';

/** A fixed key, so that access tokens stay valid in later runs. */
const SIGNING_KEY = 'sandbox';
/** Allowed redirect addresses after a sign-in. */
const REDIRECT = 'vezorivarive://auth-callback';

const part = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');
const signatureOf = (text: string) => createHmac('sha256', SIGNING_KEY).update(text).digest('base64url');
const now = () => Math.floor(Date.now() / 1000);

/** The same address has the same id in every run. */
export function userIdOf(email: string): string {
  const hex = createHash('sha256').update(email.toLowerCase()).digest('hex');
  return [
    hex.slice(0, 8),
    hex.slice(8, 12),
    `4${hex.slice(13, 16)}`,
    `8${hex.slice(17, 20)}`,
    hex.slice(20, 32),
  ].join('-');
}

interface Claims {
  readonly sub: string;
  readonly email: string;
  readonly exp: number;
  readonly session_id: string;
}

const refusal = (status: number, error_code: string, msg: string): Reply => ({
  status,
  json: { code: status, error_code, msg },
});

type TokenProblem = 'invalid' | 'expired';

/** The accounts and sessions of the hosted backend. Accepts any password. */
export class Accounts {
  readonly sessions = {
    /** The lifetime of new tokens. */
    lifetimeSeconds: 3600,
  };
  /** The newest mailed code for each address, and the PKCE challenge for its link. */
  readonly #mails = new Map<string, { readonly code: string; readonly challenge?: string }>();
  /** Sign-ins by the code in their redirect address. Only the client that started a sign-in can finish it. */
  readonly #returned = new Map<string, { readonly email: string; readonly challenge: string }>();
  readonly #endedSessions = new Set<string>();
  readonly #onSignIn: (id: string, email: string) => Promise<unknown>;
  readonly #onMail: (email: string, code: string) => void;

  constructor(
    onSignIn: (id: string, email: string) => Promise<unknown> = async () => {},
    onMail: (email: string, code: string) => void = () => {},
  ) {
    this.#onSignIn = onSignIn;
    this.#onMail = onMail;
  }

  /** The code in the newest mail to this address. */
  codeFor(email: string): string {
    const mail = this.#mails.get(email.toLowerCase());
    if (!mail) throw new Error(`No code was mailed to ${email}`);
    return mail.code;
  }

  /** Returns the claims of an access token, or the reason for its rejection. */
  read(token: string): Claims | TokenProblem {
    const [head = '', body = '', signature = ''] = token.split('.');
    const expected = Buffer.from(signatureOf(`${head}.${body}`));
    const given = Buffer.from(signature);
    if (given.length !== expected.length || !timingSafeEqual(given, expected)) return 'invalid';
    const claims = JSON.parse(Buffer.from(body, 'base64url').toString()) as Claims;
    return claims.exp <= now() ? 'expired' : claims;
  }

  /** The user of a request. A request with only the application's own key is anonymous. */
  callerOf({ headers }: Pick<SeenRequest, 'headers'>): Caller | TokenProblem {
    const token = headers.authorization?.replace(/^Bearer /i, '');
    if (!token || token === headers['apikey']) return { role: 'anon' };
    const claims = this.read(token);
    return typeof claims === 'string' ? claims : { role: 'authenticated', sub: claims.sub };
  }

  /** Opens a session, and creates the account if necessary. */
  async open(email: string, sessionId: string = randomUUID()) {
    const id = userIdOf(email);
    await this.#onSignIn(id, email);
    const expiresAt = now() + this.sessions.lifetimeSeconds;
    const claims = {
      sub: id,
      aud: 'authenticated',
      role: 'authenticated',
      email,
      exp: expiresAt,
      session_id: sessionId,
      jti: randomUUID(),
    };
    const token = `${part({ alg: 'HS256', typ: 'JWT' })}.${part(claims)}`;
    return {
      access_token: `${token}.${signatureOf(token)}`,
      token_type: 'bearer',
      expires_in: this.sessions.lifetimeSeconds,
      expires_at: expiresAt,
      refresh_token: `${email}/${sessionId}/${randomUUID()}`, // valid in later runs too
      user: this.#describe(id, email),
    };
  }

  #describe(id: string, email: string) {
    return { id, aud: 'authenticated', role: 'authenticated', email, app_metadata: {}, user_metadata: {} };
  }

  #mail(email: string, challenge?: string): void {
    const code = String(randomInt(1_000_000)).padStart(6, '0');
    this.#mails.set(email.toLowerCase(), { code, challenge });
    this.#onMail(email, code);
  }

  /** Redirects to the application with a session, or with a code for the client that started the sign-in. */
  async #leadBack(to: string | null, email?: string, challenge?: string | null): Promise<Reply> {
    if ((to ?? REDIRECT) !== REDIRECT) {
      return refusal(400, 'validation_failed', 'This address is not among those that a sign-in may lead to');
    }
    const location = (mark: '?' | '#', values: Readonly<Record<string, string>>) => ({
      status: 303,
      headers: { location: `${REDIRECT}${mark}${new URLSearchParams(values)}` },
    });
    if (!email) return location('#', { error_code: 'otp_expired' });
    if (challenge) {
      const code = randomUUID();
      this.#returned.set(code, { email, challenge });
      return location('?', { code });
    }
    const { access_token, refresh_token, expires_in } = await this.open(email);
    return location('#', { access_token, refresh_token, expires_in: String(expires_in) });
  }

  async #finish(code = '', verifier = ''): Promise<Reply> {
    const found = this.#returned.get(code);
    const proof = createHash('sha256').update(verifier).digest('base64url');
    if (found?.challenge !== proof) {
      return refusal(
        400,
        'bad_code_verifier',
        'code challenge does not match previously saved code verifier',
      );
    }
    this.#returned.delete(code);
    return { json: await this.open(found.email) };
  }

  routes(): Routes {
    const signedIn = ({ headers }: SeenRequest) => {
      const claims = this.read(headers.authorization?.replace(/^Bearer /i, '') ?? '');
      if (typeof claims === 'string') return refusal(403, 'bad_jwt', `The token is ${claims}`);
      if (!this.#endedSessions.has(claims.session_id)) return claims;
      return refusal(403, 'session_not_found', 'Session from session_id claim in JWT does not exist');
    };
    const bodyOf = ({ body }: SeenRequest) => JSON.parse(body.toString()) as Readonly<Record<string, string>>;

    return {
      'POST /auth/v1/token': async (request) => {
        const { email, refresh_token = '', auth_code, code_verifier } = bodyOf(request);
        const kind = request.query.get('grant_type');
        if (kind === 'password' && email) return { json: await this.open(email) };
        if (kind === 'pkce') return this.#finish(auth_code, code_verifier);
        const [, account, session = ''] = /^(.+@[^/]+)\/([^/]+)/.exec(refresh_token) ?? [];
        if (account && !this.#endedSessions.has(session)) return { json: await this.open(account, session) };
        return refusal(400, 'refresh_token_not_found', 'Invalid Refresh Token');
      },
      'POST /auth/v1/otp': (request) => {
        const { email, code_challenge } = bodyOf(request);
        if (!email?.includes('@'))
          return refusal(400, 'validation_failed', 'Unable to validate email address');
        this.#mail(email, code_challenge);
        return { json: {} };
      },
      'POST /auth/v1/verify': async (request) => {
        const { email = '', token } = bodyOf(request);
        const mail = this.#mails.get(email.toLowerCase());
        if (!mail || mail.code !== token) {
          return refusal(403, 'otp_expired', 'Token has expired or is invalid');
        }
        this.#mails.delete(email.toLowerCase());
        return { json: await this.open(email) };
      },
      // The link in the same mail.
      'GET /auth/v1/verify': ({ query }) => {
        const [email, mail] = [...this.#mails].find(([, { code }]) => code === query.get('token')) ?? [];
        if (email) this.#mails.delete(email);
        return this.#leadBack(query.get('redirect_to'), email, mail?.challenge);
      },
      // Each external sign-in service has exactly one user in the sandbox.
      'GET /auth/v1/authorize': ({ query }) =>
        this.#leadBack(
          query.get('redirect_to'),
          `someone@${query.get('provider') ?? 'unknown'}.example`,
          query.get('code_challenge'),
        ),
      'GET /auth/v1/user': (request) => {
        const claims = signedIn(request);
        return 'sub' in claims ? { json: this.#describe(claims.sub, claims.email) } : claims;
      },
      'POST /auth/v1/logout': (request) => {
        const claims = signedIn(request);
        if (!('sub' in claims)) return claims;
        this.#endedSessions.add(claims.session_id);
        return { status: 204 };
      },
    };
  }
}
