import type { SupabaseClient } from '@supabase/supabase-js';
import { FailureError } from '#node/failure';
import type { CacheUser } from '#shared/types/backend-rows';
import { backendClient, backendSilentError } from '../backend';
import { getSupabaseCache } from '../mirror';

/** The signed-in user with the backend's client. Throws when no user is signed in. */
export async function signedIn(): Promise<{ readonly client: SupabaseClient; readonly user: CacheUser }> {
  const { user, account } = getSupabaseCache();
  // Signed in, but the account has not been loaded since the start.
  if (account && !user) throw backendSilentError();
  const client = user && (await backendClient());
  if (!client) throw new FailureError('notAuthenticated');
  return { client, user };
}

interface Written {
  readonly error: { readonly code: string } | null;
}

/**
 * Accepts the answer to an insert of a row that exists already: an earlier attempt may have written it and
 * lost the answer.
 */
export const ignoreDuplicate = <Answer extends Written>(answer: Answer): Answer | undefined =>
  answer.error?.code === '23505' ? undefined : answer;
