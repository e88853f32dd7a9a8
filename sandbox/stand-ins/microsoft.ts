/*
 * Leads a player from the sign-in page to the game profile. The page posts the chosen name, the
 * redirect brings back a code, and the token route trades the code or a refresh token for an
 * access token. The Xbox routes and the game login then hand the name on from token to token, so
 * they need no stored state; only codes and refresh tokens are remembered. `answer` wraps these
 * routes, so that `showsNetworkLogin` can replace their replies at any point of the sign-in.
 */
import { randomUUID } from 'node:crypto';
import type { Reply } from '../reply';
import { type SeenRequest, StandIn } from '../stand-in';
import { playerId } from './player-id';

export interface Player {
  /**
   * Empty for a player without the game, which makes the profile route answer 404.
   */
  readonly id: string;
  readonly name: string;
  readonly xuid: string;
}

/** Players who can sign in. The last one does not own the game. */
export const PLAYERS: readonly Player[] = [
  { id: playerId('Mara'), name: 'Mara', xuid: '2535400000000001' },
  { id: playerId('Ilja'), name: 'Ilja', xuid: '2535400000000002' },
  { id: '', name: 'Without the game', xuid: '2535400000000003' },
];

/**
 * Header and payload are followed by a final dot, which leaves the signature part empty as `none`
 * requires.
 */
const jwt = (payload: object) =>
  `${[{ alg: 'none' }, payload]
    .map((part) => Buffer.from(JSON.stringify(part)).toString('base64url'))
    .join('.')}.`;

const page = (title: string, content: string): Reply => ({
  headers: { 'content-type': 'text/html; charset=utf-8' },
  body: `<!doctype html><title>${title}</title>
<style>body { font: 16px/1.5 system-ui, sans-serif; margin: 3rem; } button { display: block; margin: 1rem 0; font: inherit; }</style>
<h1>${title}</h1>${content}`,
});

const refusal = (status: number, error: string): Reply => ({ status, json: { error } });

/**
 * All steps of a sign-in from Microsoft over Xbox to the game, on one address. Each token contains its player's name.
 */
export function microsoft() {
  // Players by code, from the redirect until the code is traded in.
  const codes = new Map<string, Player>();
  const refreshTokens = new Map<string, Player>();
  const settings = {
    /** Answers every request with the sign-in page of a network, as in a hotel. */
    showsNetworkLogin: false,
    /** The player whom the page signs in without a click. */
    clicks: undefined as Player | undefined,
    /** The player of renewed sign-ins, if it is a different one. */
    renewsAs: undefined as Player | undefined,
    /** The error code with which Xbox refuses every player. */
    xboxRefusal: undefined as number | undefined,
  };

  // Adds a token without removing earlier ones, so a player can hold several valid tokens at once.
  const issue = (player: Player): string => {
    const token = `M.${randomUUID()}!*$`;
    refreshTokens.set(token, player);
    return token;
  };
  const bodyOf = ({ body }: SeenRequest) => JSON.parse(body.toString());
  const byName = (name: string) => PLAYERS.find((player) => player.name === name);
  // The setting is read at each request, not when the routes are made.
  const answer = (work: (request: SeenRequest) => Reply) => (request: SeenRequest) =>
    settings.showsNetworkLogin ? page('Welcome to the hotel', '<p>Pay to go on.') : work(request);

  const standIn = new StandIn(
    'microsoft',
    {
      'GET /oauth20_authorize.srf': answer(({ query }) => {
        const people = PLAYERS.map(({ name }) => `<button name="as" value="${name}">${name}</button>`);
        // The script comes after the form because it runs as soon as it is parsed and needs the
        // button to exist.
        return page(
          'Sign in to your account',
          `<form method="post" action="/sign-in">
<input type="hidden" name="to" value="${query.get('redirect_uri')}">${people.join('')}
<button name="as" value="">Cancel</button></form>
${settings.clicks ? `<script>document.querySelector('[value="${settings.clicks.name}"]').click()</script>` : ''}`,
        );
      }),
      'POST /sign-in': answer(({ body }) => {
        const given = new URLSearchParams(body.toString());
        // The base counts only if `to` is relative or empty; an absolute address is used as it is.
        const location = new URL(given.get('to') ?? '', standIn.url);
        const player = byName(given.get('as') ?? '');
        const code = `C.${randomUUID()}`;
        if (player) codes.set(code, player);
        // Replaces any query that the address already had. Cancel sends an empty name, which
        // matches no player and so ends in `access_denied`.
        location.search = player ? `?code=${code}&lc=1033` : '?error=access_denied';
        return { status: 302, headers: { location: location.href } };
      }),
      'GET /oauth20_desktop.srf': page('Signed in', ''),
      'POST /oauth20_token.srf': answer(({ body }) => {
        const given = new URLSearchParams(body.toString());
        const code = given.get('code') ?? '';
        // A missing parameter becomes an empty text, which matches nothing because issued codes
        // start with `C.` and issued tokens with `M.`.
        const player = codes.get(code) ?? refreshTokens.get(given.get('refresh_token') ?? '');
        // Makes each code work once. A refresh token stays valid after use.
        codes.delete(code);
        if (!player) return refusal(400, 'invalid_grant');
        // `renewsAs` applies only to requests with a refresh token, so a first sign-in keeps its
        // player. Only the access token names the other player; the new refresh token still
        // belongs to the original one.
        const { name } = (given.has('refresh_token') && settings.renewsAs) || player;
        return { json: { access_token: name, refresh_token: issue(player), expires_in: 3600 } };
      }),
      'POST /user/authenticate': answer((request) => ({
        json: { Token: bodyOf(request).Properties.RpsTicket.slice('d='.length) },
      })),
      'POST /xsts/authorize': answer((request) =>
        settings.xboxRefusal
          ? { status: 401, json: { XErr: settings.xboxRefusal } }
          : {
              json: {
                Token: bodyOf(request).Properties.UserTokens[0],
                DisplayClaims: { xui: [{ uhs: '1' }] },
              },
            },
      ),
      'POST /authentication/login_with_xbox': answer((request) => {
        // The name follows the first semicolon, so `x=1;Mara` gives `Mara`.
        const name = bodyOf(request).identityToken.split(';')[1];
        // One day from now, in seconds as JWTs count time, while `Date.now()` gives milliseconds.
        const exp = Math.floor(Date.now() / 1000) + 86_400;
        const token = jwt({ xuid: byName(name)?.xuid, name, exp });
        return { json: { access_token: token, expires_in: 86_400 } };
      }),
      'GET /minecraft/profile': answer(({ headers }) => {
        // The authorization scheme and the header of the token come before the first dot, so the
        // second part is the payload that `jwt` encoded.
        const [, payload = ''] = (headers.authorization ?? '').split('.');
        const { name } = JSON.parse(Buffer.from(payload, 'base64url').toString());
        const id = byName(name)?.id;
        // An unknown name and a player with an empty id get the same refusal.
        return id ? { json: { id, name } } : refusal(404, 'NOT_FOUND');
      }),
    },
    (url) => ({
      microsoft: { signIn: url, hosts: ['127.0.0.1'], xboxUser: url, xboxAccess: url, minecraft: url },
    }),
  );
  return Object.assign(standIn, {
    settings,
    /** Issues a refresh token that is valid until it is revoked. */
    issue,
    // Codes that have not been traded in yet remain valid.
    revokeAll: () => refreshTokens.clear(),
  });
}
