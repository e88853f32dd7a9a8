import type { SupabaseClient } from '@supabase/supabase-js';
import { throwIfAborted } from '#node/cancellation';
import { FailureError } from '#node/failure';
import { services } from '#node/services';
import { analyticsService } from '../../app/analytics';
import { backendClient, withSupabaseRetry } from '../backend';

/*
 * The role of the host at the backend. One installation has it at a time: it is taken by one conditional update, which
 * returns the row to whoever has it then, and given back by one that changes nothing but what it has just read.
 */

const TABLE = 'multihost_servers';
/** Of whoever waits as long as it takes. */
const NEVER = new AbortController().signal;
/** An installation that was silent for so much longer than this one is gone. */
export const SILENT_MS = 35_000;

export type Claim =
  | { readonly is: 'ours' }
  /** `isGone`: the user is no member of this world any more, or it is shared no longer. */
  | { readonly is: 'refused'; readonly isGone: boolean }
  /** No answer. The role may be ours if the backend was asked at all. */
  | { readonly is: 'unknown'; readonly isAsked: boolean; readonly error: unknown };

interface Holder {
  readonly host_user_id: string | null;
  readonly host_install_id: string | null;
  readonly updated_at: string;
}

interface Limit {
  readonly signal: AbortSignal;
}

interface Asker {
  readonly client: SupabaseClient;
  readonly userId: string;
  readonly installId: string;
}

/** Whose copy of which world takes part. */
export interface Candidate {
  readonly cloudServerId: string;
  readonly userId: string;
}

/** The user behind the requests of this moment must be this one: anybody else, and nobody, would only see refusals. */
async function asker(userId: string): Promise<Asker> {
  const client = await backendClient();
  const session = (await client?.auth.getSession())?.data.session;
  if (!client || !session) throw new FailureError('cloudNeedsSignIn');
  if (session.user.id !== userId) throw new FailureError('copyOfOtherAccount');
  const { installId } = await analyticsService.ensureIdsLoaded();
  return { client, userId, installId };
}

const holderOf = async ({ client }: Asker, cloudServerId: string, options: Limit) => {
  const columns = 'host_user_id,host_install_id,updated_at';
  const read = () =>
    client
      .from(TABLE)
      .select(columns)
      .eq('id', cloudServerId)
      .abortSignal(options.signal)
      .maybeSingle<Holder>();
  return (await withSupabaseRetry(read, options)).data;
};

const isOwn = ({ host_user_id, host_install_id }: Holder, { userId, installId }: Asker): boolean =>
  host_user_id === userId && (host_install_id ?? installId) === installId;

/**
 * Whether another installation of the same account has ended without giving the role back. The backend has written all
 * these times, so that a wrong clock here does no harm.
 */
async function isSilent({ client, userId, installId }: Asker, holder: Holder, options: Limit) {
  const { data } = await withSupabaseRetry(
    () =>
      client
        .from('user_instances')
        .select('install_id,last_seen')
        .eq('user_id', userId)
        .abortSignal(options.signal),
    options,
  );
  const seen = new Map((data ?? []).map(({ install_id, last_seen }) => [install_id, Date.parse(last_seen)]));
  // One that has just signed in takes the role before it is heard of.
  const last = Math.max(seen.get(holder.host_install_id) ?? 0, Date.parse(holder.updated_at));
  return (seen.get(installId) ?? 0) - last > SILENT_MS;
}

/** Whether this installation still has the role. Changes nothing. */
export async function hasRole({ cloudServerId, userId }: Candidate, signal: AbortSignal): Promise<boolean> {
  const me = await asker(userId);
  const holder = await holderOf(me, cloudServerId, { signal });
  return holder !== null && isOwn(holder, me);
}

/** Takes the role, or says once more that this installation has it. */
export async function claimRole(
  { cloudServerId, userId }: Candidate,
  action: string,
  signal: AbortSignal = NEVER,
): Promise<Claim> {
  const options = { signal };
  let isAsked = false;
  try {
    const me = await asker(userId);
    isAsked = true;
    const { client, userId: host_user_id, installId: host_install_id } = me;
    const take = async (condition: string) => {
      const update = () =>
        client
          .from(TABLE)
          .update({ host_user_id, host_install_id, action })
          .eq('id', cloudServerId)
          .or(condition)
          .select('id')
          .abortSignal(signal);
      return Boolean((await withSupabaseRetry(update, options)).data?.length);
    };
    const own = `host_install_id.is.null,host_install_id.eq.${host_install_id}`;
    if (await take(`host_user_id.is.null,and(host_user_id.eq.${host_user_id},or(${own}))`)) {
      return { is: 'ours' };
    }
    const holder = await holderOf(me, cloudServerId, options);
    if (holder?.host_user_id === host_user_id && (await isSilent(me, holder, options))) {
      const silent = `and(host_user_id.eq.${host_user_id},host_install_id.eq.${holder.host_install_id})`;
      if (await take(silent)) return { is: 'ours' };
    }
    return { is: 'refused', isGone: !holder };
  } catch (error) {
    const isTimeout = signal.aborted && (signal.reason as Error | undefined)?.name === 'TimeoutError';
    if (!isTimeout) throwIfAborted(signal);
    const service = isTimeout && new URL(services().backend.url).host;
    return {
      is: 'unknown',
      isAsked,
      error: service ? new FailureError('serviceSilent', { service }) : error,
    };
  }
}

/** Others write to this row too, such as a new name of the server. */
const MOST_ATTEMPTS = 10;

/**
 * Lets others host, if this installation has the role. A request that arrives late, when the role was taken again, finds
 * another time in the row and does nothing.
 */
export async function releaseRole(
  { cloudServerId, userId }: Candidate,
  signal: AbortSignal = NEVER,
): Promise<void> {
  const options = { signal };
  const me = await asker(userId);
  for (let attempt = 1; attempt <= MOST_ATTEMPTS; attempt++) {
    const holder = await holderOf(me, cloudServerId, options);
    if (!holder || !isOwn(holder, me)) return;
    const giveBack = () =>
      me.client
        .from(TABLE)
        .update({ host_user_id: null, host_install_id: null, action: null })
        .match({ id: cloudServerId, host_user_id: me.userId, updated_at: holder.updated_at })
        .select('id')
        .abortSignal(signal);
    const { data } = await withSupabaseRetry(giveBack, options);
    if (data?.length) return;
  }
  throw new Error(`The role of the host of ${cloudServerId} could not be given back`);
}

/** Whether the user may still host this world, whoever does now. Fails when nobody can tell. */
export async function isMember({ cloudServerId, userId }: Candidate, signal: AbortSignal): Promise<boolean> {
  return (await holderOf(await asker(userId), cloudServerId, { signal })) !== null;
}

/** Whether a row of the backend says that this installation hosts. */
export async function isHeldHere(row: Partial<Holder>): Promise<boolean> {
  if (!row.host_user_id || !row.host_install_id) return false;
  return row.host_install_id === (await analyticsService.ensureIdsLoaded()).installId;
}
