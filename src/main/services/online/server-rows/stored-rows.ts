import type { SupabaseClient } from '@supabase/supabase-js';
import { inGroups } from '#node/map-concurrently';
import { isWrittenForUsers, readAllPages, withSupabaseRetry } from '../backend';
import { listChanges, type PlayerListRow, type Players } from './player-lists';
import { COLUMNS, type KnownColumns } from './rows';

export const LISTS = ['server_whitelist', 'server_banlist'] as const;
export type ListTable = (typeof LISTS)[number];

/** More ids or names do not fit into the address of a request. */
const MAX_PER_REQUEST = 100;

const NO_PLAYERS: Players = new Map();

/** The user's server rows at the backend: read once, and updated in memory with each change. */
export class StoredRows {
  readonly #lists: Record<ListTable, Map<string, Players>> = {
    server_whitelist: new Map(),
    server_banlist: new Map(),
  };

  private constructor(
    private readonly client: SupabaseClient,
    private readonly userId: string,
    private readonly columns: Map<string, KnownColumns>,
  ) {}

  static async read(client: SupabaseClient, userId: string): Promise<StoredRows> {
    const serverRows = await readAllPages<KnownColumns & { readonly id: string }>((from, to) =>
      client
        .from('servers')
        .select(['id', ...COLUMNS].join(','))
        .eq('owner', userId)
        .order('id')
        .range(from, to),
    );
    const rows = new StoredRows(
      client,
      userId,
      new Map(serverRows.map(({ id, ...columns }) => [id, columns])),
    );
    await Promise.all(LISTS.map((table) => rows.#readLists(table)));
    return rows;
  }

  async #readLists(table: ListTable): Promise<void> {
    for (const ids of inGroups([...this.columns.keys()], MAX_PER_REQUEST)) {
      const listRows = await readAllPages<PlayerListRow>((from, to) =>
        this.client
          .from(table)
          .select('server_id,minecraft_username,minecraft_id')
          .in('server_id', ids)
          .order('server_id')
          .order('minecraft_username')
          .range(from, to),
      );
      for (const { server_id, minecraft_username, minecraft_id } of listRows) {
        const players = new Map(this.listOf(table, server_id)).set(minecraft_username, minecraft_id);
        this.#lists[table].set(server_id, players);
      }
    }
  }

  /** Undefined for a server that the user does not own. */
  columnsOf = (id: string): KnownColumns | undefined => this.columns.get(id);
  private readonly listOf = (table: ListTable, id: string): Players =>
    this.#lists[table].get(id) ?? NO_PLAYERS;

  /** Marks columns as already stored at the backend, so that they are not written. */
  markAsStored(id: string, columns: KnownColumns): void {
    this.columns.set(id, { ...this.columns.get(id), ...columns });
  }

  /** Inserts a row. May be repeated when an answer was lost. */
  async insert(id: string, columns: KnownColumns): Promise<void> {
    const row = { id, owner: this.userId, ...columns };
    await withSupabaseRetry(() => this.client.from('servers').upsert(row, { onConflict: 'id' }));
    this.columns.set(id, columns);
  }

  async update(id: string, changes: KnownColumns): Promise<void> {
    const { data } = await withSupabaseRetry(() =>
      this.client.from('servers').update(changes).eq('id', id).eq('owner', this.userId).select('id'),
    );
    if (data?.length) this.columns.set(id, { ...this.columns.get(id), ...changes });
    else this.columns.delete(id);
  }

  /**
   * Changes another owner's row while this computer hosts the world. Returns false if the backend says that
   * it does not.
   */
  async updateHosted(id: string, changes: KnownColumns): Promise<boolean> {
    const { data } = await withSupabaseRetry(() =>
      this.client.from('servers').update(changes).eq('id', id).select('id'),
    );
    return Boolean(data?.length);
  }

  /**
   * Adds new players before removing others, so that no player who stays is missing in between. A full list takes new
   * players only after the removal.
   */
  async updateList(table: ListTable, id: string, players: Players): Promise<void> {
    const { added, removed } = listChanges(id, this.listOf(table, id), players);
    const add = async () => {
      const onConflict = 'server_id,minecraft_username';
      if (added.length) {
        await withSupabaseRetry(() => this.client.from(table).upsert([...added], { onConflict }));
      }
    };
    const isFull = await add().then(
      () => false,
      (error) => {
        if (isWrittenForUsers(error) && removed.length) return true;
        throw error;
      },
    );
    for (const names of inGroups(removed, MAX_PER_REQUEST)) {
      await withSupabaseRetry(() =>
        this.client.from(table).delete().eq('server_id', id).in('minecraft_username', names),
      );
    }
    if (isFull) await add();
    this.#lists[table].set(id, players);
  }

  /**
   * Deletes the rows among `ids` that the user owns, and returns their ids. Rows of shared servers are
   * kept, because their groups would lose the world.
   */
  async delete(ids: readonly string[]): Promise<readonly string[]> {
    const own = ids.filter((id) => this.columns.has(id));
    for (const some of inGroups(own, MAX_PER_REQUEST)) {
      const { data } = await withSupabaseRetry(() =>
        this.client.from('multihost_servers').select('id').in('id', some),
      );
      const shared = new Set(data?.map(({ id }) => id));
      const alone = some.filter((id) => !shared.has(id));
      if (alone.length === 0) continue;
      await withSupabaseRetry(() =>
        this.client.from('servers').delete().in('id', alone).eq('owner', this.userId),
      );
      for (const id of alone) this.columns.delete(id);
    }
    return own;
  }
}
