import { FailureError, namingSilent } from '#node/failure';
import { HttpError, type RequestOptions, requestJson } from '#node/http';
import { services } from '#node/services';
import { outsideTroubleOf } from './outside-trouble';
import { type MinecraftSession, normalizeUuid } from './session';

/** Microsoft itself says that the stored sign-in is over. Nothing else ends one. */
export class SignInOver extends Error {}

export interface SignedIn {
  readonly session: MinecraftSession;
  /** Signs in again without a window. Microsoft gives a new one each time. */
  readonly refreshToken: string;
}

/** The way into the game: with the code from Microsoft's page, or with what an earlier sign-in has left. */
export interface MinecraftSignIn {
  /** What the user opens, and where the page leads them in the end, with the code. */
  pages(): { readonly start: string; readonly end: string };
  withCode(code: string): Promise<SignedIn>;
  /** Fails with `SignInOver` when the user has to sign in anew. */
  renew(refreshToken: string): Promise<SignedIn>;
}

const UNTOLD_LIFETIME_S = 20 * 60;
/** Each of the services that are asked one after another. */
const PATIENCE_MS = 10_000;

type Answer = Readonly<Record<string, unknown>>;

async function ask(url: string, options: RequestOptions): Promise<Answer> {
  const asked = requestJson(url, { method: 'POST', timeoutMs: PATIENCE_MS, ...options });
  const answer = await asked.catch((error) => {
    throw outsideTroubleOf(error) ?? namingSilent(new URL(url).host, error);
  });
  if (typeof answer !== 'object' || answer === null) throw new Error(`${url} answered nothing of use`);
  return answer as Answer;
}

function textOf(answer: Answer, field: string): string {
  const value = answer[field];
  if (typeof value !== 'string' || !value) throw new Error(`The sign-in answered without "${field}"`);
  return value;
}

/** What a refusal says, if it is one of the service itself and not the page of a network on the way. */
function refusalIn(error: unknown): Answer {
  if (!(error instanceof HttpError) || error.status === 429 || error.status >= 500) return {};
  try {
    return Object(JSON.parse(error.body)) as Answer;
  } catch {
    return {};
  }
}

/** Why Xbox lets somebody not in, by its own numbers. */
const XBOX_REFUSALS = {
  2148916233: 'xboxAccountMissing',
  2148916235: 'xboxNotInCountry',
  2148916236: 'xboxAgeUnconfirmed',
  2148916237: 'xboxAgeUnconfirmed',
  2148916238: 'xboxChildAccount',
} as const;

/** Asks one service, whose refusal may have a reason that the player can do something about. */
async function askFor(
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

async function enterXbox(microsoftToken: string): Promise<string> {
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
  const access = await askFor(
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

async function enterMinecraft(identityToken: string): Promise<MinecraftSession> {
  const { minecraft } = services().microsoft;
  const entry = await askFor(
    `${minecraft}/authentication/login_with_xbox`,
    { body: { identityToken } },
    (_refusal, status) => (status === 403 ? new FailureError('minecraftRefusesApplication') : undefined),
  );
  const accessToken = textOf(entry, 'access_token');
  const lifetime = Number(entry.expires_in) > 0 ? Number(entry.expires_in) : UNTOLD_LIFETIME_S;
  const profile = await askFor(
    `${minecraft}/minecraft/profile`,
    { method: 'GET', headers: { authorization: `Bearer ${accessToken}` } },
    // Anything but this plain word may be a passing trouble.
    ({ error }) => (error === 'NOT_FOUND' ? new FailureError('minecraftNotOwned') : undefined),
  );
  return {
    uuid: normalizeUuid(textOf(profile, 'id')),
    name: textOf(profile, 'name'),
    accessToken,
    expiresAt: Date.now() + lifetime * 1000,
  };
}

async function enter(proof: Readonly<Record<string, string>>): Promise<SignedIn> {
  const { applicationId, signIn } = services().microsoft;
  const granted = await ask(`${signIn}/oauth20_token.srf`, {
    headers: { 'content-type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams({ client_id: applicationId, ...proof }).toString(),
  });
  const session = await enterMinecraft(await enterXbox(textOf(granted, 'access_token')));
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
  withCode: (code) => enter({ grant_type: 'authorization_code', code, redirect_uri: endPage() }),
  async renew(refreshToken) {
    try {
      return await enter({ grant_type: 'refresh_token', refresh_token: refreshToken });
    } catch (error) {
      if (refusalIn(error).error === 'invalid_grant') throw new SignInOver('invalid_grant', { cause: error });
      throw error;
    }
  },
};
