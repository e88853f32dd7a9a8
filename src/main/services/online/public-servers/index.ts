/* The servers that their owners have made public. */
import type { SupabaseClient } from '@supabase/supabase-js';
import { messageOf } from '#node/errors';
import { SERVER_LIST_COLUMNS } from '#shared/rules/server-facts';
import type { CloudServerRow } from '#shared/types/backend-rows';
import type { PublicServer, PublicServersQuery } from '#shared/types/contract/online/social';
import { handlePlain } from '../../../channels';
import { backendSilentError, requireBackendClient, withSupabaseRetry } from '../backend';
import { cleanRow, getSupabaseCache } from '../mirror';
import {
  compareActivity,
  getConditionSets,
  idsIn,
  isJoinable,
  MAX_IDS_PER_REQUEST,
  pageSize,
  type ServerConditions,
} from './search-conditions';

const MAX_OWNERS = 1000;

type NamedUser = { readonly id: string; readonly username: string | null };

/** The regular expression for names that contain a text. In a plain pattern, "*" could not be escaped. */
const containing = (text: string): string => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');

async function findOwners(client: SupabaseClient, text: string): Promise<readonly string[]> {
  try {
    const { data } = await withSupabaseRetry(() =>
      client
        .from('users')
        .select('id,username')
        .regexIMatch('username', containing(text))
        .is('deleted_at', null)
        .limit(MAX_OWNERS)
        .overrideTypes<NamedUser[], { merge: false }>(),
    );
    return (data ?? []).map(({ id }) => id);
  } catch (error) {
    console.warn('[FETCH_PUBLIC_SERVERS] Could not search for owners:', messageOf(error));
    return [];
  }
}

async function readServers(
  client: SupabaseClient,
  { name, owners, ids }: ServerConditions,
  { filters = [], excludeIds }: PublicServersQuery,
  limit: number,
): Promise<readonly CloudServerRow[]> {
  const excluded = idsIn(excludeIds);
  const { data } = await withSupabaseRetry(() => {
    let request = client.from('servers').select(SERVER_LIST_COLUMNS.join(',')).eq('visibility', 'public');
    if (filters.includes('online')) request = request.eq('status', 'online');
    else if (filters.includes('offline')) request = request.neq('status', 'online');
    if (name) request = request.regexIMatch('server_name', containing(name));
    if (owners) request = request.in('owner', owners);
    if (ids) request = request.in('id', ids);
    // Only some excluded servers fit into the request, so more rows are read and the others are removed below.
    if (excluded.length) request = request.notIn('id', excluded.slice(0, MAX_IDS_PER_REQUEST));
    return request
      .order('status', { ascending: false })
      .order('online_player_count', { ascending: false })
      .order('last_online', { ascending: false })
      .limit(limit + Math.max(0, excluded.length - MAX_IDS_PER_REQUEST))
      .overrideTypes<CloudServerRow[], { merge: false }>();
  });
  const seen = new Set(excluded);
  return (data ?? []).map((row) => cleanRow('servers', row)).filter(({ id }) => !seen.has(id));
}

async function addOwnerNames(
  client: SupabaseClient,
  servers: readonly CloudServerRow[],
): Promise<readonly PublicServer[]> {
  const names = new Map(getSupabaseCache().users.map(({ id, username }) => [id, username]));
  const unknown = [...new Set(servers.map(({ owner }) => owner))].filter((id) => !names.get(id));
  for (let from = 0; from < unknown.length; from += MAX_IDS_PER_REQUEST) {
    try {
      const { data } = await withSupabaseRetry(() =>
        client
          .from('users')
          .select('id,username')
          .in('id', unknown.slice(from, from + MAX_IDS_PER_REQUEST))
          .overrideTypes<NamedUser[], { merge: false }>(),
      );
      for (const { id, username } of data ?? []) names.set(id, username);
    } catch (error) {
      console.warn('[FETCH_PUBLIC_SERVERS] Could not look up owners:', messageOf(error));
      break;
    }
  }
  return servers.map((server) => ({ ...server, owner_username: names.get(server.owner) || null }));
}

/** Throws if the window cannot know yet which friends or pinned servers the user has. */
function checkListsAreKnown({ filters = [] }: PublicServersQuery): void {
  const { account, user, complete = [], isOutOfReach } = getSupabaseCache();
  if (!account || !isOutOfReach) return;
  const isUnknown =
    (filters.includes('friends') && !complete.includes('friends')) ||
    (filters.includes('favorited') && !user);
  if (isUnknown) throw backendSilentError();
}

/** Returns one page. To get the next page, the caller excludes the servers that it has. */
async function fetchPublicServers(query: PublicServersQuery = {}): Promise<readonly PublicServer[]> {
  const { search, filters = [], limit } = query;
  const client = await requireBackendClient();
  checkListsAreKnown(query);
  if (filters.includes('online') && filters.includes('offline')) return [];
  const size = pageSize(limit);
  const conditionSets = getConditionSets(query, search ? await findOwners(client, search) : []);
  const answers = await Promise.all(
    conditionSets.map((conditions) => readServers(client, conditions, query, size)),
  );
  const servers = new Map(answers.flat().map((server) => [server.id, server]));
  const page = [...servers.values()].sort(compareActivity).slice(0, size);
  return addOwnerNames(client, [...page.filter(isJoinable), ...page.filter((server) => !isJoinable(server))]);
}

export function registerPublicServersHandlers(): void {
  handlePlain('FETCH_PUBLIC_SERVERS', async (_event, query) => ({ data: await fetchPublicServers(query) }));
}
