import { FailureError, withServiceName } from '#node/failure';
import { HttpError, type RequestOptions, requestJson } from '#node/http';
import { services } from '#node/services';
import { environmentFailureOf } from './environment-failures';
import { type MinecraftSession, normalizeUuid } from './session';

/** Microsoft has ended the stored sign-in. No other error ends it. */
export class SignInEnded extends Error {}

export interface SignedIn {
  readonly session: MinecraftSession;
  /** Signs in again without a window. Each renewal returns a new token. */
  readonly refreshToken: string;
}

/** Signs in to the game, with the code from Microsoft's page or with a stored token. */
export interface MinecraftSignIn {
  /** The address of the sign-in page, and the address to which it finally leads, with the code. */
  pages(): { readonly start: string; readonly end: string };
  withCode(code: string): Promise<SignedIn>;
  /** Throws `SignInEnded` when the user must sign in again. */
  renew(refreshToken: string): Promise<SignedIn>;
}

const DEFAULT_LIFETIME_S = 20 * 60;
/** The time limit for each of the services, which are called one after another. */
const TIMEOUT_MS = 10_000;

type Answer = Readonly<Record<string, unknown>>;

async function ask(url: string, options: RequestOptions): Promise<Answer> {
  const asked = requestJson(url, { method: 'POST', timeoutMs: TIMEOUT_MS, ...options });
  const answer = await asked.catch((error) => {
    throw environmentFailureOf(error) ?? withServiceName(new URL(url).host, error);
  });
  if (typeof answer !== 'object' || answer === null) throw new Error(`${url} sent an invalid answer`);
  return answer as Answer;
}

function textOf(answer: Answer, field: string): string {
  const value = answer[field];
  if (typeof value !== 'string' || !value) throw new Error(`The sign-in answered without "${field}"`);
  return value;
}

/** The content of a refusal, if it comes from the service itself and not from a proxy. */
function refusalIn(error: unknown): Answer {
  if (!(error instanceof HttpError) || error.status === 429 || error.status >= 500) return {};
  try {
    return Object(JSON.parse(error.body)) as Answer;
  } catch {
    return {};
  }
}

/** Xbox's error codes for accounts that it refuses. */
const XBOX_REFUSALS = {
  2148916233: 'xboxAccountMissing',
  2148916235: 'xboxNotInCountry',
  2148916236: 'xboxAgeUnconfirmed',
  2148916237: 'xboxAgeUnconfirmed',
  2148916238: 'xboxChildAccount',
} as const;

/** Calls a service. `reason` can turn a refusal into a failure that tells the player what to do. */
async function askWithReason(
  url: string,
  options: RequestOptions,
  reason: (refusal: Answer, status: number) => FailureError | undefined,
): Promise<Answer> {
  try {
    return await ask(url, options);
  } catch (error) {
    throw (error instanceof HttpError && reason(refusalIn(error), error.status)) || error;
  }
}

async function signInToXbox(microsoftToken: string): Promise<string> {
  const { xboxUser, xboxAccess } = services().microsoft;
  const user = await ask(`${xboxUser}/user/authenticate`, {
    body: {
      Properties: {
        AuthMethod: 'RPS',
        SiteName: 'user.auth.xboxlive.com',
        RpsTicket: `d=${microsoftToken}`,
      },
      RelyingParty: 'http://auth.xboxlive.com',
      TokenType: 'JWT',
    },
  });
  const access = await askWithReason(
    `${xboxAccess}/xsts/authorize`,
    {
      body: {
        Properties: { SandboxId: 'RETAIL', UserTokens: [textOf(user, 'Token')] },
        RelyingParty: 'rp://api.minecraftservices.com/',
        TokenType: 'JWT',
      },
    },
    ({ XErr }) => {
      const code = XBOX_REFUSALS[XErr as keyof typeof XBOX_REFUSALS];
      return code && new FailureError(code);
    },
  );
  const { xui } = Object(access.DisplayClaims) as { readonly xui?: readonly Answer[] };
  return `XBL3.0 x=${textOf(xui?.[0] ?? {}, 'uhs')};${textOf(access, 'Token')}`;
}

async function signInToMinecraft(identityToken: string): Promise<MinecraftSession> {
  const { minecraft } = services().microsoft;
  const entry = await askWithReason(
    `${minecraft}/authentication/login_with_xbox`,
    { body: { identityToken } },
    (_refusal, status) => (status === 403 ? new FailureError('minecraftRefusesApplication') : undefined),
  );
  const accessToken = textOf(entry, 'access_token');
  const lifetime = Number(entry.expires_in) > 0 ? Number(entry.expires_in) : DEFAULT_LIFETIME_S;
  const profile = await askWithReason(
    `${minecraft}/minecraft/profile`,
    { method: 'GET', headers: { authorization: `Bearer ${accessToken}` } },
    // Any other answer may be a temporary problem.
    ({ error }) => (error === 'NOT_FOUND' ? new FailureError('minecraftNotOwned') : undefined),
  );
  return {
    uuid: normalizeUuid(textOf(profile, 'id')),
    name: textOf(profile, 'name'),
    accessToken,
    expiresAt: Date.now() + lifetime * 1000,
  };
}

async function signInWith(proof: Readonly<Record<string, string>>): Promise<SignedIn> {
  const { applicationId, signIn } = services().microsoft;
  const granted = await ask(`${signIn}/oauth20_token.srf`, {
    headers: { 'content-type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams({ client_id: applicationId, ...proof }).toString(),
  });
  const session = await signInToMinecraft(await signInToXbox(textOf(granted, 'access_token')));
  const refreshToken = granted.refresh_token || proof.refresh_token;
  return { session, refreshToken: textOf({ refresh_token: refreshToken }, 'refresh_token') };
}

const endPage = () => `${services().microsoft.signIn}/oauth20_desktop.srf`;

export const microsoftSignIn: MinecraftSignIn = {
  pages() {
    const { applicationId, signIn } = services().microsoft;
    const end = endPage();
    const query = new URLSearchParams({
      client_id: applicationId,
      response_type: 'code',
      redirect_uri: end,
      scope: 'XboxLive.signin offline_access',
      prompt: 'login',
    });
    return { start: `${signIn}/oauth20_authorize.srf?${query}`, end };
  },
  withCode: (code) => signInWith({ grant_type: 'authorization_code', code, redirect_uri: endPage() }),
  async renew(refreshToken) {
    try {
      return await signInWith({ grant_type: 'refresh_token', refresh_token: refreshToken });
    } catch (error) {
      if (refusalIn(error).error === 'invalid_grant')
        throw new SignInEnded('invalid_grant', { cause: error });
      throw error;
    }
  },
};
