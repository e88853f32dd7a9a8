import { join } from 'node:path';
import type { SupabaseClient, SupabaseClientOptions, WebSocketLikeConstructor } from '@supabase/supabase-js';
import { FailureError } from '#node/failure';
import { services } from '#node/services';
import { application } from '../../../application';
import { patientFetch } from './patient-fetch';
import { SessionFile, type StoredSession } from './session-file';
import { askWebApiAs, type WebApiRequest } from './web-api';

export { onReachChange, waitForBackend } from './reach';
export { backendSilent, readAllPages, withSupabaseRetry } from './retry';
export type { StoredSession } from './session-file';

/** A token that ends within this time is renewed before it is used. */
const TOKEN_REFRESH_BUFFER_SECONDS = 60;

const sessionFile = new SessionFile(join(application.userDataDir, 'supabase-auth.json'));

async function open(options: SupabaseClientOptions<'public'>): Promise<SupabaseClient> {
  const { url, anonymousKey } = services().backend;
  const { createClient } = await import('@supabase/supabase-js');
  const { WebSocket } = await import('ws');
  return createClient(url, anonymousKey, {
    ...options,
    global: { fetch: patientFetch },
    // Node 20 brings no WebSocket of its own. The two differ only in how they type the events of a browser.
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
      // A link that comes back from the browser is of use only where the sign-in has begun.
      flowType: 'pkce',
    },
  });
}

let client: Promise<SupabaseClient | undefined> | undefined;

/**
 * The one client of the hosted backend, signed in as the user was when the application last ran. Undefined when no
 * backend is set up: everything local works then, and what needs an account is not offered. The first call loads the
 * library, so that a start without an account does not pay for it.
 */
export function backendClient(): Promise<SupabaseClient | undefined> {
  client ??= load();
  return client;
}

/** `backendClient` for what is of no use without it. */
export async function accountService(): Promise<SupabaseClient> {
  const client = await backendClient();
  if (!client) throw new FailureError('accountServiceNotSetUp');
  return client;
}

/** The backend as somebody sees it whose sign-in here has made way for another, as long as their last token is good. */
export const clientOf = (access_token: string): Promise<SupabaseClient> =>
  open({ accessToken: async () => access_token });

/** Who is signed in on this computer, with the newest token. Asks nobody, and does not load the client. */
export const storedSession = (): Promise<StoredSession | undefined> => sessionFile.session();

/** Finishes a sign-in with the secret of each that was begun on this computer, until one fits. */
export const withEachSignInSecret: SessionFile['withEachSecret'] = (finish, fits) =>
  sessionFile.withEachSecret(finish, fits);

/** Forgets the stored sign-in. Fails when it is still there. */
export const clearAuthStorage = (): Promise<void> => sessionFile.clear();

/** The token of the signed-in user for the product's web interface. Never fails. */
export async function resolveAccessToken(): Promise<string | undefined> {
  try {
    const { data, error } = (await (await backendClient())?.auth.getSession()) ?? {};
    if (error) console.warn('[resolveAccessToken] getSession failed', error.message);
    return data?.session?.access_token;
  } catch {
    return undefined;
  }
}

/** Asks the product's web interface once, as the signed-in user. What it refuses, it says in the message. */
export const askWebApi = async (path: string, request: WebApiRequest): Promise<unknown> =>
  askWebApiAs(await resolveAccessToken(), path, request);

const PROBE_MS = 10_000;
let isProbing = false;

/** Finds out at once whether the backend still answers, for `onReachChange`. */
export async function checkReach(): Promise<void> {
  if (isProbing) return;
  isProbing = true;
  const { url, anonymousKey: apikey } = services().backend;
  const ask = () =>
    patientFetch(`${url}/auth/v1/health`, { headers: { apikey }, signal: AbortSignal.timeout(PROBE_MS) });
  await ask()
    .catch(ask)
    .catch(() => {});
  isProbing = false;
}

async function refreshAuth(force: boolean): Promise<string | null> {
  try {
    const supabase = await backendClient();
    if (!supabase) return null;
    const found = await supabase.auth.getSession();
    if (found.error) {
      console.warn(
        '[supabaseService] getSession failed while refreshing realtime auth:',
        found.error.message,
      );
    }
    let { session } = found.data;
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
 * Gives the realtime connection a token that is good for a while, and answers it; null when there is none. Never
 * fails. Callers that come together share one refresh, unless one of them forces its own.
 */
export function ensureFreshSupabaseAuth(forceRefresh = false): Promise<string | null> {
  if (refreshing && !forceRefresh) return refreshing;
  const started = refreshAuth(forceRefresh).finally(() => {
    if (refreshing === started) refreshing = undefined;
  });
  refreshing = started;
  return started;
}
