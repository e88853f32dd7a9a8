import type { SupabaseClient } from '@supabase/supabase-js';
import { Deadline, throwIfAborted } from '#node/cancellation';
import { FailureError } from '#node/failure';
import { services } from '#node/services';
import { analyticsService } from '../../app/analytics';
import { backendClient, withSupabaseRetry } from '../backend';

/*
 * The host role at the backend. Only one installation has it at a time: a conditional update claims it and returns
 * the row only to the new host, and a release changes the row only if it has not changed since it was read.
 */

const TABLE = 'multihost_servers';
export const ROLE_TIMEOUT_MS = 15_000;
/** An installation counts as gone when it was last seen this much earlier than this one. */
export const SILENT_MS = 35_000;

export type Claim =
  | { readonly outcome: 'granted' }
  /** `isGone`: the user is no longer a member, or the world is no longer shared. */
  | { readonly outcome: 'refused'; readonly isGone: boolean }
  /** No answer. If the request was sent (`isAsked`), this installation may have the role. */
  | { readonly outcome: 'unknown'; readonly isAsked: boolean; readonly error: unknown };

export const refusalOf = ({ isGone }: Claim & { readonly outcome: 'refused' }): FailureError =>
  new FailureError(isGone ? 'notSharedWithYou' : 'hostedElsewhere');

/** Throws unless the role was granted. */
export function confirmGranted(claim: Claim): void {
  if (claim.outcome === 'refused') throw refusalOf(claim);
  if (claim.outcome === 'unknown') throw claim.error;
}

interface Holder {
  readonly host_user_id: string | null;
  /** Null if another version of the application, which does not write it, hosts the world. */
  readonly host_install_id: string | null;
  readonly updated_at: string;
}

interface RequestOptions {
  readonly signal: AbortSignal;
}

export interface ClaimOptions extends Partial<RequestOptions> {
  readonly timeoutMs?: number;
}

interface Installation {
  readonly client: SupabaseClient;
  readonly userId: string;
  readonly installId: string;
}

/** A world, and the account that takes part in hosting it. */
export interface WorldMember {
  readonly cloudServerId: string;
  readonly userId: string;
}

/** Throws unless this user is signed in: the backend would refuse the requests of any other account. */
async function currentInstallation(userId: string): Promise<Installation> {
  const client = await backendClient();
  const session = (await client?.auth.getSession())?.data.session;
  if (!client || !session) throw new FailureError('cloudNeedsSignIn');
  if (session.user.id !== userId) throw new FailureError('copyOfOtherAccount');
  const { installId } = await analyticsService.ensureIdsLoaded();
  return { client, userId, installId };
}

const holderOf = async ({ client }: Installation, cloudServerId: string, options: RequestOptions) => {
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

const isOwn = ({ host_user_id, host_install_id }: Holder, { userId, installId }: Installation): boolean =>
  host_user_id === userId && (host_install_id ?? installId) === installId;

/**
 * Returns true when another installation of the same account has exited without releasing the role. All times come
 * from the backend, so a wrong local clock has no effect.
 */
async function isSilent(
  { client, userId, installId }: Installation,
  holder: Holder,
  options: RequestOptions,
) {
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
  // A newly signed-in installation can claim the role before its first sign of life.
  const last = Math.max(seen.get(holder.host_install_id) ?? 0, Date.parse(holder.updated_at));
  return (seen.get(installId) ?? 0) - last > SILENT_MS;
}

/** Other changes to the row, such as a new server name, make a release or a takeover fail, which is then tried again. */
const MAX_ROW_CHANGES = 10;

/** Returns whether this installation has the host role. */
export async function hasRole({ cloudServerId, userId }: WorldMember, signal: AbortSignal): Promise<boolean> {
  const installation = await currentInstallation(userId);
  const holder = await holderOf(installation, cloudServerId, { signal });
  return holder !== null && isOwn(holder, installation);
}

/** Claims the host role, or confirms that this installation has it. */
export async function claimRole(
  { cloudServerId, userId }: WorldMember,
  action: string, // what other members see: "hosting", for example
  { signal: caller, timeoutMs = ROLE_TIMEOUT_MS }: ClaimOptions = {},
): Promise<Claim> {
  const limit = new Deadline(caller);
  limit.setLimit(timeoutMs);
  const { signal } = limit;
  const options = { signal };
  let isAsked = false;
  try {
    const installation = await currentInstallation(userId);
    isAsked = true;
    const { client, userId: host_user_id, installId: host_install_id } = installation;
    const tryToTake = async (condition: string) => {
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
    if (await tryToTake(`host_user_id.is.null,and(host_user_id.eq.${host_user_id},or(${own}))`)) {
      return { outcome: 'granted' };
    }
    for (let attempt = 1; ; attempt++) {
      const holder = await holderOf(installation, cloudServerId, options);
      const isReplaceable =
        attempt <= MAX_ROW_CHANGES &&
        holder?.host_user_id === host_user_id &&
        (await isSilent(installation, holder, options));
      if (!isReplaceable) return { outcome: 'refused', isGone: !holder };
      // The silent computer may return at this moment, and a repeated request finds this installation as the host.
      const silent = `and(host_install_id.eq.${holder.host_install_id},updated_at.eq."${holder.updated_at}")`;
      const condition = `and(host_user_id.eq.${host_user_id},or(host_install_id.eq.${host_install_id},${silent}))`;
      if (await tryToTake(condition)) return { outcome: 'granted' };
    }
  } catch (error) {
    const isTimeout = signal.aborted && (signal.reason as Error | undefined)?.name === 'TimeoutError';
    if (!isTimeout) throwIfAborted(signal);
    const service = isTimeout && new URL(services().backend.url).host;
    return {
      outcome: 'unknown',
      isAsked,
      error: service ? new FailureError('serviceSilent', { service }) : error,
    };
  } finally {
    limit.end();
  }
}

/**
 * Releases the host role if this installation has it. A request that arrives after a new claim does nothing, because
 * the row's time has changed.
 */
export async function releaseRole(
  { cloudServerId, userId }: WorldMember,
  { timeoutMs }: Pick<ClaimOptions, 'timeoutMs'> = {},
): Promise<void> {
  const limit = new Deadline();
  limit.setLimit(timeoutMs);
  const { signal } = limit;
  const options = { signal };
  try {
    const installation = await currentInstallation(userId);
    for (let attempt = 1; attempt <= MAX_ROW_CHANGES; attempt++) {
      const holder = await holderOf(installation, cloudServerId, options);
      if (!holder || !isOwn(holder, installation)) return;
      const giveBack = () =>
        installation.client
          .from(TABLE)
          .update({ host_user_id: null, host_install_id: null, action: null })
          .match({ id: cloudServerId, host_user_id: installation.userId, updated_at: holder.updated_at })
          .select('id')
          .abortSignal(signal);
      const { data } = await withSupabaseRetry(giveBack, options);
      if (data?.length) return;
    }
  } finally {
    limit.end();
  }
  throw new Error(`The host role of ${cloudServerId} could not be released`);
}

/** Returns whether the user may still host this world. Throws when the backend does not answer. */
export async function isMember(
  { cloudServerId, userId }: WorldMember,
  signal: AbortSignal,
): Promise<boolean> {
  return (await holderOf(await currentInstallation(userId), cloudServerId, { signal })) !== null;
}

/** Returns whether the row names this installation as the host. */
export async function isHeldHere(row: Partial<Holder>): Promise<boolean> {
  if (!row.host_user_id || !row.host_install_id) return false;
  return row.host_install_id === (await analyticsService.ensureIdsLoaded()).installId;
}
