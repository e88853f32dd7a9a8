import { messageOf } from '#node/errors';
import { computeDelayMs } from '#node/retry';
import { SERVER_LIST_COLUMNS } from '#shared/rules/server-facts';
import type { NotificationRow } from '#shared/types/backend-rows';
import type { BackendRow } from '#shared/types/contract/online/data';
import { waitForBackend } from '../backend';
import type { RowChange } from './changes';
import { KINDS, type MirroredTable } from './kinds';
import { runQuery } from './queries';
import { fetchSupabaseWithCache } from './reading';
import {
  createAccountCheck,
  getSupabaseCache,
  mergeFetchedDataIntoCache,
  onRowChange,
  updateTableCache,
} from './state';

const RETRY = { initialDelayMs: 1000, maxDelayMs: 5 * 60_000, backoffStrategy: 'exponential' } as const;

/** Collects ids and looks them up together. Ids that are added meanwhile go into the next request. */
class BatchLookup {
  #wanted = new Set<string>();
  #running: Promise<void> | undefined;
  #failures = 0;

  constructor(
    private readonly what: string,
    private readonly read: (ids: readonly string[]) => Promise<unknown>,
  ) {}

  add(ids: Iterable<string>): void {
    for (const id of ids) this.#wanted.add(id);
    if (!this.#running && this.#wanted.size) this.#running = this.#run();
  }

  /** Resolves when no lookup is running. */
  idle = async (): Promise<void> => {
    while (this.#running) await this.#running;
  };

  async #run(): Promise<void> {
    await Promise.resolve(); // other callers of this moment can still add their ids
    while (this.#wanted.size) {
      const isSameAccount = createAccountCheck();
      const ids = [...this.#wanted];
      this.#wanted = new Set();
      try {
        await this.read(ids);
        this.#failures = 0;
      } catch (error) {
        if (!isSameAccount()) continue;
        console.warn(`[supabaseCache] Could not load ${this.what}:`, messageOf(error));
        void waitForBackend(computeDelayMs(++this.#failures, RETRY)).then(
          () => isSameAccount() && this.add(ids),
        );
      }
    }
    this.#running = undefined;
  }
}

const profiles = new BatchLookup('profiles', async (ids) => {
  const { fetchedEntries } = await fetchSupabaseWithCache({
    query: {
      table: 'users',
      select: ['id', 'username', 'profile_icon', 'status', 'deleted_at'],
      filters: [{ column: 'id', operator: 'in', value: ids }],
    },
  });
  const fetchedIds = new Set(fetchedEntries.map(({ id }) => id));
  const gone = ids.filter((id) => !fetchedIds.has(id));
  mergeFetchedDataIntoCache(
    'users',
    gone.map((id) => ({ id, ...KINDS.users.remains })),
  );
});

/** Resolves when the profiles of all users in the current rows are loaded. */
export const profilesLoaded = profiles.idle;

/** Loads the profiles of users that rows refer to, because the window shows names and pictures. */
function loadProfiles(columns: readonly string[], changes: readonly RowChange[]): void {
  const loadedIds = new Set(
    getSupabaseCache().users.flatMap(({ id, profile_icon }) => (profile_icon === undefined ? [] : id)),
  );
  const ids = changes.flatMap(({ new: row }) => columns.map((column) => row?.[column]));
  profiles.add(ids.filter((id): id is string => typeof id === 'string' && !loadedIds.has(id)));
}

const serverOf = ({ meta_data, server_id }: NotificationRow): string | undefined =>
  meta_data?.server_id ?? server_id ?? undefined;

/** Loads the name of an invitation's server, whose full row the invited user may not read yet. */
const serverNames = new BatchLookup('names of servers', async (ids) => {
  const isSameAccount = createAccountCheck();
  const filters = [{ column: 'id', operator: 'in', value: ids }] as const;
  const rows = await runQuery({ table: 'server_names', select: ['id', 'server_name'], filters });
  if (!isSameAccount()) return;
  const names = new Map(rows.map(({ id, server_name }) => [id, server_name]));
  for (const notification of getSupabaseCache().notifications) {
    const _server_name = names.get(serverOf(notification));
    if (_server_name) updateTableCache('notifications', 'UPDATE', { new: { ...notification, _server_name } });
  }
});

function loadServerNames(): void {
  const unnamed = getSupabaseCache().notifications.filter(({ _server_name }) => !_server_name);
  serverNames.add(unnamed.flatMap((notification) => serverOf(notification) ?? []));
}

const newlyVisibleServers = new BatchLookup('servers that the user can see now', async (ids) => {
  const read = (table: MirroredTable, column: string, select?: readonly string[]) =>
    fetchSupabaseWithCache({ query: { table, select, filters: [{ column, operator: 'in', value: ids }] } });
  // The other members are needed too: one is the owner, and one may be hosting the world.
  await Promise.all([
    read('servers', 'id', SERVER_LIST_COLUMNS),
    read('multihost_servers', 'id'),
    read('multihost_server_users', 'server_id'),
  ]);
});

/**
 * When the user gains or loses access to a server, other rows become visible or hidden, but the backend
 * reports no change for them.
 */
function followAccess(changes: readonly RowChange[]): void {
  const userId = getSupabaseCache().user?.id;
  for (const { new: access, old: former } of changes) {
    if (!access && former?.user_id === userId) removeWorldRows(former?.server_id);
    // A guest who becomes a member can see the shared world.
    if (access?.user_id === userId && access?.role !== former?.role)
      newlyVisibleServers.add([String(access?.server_id)]);
  }
}

function removeWorldRows(serverId: unknown): void {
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

/** Starts to load the profiles and names that mirrored rows refer to. */
export function loadReferencedRows(): void {
  for (const [table, { people }] of Object.entries(KINDS)) {
    if (people) onRowChange(table, (changes) => loadProfiles(people, changes));
  }
  onRowChange('notifications', loadServerNames);
  onRowChange('multihost_server_users', followAccess);
}

/**
 * Escapes a text for a pattern of the backend. "*" cannot be escaped and becomes a wildcard for one
 * character, so callers must compare the results again.
 */
const escapeForPattern = (text: string): string => text.replace(/[\\%_]/g, '\\$&').replaceAll('*', '_');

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

/** Asks the backend for a user by name, ignoring case. Throws when the backend does not answer. */
export async function lookUpUser(name: string): Promise<NamedUser | null> {
  if (!name) return null;
  const filters = [{ column: 'username', operator: 'ilike', value: escapeForPattern(name) }] as const;
  // Deleted accounts keep their rows for a while, and their names may be in use again.
  const query = { table: 'users', select: ['id', 'username', 'deleted_at'], filters };
  const { fetchedEntries } = await fetchSupabaseWithCache({ query });
  const users = fetchedEntries.filter(({ username }) => isNamed(name, username));
  return users.length === 1 && users[0] ? namedUser(users[0]) : null;
}
