import { join } from 'node:path';
import type { SupabaseClient, SupabaseClientOptions, WebSocketLikeConstructor } from '@supabase/supabase-js';
import { timeLimit } from '#node/cancellation';
import { FailureError } from '#node/failure';
import { services } from '#node/services';
import { application } from '../../../application';
import { backendFetch } from './backend-fetch';
import { SessionFile, type StoredSession } from './session-file';
import { askWebApiAs, type WebApiRequest } from './web-api';

export { onReachChange, waitForBackend } from './reach';
export { isWrittenForUsers } from './refusals';
export { backendSilentError, readAllPages, withSupabaseRetry } from './retry';
export type { StoredSession } from './session-file';

/** A token that expires within this time is renewed before use. */
const TOKEN_REFRESH_BUFFER_SECONDS = 60;

const sessionFile = new SessionFile(join(application.userDataDir, 'supabase-auth.json'));

async function open(options: SupabaseClientOptions<'public'>): Promise<SupabaseClient> {
  const { url, anonymousKey } = services().backend;
  const { createClient } = await import('@supabase/supabase-js');
  const { WebSocket } = await import('ws');
  return createClient(url, anonymousKey, {
    ...options,
    global: { fetch: backendFetch },
    // Node 20 has no WebSocket client. The type of `ws` differs only in its browser events.
    realtime: { transport: WebSocket as unknown as WebSocketLikeConstructor },
  });
}

async function load(): Promise<SupabaseClient | undefined> {
  const { url, anonymousKey } = services().backend;
  if (!url || !anonymousKey) return undefined;
  return open({
    auth: {
      persistSession: true,
      autoRefreshToken: true,
      detectSessionInUrl: false,
      storage: sessionFile,
      // With PKCE, a sign-in link works only on the computer where the sign-in began.
      flowType: 'pkce',
    },
  });
}

let client: Promise<SupabaseClient | undefined> | undefined;

/**
 * The client of the hosted backend, a Supabase project, signed in with the stored session. Undefined when no backend is
 * configured; local features still work then. The library is loaded at the first call, so that a start
 * without an account is faster.
 */
export function backendClient(): Promise<SupabaseClient | undefined> {
  client ??= load();
  return client;
}

/** Like `backendClient`, but throws when no backend is configured. */
export async function requireBackendClient(): Promise<SupabaseClient> {
  const client = await backendClient();
  if (!client) throw new FailureError('accountServiceNotSetUp');
  return client;
}

/** A client that acts as a previous user of this computer, for as long as that user's last token is valid. */
export const clientOf = (access_token: string): Promise<SupabaseClient> =>
  open({ accessToken: async () => access_token });

/** The stored session with its latest token. Works offline and does not load the client. */
export const storedSession = (): Promise<StoredSession | undefined> => sessionFile.session();

/** Tries to finish a sign-in with the stored secret of each unfinished sign-in, until one fits. */
export const withEachSignInSecret: SessionFile['withEachSecret'] = (finish, fits) =>
  sessionFile.withEachSecret(finish, fits);

/** Deletes the stored session. Throws if that fails. */
export const clearAuthStorage = (): Promise<void> => sessionFile.clear();

/** The signed-in user's token for the product's web API. Never fails. */
export async function resolveAccessToken(): Promise<string | undefined> {
  try {
    const { data, error } = (await (await backendClient())?.auth.getSession()) ?? {};
    if (error) console.warn('[resolveAccessToken] getSession failed', error.message);
    return data?.session?.access_token;
  } catch {
    return undefined;
  }
}

/**
 * Sends one request to the product's web API as the signed-in user. Throws an error with the API's reason
 * for a refusal.
 */
export const askWebApi = async (path: string, request: WebApiRequest): Promise<unknown> =>
  askWebApiAs(await resolveAccessToken(), path, request);

const PROBE_MS = 10_000;
let isProbing = false;

/** Checks at once whether the backend answers. The result goes to the listeners of `onReachChange`. */
export async function checkReach(): Promise<void> {
  if (isProbing) return;
  isProbing = true;
  const { url, anonymousKey: apikey } = services().backend;
  const ask = () =>
    backendFetch(`${url}/auth/v1/health`, { headers: { apikey }, signal: timeLimit(PROBE_MS) });
  // One lost request does not yet count as offline, so a failure is confirmed by a second one.
  await ask()
    .catch(ask)
    .catch(() => {});
  isProbing = false;
}

async function refreshAuth(force: boolean): Promise<string | null> {
  try {
    const supabase = await backendClient();
    if (!supabase) return null;
    const answer = await supabase.auth.getSession();
    if (answer.error) {
      console.warn(
        '[supabaseService] getSession failed while refreshing realtime auth:',
        answer.error.message,
      );
    }
    let { session } = answer.data;
    const expiring =
      !session?.access_token ||
      (session.expires_at ?? Number.POSITIVE_INFINITY) <= Date.now() / 1000 + TOKEN_REFRESH_BUFFER_SECONDS;
    if (session?.refresh_token && (force || expiring)) {
      const refreshed = await supabase.auth.refreshSession();
      if (refreshed.error) {
        console.warn(
          '[supabaseService] refreshSession failed while refreshing realtime auth:',
          refreshed.error.message,
        );
      }
      session = refreshed.data.session ?? session;
    }
    if (!session?.access_token) return null;
    await supabase.realtime.setAuth(session.access_token);
    return session.access_token;
  } catch {
    return null;
  }
}

let refreshing: Promise<string | null> | undefined;

/**
 * Renews the token of the realtime connection if necessary and returns it; null when there is none. Never
 * fails. Simultaneous callers share one refresh, except with `forceRefresh`.
 */
export function ensureFreshSupabaseAuth(forceRefresh = false): Promise<string | null> {
  if (refreshing && !forceRefresh) return refreshing;
  const started = refreshAuth(forceRefresh).finally(() => {
    if (refreshing === started) refreshing = undefined;
  });
  refreshing = started;
  return started;
}
