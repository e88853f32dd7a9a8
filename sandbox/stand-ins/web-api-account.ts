/*
 * Builds the routes through which signed-in users change what belongs to them, and hands a sign-in
 * over from the application to the site. `forUser` turns a request into a user id, which the
 * handlers pass to the SQL or keep with a player or ticket. The handoff stores a ticket in memory,
 * and the page under `/signed-in` uses it up without asking for a sign-in.
 */
import { randomUUID } from 'node:crypto';
import type { HostedBackend } from '../backend';
import type { Reply } from '../reply';
import type { Routes, SeenRequest } from '../stand-in';
import { PLAYERS } from './microsoft';

const refuse = (status: number, error: string): Reply => ({ status, json: { error } });

type Body = Readonly<Record<string, unknown>>;

/**
 * The web API's routes for the account of the signed-in user. They ignore the row rules, and so check the owner of
 * each row themselves. `playerOwners`: the user who has signed in at Microsoft, by the id of the player.
 */
export function accountRoutes(
  cloud: HostedBackend,
  siteUrl: () => string,
  playerOwners: Map<string, string>,
): Routes {
  /** The site's pages to open, by single-use sign-in tickets. */
  const tickets = new Map<string, { readonly userId: string; readonly redirect: string }>();

  // The user id comes from the request's sign-in and not from its body, so a handler must take the
  // owner from this argument.
  const forUser =
    (answer: (userId: string, request: SeenRequest) => Promise<Reply>) =>
    async (request: SeenRequest): Promise<Reply> => {
      const caller = cloud.accounts.callerOf(request);
      if (typeof caller === 'string' || !caller.sub) return refuse(401, 'Not signed in');
      try {
        // The `await` is needed: with a plain `return`, a rejected promise would bypass the
        // `catch` below.
        return await answer(caller.sub, request);
      } catch (error) {
        // The database's refusals are written for users. All other errors mean an invalid request.
        const { code, message } = error as { readonly code?: string; readonly message: string };
        // PostgreSQL reports `P0001` for a `raise exception` that names no other code. Malformed
        // JSON from `bodyOf` also ends here.
        return refuse(400, code === 'P0001' ? message : 'Invalid request');
      }
    };
  const bodyOf = ({ body }: SeenRequest) => JSON.parse(body.toString()) as Body;

  // The SQL takes the server as `$1` and the user as `$2`, and must return a row only if it had an
  // effect, since no row means 404.
  const removal = (sql: string) =>
    forUser(async (userId, { query }) => {
      const removed = await cloud.queryAsService(sql, [query.get('server_id'), userId]);
      return removed.length > 0 ? { json: { success: true } } : refuse(404, 'Server not found');
    });

  return {
    'POST /api/supabase/add_notification': forUser(async (userId, request) => {
      const { type, receiver_id, server_id, minecraft_username, minecraft_id } = bodyOf(request);
      await cloud.queryAsService('select public.create_notification($1, $2, $3, $4, $5, $6)', [
        userId,
        type,
        receiver_id,
        server_id ?? null,
        minecraft_username ?? null,
        minecraft_id ?? null,
      ]);
      return { status: 201, json: { success: true } };
    }),
    'DELETE /api/servers': removal('delete from servers where id = $1 and owner = $2 returning id'),
    // Stops sharing the world, but keeps the server.
    'DELETE /api/cloud/delete-server': removal(
      'select from end_sharing($1, $2) as has_ended where has_ended',
    ),
    'PATCH /api/user/preferences': forUser(async (userId, request) => {
      const { notifications, marketing_emails } = bodyOf(request);
      // A missing field arrives as null, and `coalesce` then keeps the stored value: `{
      // marketing_emails: false }` changes only that column.
      const [row] = await cloud.queryAsService(
        `update users_private set notifications = coalesce($2, notifications),
          marketing_emails = coalesce($3, marketing_emails) where id = $1 returning notifications, marketing_emails`,
        [userId, notifications ?? null, marketing_emails ?? null],
      );
      return { json: row };
    }),
    'POST /api/supabase/set_minecraft_account': forUser(async (userId, request) => {
      const { mojang_uuid, mojang_xuid } = bodyOf(request);
      // Gives one spelling to ids with or without hyphens and in either case, so that a player has
      // a single entry in `playerOwners`.
      const uuid = String(mojang_uuid).replaceAll('-', '').toLowerCase();
      if (!playerOwners.has(uuid)) playerOwners.set(uuid, userId);
      if (playerOwners.get(uuid) !== userId)
        return refuse(403, 'Sign in on the website as this player first');
      // A known player brings its own `xuid`; the one in the request counts only for others.
      const { name, xuid } = PLAYERS.find(({ id }) => id === uuid) ?? { name: null, xuid: mojang_xuid };
      await cloud.queryAsService('select confirm_player($1, $2, $3, $4)', [userId, uuid, name, xuid]);
      return { json: { success: true } };
    }),
    'POST /api/auth/desktop-handoff': forUser(async (userId, request) => {
      const { refresh_token, redirect } = bodyOf(request);
      // Accepts only paths on the site: `/account` passes, but `//host` and `/\host` do not, since
      // browsers take both for another host.
      const leadsAway = typeof redirect !== 'string' || !/^\/(?![/\\])/.test(redirect);
      if (!refresh_token || leadsAway) return refuse(400, 'Invalid request');
      const ticket = randomUUID();
      tickets.set(ticket, { userId, redirect });
      return { json: { url: `${siteUrl()}/signed-in/${ticket}` } };
    }),
    'GET /signed-in/:ticket': async (_request, { ticket = '' }) => {
      const found = tickets.get(ticket);
      // Deleted on the first visit, so a second one gets the 410.
      tickets.delete(ticket);
      return found
        ? { body: `Signed in as ${found.userId}. Here would be the page ${found.redirect}.` }
        : { status: 410, body: 'This link was used already.' };
    },
  };
}
