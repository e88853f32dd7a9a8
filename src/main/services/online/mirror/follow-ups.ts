import { messageOf } from '#node/errors';
import { computeDelayMs } from '#node/retry';
import { SERVER_FACTS } from '#shared/rules/server-facts';
import type { NotificationRow } from '#shared/types/backend-rows';
import type { BackendRow } from '#shared/types/contract/online/data';
import { waitForBackend } from '../backend';
import type { RowChange } from './changes';
import { KINDS, type MirroredTable } from './kinds';
import { runQuery } from './queries';
import { fetchSupabaseWithCache } from './reading';
import {
  getSupabaseCache,
  mergeFetchedDataIntoCache,
  onRowChange,
  sameAccount,
  updateTableCache,
} from './state';

const RETRY = { initialDelayMs: 1000, maxDelayMs: 5 * 60_000, backoffStrategy: 'exponential' } as const;

/** Collects ids and looks up all that came together, then all that came meanwhile. */
class LookUp {
  #wanted = new Set<string>();
  #running: Promise<void> | undefined;
  #failures = 0;

  constructor(
    private readonly what: string,
    private readonly read: (ids: readonly string[]) => Promise<unknown>,
  ) {}

  want(ids: Iterable<string>): void {
    for (const id of ids) this.#wanted.add(id);
    if (!this.#running && this.#wanted.size) this.#running = this.#run();
  }

  /** Answers when nothing is being looked up any more. */
  idle = async (): Promise<void> => {
    while (this.#running) await this.#running;
  };

  async #run(): Promise<void> {
    const isSameAccount = sameAccount();
    await Promise.resolve();
    while (this.#wanted.size) {
      const ids = [...this.#wanted];
      this.#wanted = new Set();
      try {
        await this.read(ids);
        this.#failures = 0;
      } catch (error) {
        if (!isSameAccount()) continue;
        console.warn(`[supabaseCache] ${this.what} not found:`, messageOf(error));
        void waitForBackend(computeDelayMs(++this.#failures, RETRY)).then(
          () => isSameAccount() && this.want(ids),
        );
      }
    }
    this.#running = undefined;
  }
}

const profiles = new LookUp('Profiles', async (ids) => {
  const { fetchedEntries } = await fetchSupabaseWithCache({
    query: {
      table: 'users',
      select: ['id', 'username', 'profile_icon', 'status', 'deleted_at'],
      filters: [{ column: 'id', operator: 'in', value: ids }],
    },
  });
  const found = new Set(fetchedEntries.map(({ id }) => id));
  const gone = ids.filter((id) => !found.has(id));
  mergeFetchedDataIntoCache(
    'users',
    gone.map((id) => ({ id, ...KINDS.users.remains })),
  );
});

/** Answers when the profiles are there that the rows of this moment refer to. */
export const profilesKnown = profiles.idle;

/** Rows refer to users by their ids; the window shows names and pictures. */
function findPeople(columns: readonly string[], changes: readonly RowChange[]): void {
  const known = new Set(
    getSupabaseCache().users.flatMap(({ id, profile_icon }) => (profile_icon === undefined ? [] : id)),
  );
  const ids = changes.flatMap(({ new: row }) => columns.map((column) => row?.[column]));
  profiles.want(ids.filter((id): id is string => typeof id === 'string' && !known.has(id)));
}

const serverOf = ({ meta_data, server_id }: NotificationRow): string | undefined =>
  meta_data?.server_id ?? server_id ?? undefined;

/** The server of an invitation may not be open to its receiver yet; its name is. */
const serverNames = new LookUp('Names of servers', async (ids) => {
  const isSameAccount = sameAccount();
  const filters = [{ column: 'id', operator: 'in', value: ids }] as const;
  const rows = await runQuery({ table: 'server_names', select: ['id', 'server_name'], filters });
  if (!isSameAccount()) return;
  const names = new Map(rows.map(({ id, server_name }) => [id, server_name]));
  for (const notification of getSupabaseCache().notifications) {
    const _server_name = names.get(serverOf(notification));
    if (_server_name) updateTableCache('notifications', 'UPDATE', { new: { ...notification, _server_name } });
  }
});

function nameServers(): void {
  const unnamed = getSupabaseCache().notifications.filter(({ _server_name }) => !_server_name);
  serverNames.want(unnamed.flatMap((notification) => serverOf(notification) ?? []));
}

const openedServers = new LookUp('Servers that have been opened to the user', async (ids) => {
  const read = (table: MirroredTable, column: string, select?: readonly string[]) =>
    fetchSupabaseWithCache({ query: { table, select, filters: [{ column, operator: 'in', value: ids }] } });
  // The other members, too: one of them is the owner, and one may be playing.
  await Promise.all([
    read('servers', 'id', SERVER_FACTS),
    read('multihost_servers', 'id'),
    read('multihost_server_users', 'server_id'),
  ]);
});

/** Whoever gets access to a server, or loses it, sees other rows from then on, of which no change tells. */
function followAccess(changes: readonly RowChange[]): void {
  const userId = getSupabaseCache().user?.id;
  for (const { eventType, new: gained, old: lost } of changes) {
    if (eventType === 'DELETE' && lost?.user_id === userId) closeWorld(lost?.server_id);
    if (eventType === 'INSERT' && gained?.user_id === userId) openedServers.want([String(gained?.server_id)]);
  }
}

function closeWorld(serverId: unknown): void {
  const { multihost_servers, backups } = getSupabaseCache();
  const drop = (table: MirroredTable, rows: readonly { readonly id: string }[]) => {
    for (const { id } of rows) updateTableCache(table, 'DELETE', { old: { id } });
  };
  drop(
    'multihost_servers',
    multihost_servers.filter(({ id }) => id === serverId),
  );
  drop(
    'backups',
    backups.filter(({ server_id }) => server_id === serverId),
  );
}

/** Begins to look up what mirrored rows refer to. */
export function completeRows(): void {
  for (const [table, { people }] of Object.entries(KINDS)) {
    if (people) onRowChange(table, (changes) => findPeople(people, changes));
  }
  onRowChange('notifications', nameServers);
  onRowChange('multihost_server_users', followAccess);
}

/**
 * A text as part of a pattern of the backend, where it stands for itself. Only "*" cannot: it passes for any character, so
 * that whoever reads has to compare once more.
 */
export const asPattern = (text: string): string => text.replace(/[\\%_]/g, '\\$&').replaceAll('*', '_');

interface NamedUser {
  readonly id: string;
  readonly username: string;
}

const isNamed = (name: string, username: unknown): boolean =>
  typeof username === 'string' && username.toLowerCase() === name.toLowerCase();

const namedUser = ({ id, username }: BackendRow): NamedUser => ({
  id: String(id),
  username: String(username),
});

/** Asks the backend for the user of this name, in whatever letter case it is written. Fails when nobody answers. */
export async function lookUpUser(name: string): Promise<NamedUser | null> {
  if (!name) return null;
  const filters = [{ column: 'username', operator: 'ilike', value: asPattern(name) }] as const;
  // Deleted accounts keep their rows for a while, and others may have their names by now.
  const query = { table: 'users', select: ['id', 'username', 'deleted_at'], filters };
  const { fetchedEntries } = await fetchSupabaseWithCache({ query });
  const found = fetchedEntries.filter(({ username }) => isNamed(name, username));
  return found.length === 1 && found[0] ? namedUser(found[0]) : null;
}

/** The user of this name, in whatever letter case it is written; null when there is none or nobody answers. */
export async function getUserMapping(name: string): Promise<NamedUser | null> {
  const known = getSupabaseCache().users.find(({ username }) => isNamed(name, username));
  if (known) return namedUser({ ...known });
  try {
    return await lookUpUser(name);
  } catch (error) {
    console.warn('[supabaseCache] A user was not looked up:', messageOf(error));
    return null;
  }
}
