import { randomUUID } from 'node:crypto';
import type { SupabaseClient } from '@supabase/supabase-js';
import { throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { createLimiter } from '#node/limiter';
import { SerialQueue } from '#node/serial-queue';
import { editionOf, PLAYER_FILES } from '#shared/rules/server-kinds';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { StoredServer } from '#shared/types/server-record';
import { analyticsService } from '../../app/analytics';
import { sendToRenderer } from '../../app/broadcast';
import { hasOwnAddress } from '../../network/tunnels';
import { getServerListSnapshot, isServerListComplete, updateServerInList } from '../../servers/list';
import {
  getCachedServerStatus,
  getRunningGame,
  getSnapshotRawText,
  withRunningGameFields,
} from '../../servers/live';
import { getCachedServerProperties, refreshServerProperties } from '../../servers/properties';
import { backendClient, isWrittenForUsers, withSupabaseRetry } from '../backend';
import { contentFilter } from '../content-filter';
import { findColumnsChangedElsewhere } from './changed-elsewhere';
import { type Players, playersIn } from './player-lists';
import { changedColumns, type KnownColumns, onlyHosting, rowOf, withoutHosting } from './rows';
import { markRowForDeletion, readRowsToDelete, unmarkRows } from './rows-to-delete';
import { LISTS, type ListTable, StoredRows } from './stored-rows';

/** Waits for further changes, such as several players who join in a row, and writes them together. */
const WRITE_DELAY_MS = 500;
const RETRY_MS = 60_000;
const MAX_PARALLEL = 4;

interface ServerState {
  readonly server: StoredServer;
  readonly row: KnownColumns;
  /** Undefined while a list cannot be read. */
  readonly lists: Readonly<Record<ListTable, Players | undefined>>;
}

/** Settings that the game reads only at its start. */
const APPLIED_AT_START = ['online-mode', 'max-players', 'white-list', 'allow-list'] as const;

/** The settings that apply to the running server, or to its next start. */
export function getCurrentSettings(serverId: string) {
  const saved = getCachedServerProperties(serverId);
  const started = getRunningGame(serverId)?.properties;
  return started
    ? { ...saved, ...Object.fromEntries(APPLIED_AT_START.map((key) => [key, started[key]])) }
    : saved;
}

async function readServerState(server: StoredServer, installId: string): Promise<ServerState> {
  const { id, name, serverType, serverPath } = server;
  if (serverPath && !getCachedServerProperties(id)) await refreshServerProperties({ id, serverPath });
  const row = rowOf({
    server: {
      ...withRunningGameFields(server),
      server_url: hasOwnAddress(server) ? server.server_url : undefined,
    },
    shownName: contentFilter.sanitizeServerName(name),
    installId,
    live: getCachedServerStatus(id),
    properties: getCurrentSettings(id),
  });
  const listIn = (file: string) => playersIn(getSnapshotRawText(id, file));
  const listed = listIn(PLAYER_FILES[editionOf(serverType)].whitelist);
  // The whitelist of the Java edition never keeps operators out.
  const operators = editionOf(serverType) === 'bedrock' ? undefined : listIn('ops.json');
  const lists = {
    server_whitelist: listed && new Map([...(operators ?? []), ...listed]),
    server_banlist: listIn('banned-players.json'),
  };
  return { server, row, lists };
}

/**
 * Keeps the rows through which other users see this computer's servers up to date, for one account. Writes
 * only changes, and retries after failures.
 */
export class ServerRows {
  readonly #queue = new SerialQueue();
  readonly #limit = createLimiter(MAX_PARALLEL);
  /** New row ids by server, so that a retry does not create a second row. */
  readonly #newIds = new Map<string, string>();
  /** The last written columns of the servers that run here, by row id. Other members may change the rows later. */
  readonly #hosted = new Map<string, KnownColumns>();
  /** Kept after the server has stopped: writing the same mods again could undo a newer change of another member. */
  readonly #hostedMods = new Map<string, string | undefined>();
  /** The rows of shared worlds, which other members may change. */
  #shared: ReadonlySet<string | undefined> = new Set();
  /** The failures that the user was told, by server. */
  readonly #toldFailures = new Map<string, string>();
  #rows: StoredRows | undefined;
  /** The state at the last complete write, as text. */
  #writtenState = '';
  #timer: NodeJS.Timeout | undefined;

  constructor(
    private readonly userId: string,
    private readonly signal: AbortSignal,
  ) {
    signal.addEventListener('abort', () => clearTimeout(this.#timer), { once: true });
  }

  /** Call when a server may have changed. */
  readonly changed = (): void => this.#writeIn(WRITE_DELAY_MS);

  /** Call when the backend may have changed rows itself, which it does after a pause in heartbeats. */
  readonly reload = async (): Promise<void> => {
    await this.#queue.run(async () => {
      this.#rows = undefined;
      this.#writtenState = '';
      for (const id of this.#hosted.keys()) this.#hosted.set(id, {});
    });
    this.changed();
  };

  /** Writes all pending changes. Resolves when they are written, or when that has failed. */
  readonly write = (): Promise<void> => {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    return this.#queue.run(async () => {
      if (this.signal.aborted) return;
      try {
        await this.#write();
      } catch (error) {
        if (this.signal.aborted) return;
        console.warn('[localServersSync] Sync failed:', messageOf(error));
        this.#writeIn(RETRY_MS);
      }
    });
  };

  #writeIn(ms: number): void {
    if (!this.signal.aborted) this.#timer ??= setTimeout(this.write, ms).unref();
  }

  async #write(): Promise<void> {
    const client = await backendClient();
    if (!client) return;
    const { installId } = await analyticsService.ensureIdsLoaded();
    const named = getServerListSnapshot().filter(({ id, name }) => id && name);
    const states = await Promise.all(named.map((server) => readServerState(server, installId)));
    const toDelete = await this.#readRowsToDelete();
    const currentState = JSON.stringify([states, toDelete], (_key, value) =>
      value instanceof Map ? [...value] : value,
    );
    if (currentState === this.#writtenState) return;

    const shared = new Set(
      states.flatMap(({ server }) => (server.supabaseUserId ? server.supabaseLocalServerId : [])),
    );
    // The last host may have left another address in the row.
    if ([...this.#shared].some((id) => !shared.has(id))) this.#rows = undefined;
    this.#shared = shared;
    this.#rows ??= await this.#read(client, states);
    const rows = this.#rows;
    const failures: unknown[] = [];
    const writeServer = async (state: ServerState) => {
      try {
        throwIfAborted(this.signal);
        await this.#writeServer(state, rows, client, installId);
        this.#toldFailures.delete(state.server.id);
      } catch (error) {
        failures.push(error);
        this.#tellRefusal(state.server, error);
      }
    };
    await Promise.all(states.map((state) => this.#limit(() => writeServer(state))));
    throwIfAborted(this.signal);
    await unmarkRows(await rows.delete(toDelete));
    if (failures.length) throw failures[0];
    this.#writtenState = currentState;
  }

  /**
   * Loads the rows. Columns that another computer has changed count as stored, so that this computer does not write its
   * older values. Otherwise an older version of the game could open the world.
   */
  async #read(client: SupabaseClient, states: readonly ServerState[]): Promise<StoredRows> {
    const rows = await StoredRows.read(client, this.userId);
    for (const { server, row } of states) {
      const { id, supabaseLocalServerId: cloudServerId, supabaseUserId } = server;
      const storedColumns = cloudServerId && supabaseUserId ? rows.columnsOf(cloudServerId) : undefined;
      if (!cloudServerId || !storedColumns) continue;
      const changed = await findColumnsChangedElsewhere(id, storedColumns);
      rows.markAsStored(cloudServerId, Object.fromEntries(changed.map((column) => [column, row[column]])));
    }
    return rows;
  }

  /** Tells the user about a limit of the account, because only the user can free some of it. */
  #tellRefusal({ id, name = '' }: StoredServer, error: unknown): void {
    if (!isWrittenForUsers(error) || this.#toldFailures.get(id) === error.failure.code) return;
    this.#toldFailures.set(id, error.failure.code);
    sendToRenderer(IPC_CHANNELS.SERVER_NOT_PUBLISHED, { serverName: name, failure: error.failure });
  }

  /** A row is also marked while it is created. If its server is in the list, the row is kept and loses the mark. */
  async #readRowsToDelete(): Promise<readonly string[]> {
    if (!isServerListComplete()) return [];
    const used = new Set(getServerListSnapshot().map(({ supabaseLocalServerId }) => supabaseLocalServerId));
    const marked = await readRowsToDelete();
    const stillUsed = marked.filter((id) => used.has(id));
    return stillUsed.length ? unmarkRows(stillUsed) : marked;
  }

  async #writeServer(
    { server, row, lists }: ServerState,
    rows: StoredRows,
    client: SupabaseClient,
    installId: string,
  ) {
    // This copy of a shared server has no files and settings of its own yet.
    if (server.multihostSetupPending) return;
    const cloudServerId = server.supabaseLocalServerId ?? (await this.#insertRow(server, row, rows));
    const storedColumns = rows.columnsOf(cloudServerId);
    if (!storedColumns) return this.#writeHostedRow(server, row, cloudServerId, rows); // owned by another user, or deleted elsewhere
    const isOnline = row.status === 'online';
    // Another member may have hosted the world since the row was read, and changed it.
    const stored = isOnline
      ? { ...withoutHosting(storedColumns), ...this.#hosted.get(cloudServerId) }
      : storedColumns;
    let changes = changedColumns(stored, row, new Date());
    if (changes && server.supabaseUserId && !isOnline) {
      const isElsewhere = await isHostedElsewhere(client, cloudServerId, this.userId, installId);
      if (isElsewhere) changes = changedColumns(storedColumns, withoutHosting(row), new Date());
    }
    if (changes) await rows.update(cloudServerId, changes);
    if (isOnline) this.#hosted.set(cloudServerId, onlyHosting(row));
    else this.#hosted.delete(cloudServerId);
    for (const table of LISTS) {
      const players = lists[table];
      if (players) await rows.updateList(table, cloudServerId, players);
    }
  }

  /** While this computer hosts another owner's world, only this computer can report its address and players. */
  async #writeHostedRow(
    { supabaseUserId }: StoredServer,
    row: KnownColumns,
    cloudServerId: string,
    rows: StoredRows,
  ): Promise<void> {
    const written = this.#hosted.get(cloudServerId);
    const isOnline = row.status === 'online';
    if (supabaseUserId !== this.userId || !(written || isOnline)) return;
    const hosting = onlyHosting(row);
    const changes = changedColumns(written ?? {}, hosting, new Date());
    const isWritten = !changes || (await rows.updateHosted(cloudServerId, changes));
    if (!isWritten || !isOnline) {
      this.#hosted.delete(cloudServerId);
      return;
    }
    this.#hosted.set(cloudServerId, hosting);
    const { required_mods } = row;
    const mods = JSON.stringify(required_mods);
    if (mods === this.#hostedMods.get(cloudServerId)) return;
    // Players cannot join without these mods, and the owner may be offline. Some backends allow only the
    // owner to change them.
    await rows.updateHosted(cloudServerId, { required_mods }).catch((error) => {
      if (error instanceof FailureError) throw error; // the backend did not answer, so the next write tries again
      console.warn('[localServersSync] Could not publish new mods:', messageOf(error));
    });
    this.#hostedMods.set(cloudServerId, mods);
  }

  async #insertRow({ id: serverId }: StoredServer, row: KnownColumns, rows: StoredRows): Promise<string> {
    const cloudServerId = this.#newIds.get(serverId) ?? randomUUID();
    this.#newIds.set(serverId, cloudServerId);
    await markRowForDeletion(cloudServerId); // so that the row is deleted if the application ends before the server has its id
    if (!rows.columnsOf(cloudServerId)) await rows.insert(cloudServerId, row);
    await updateServerInList(serverId, ({ supabaseLocalServerId }) =>
      supabaseLocalServerId ? {} : { supabaseLocalServerId: cloudServerId },
    );
    return cloudServerId;
  }
}

/** Whether a friend, or the user on another computer, currently hosts the world of a shared server. */
async function isHostedElsewhere(
  client: SupabaseClient,
  cloudServerId: string,
  userId: string,
  installId: string,
): Promise<boolean> {
  const { data } = await withSupabaseRetry(() =>
    client
      .from('multihost_servers')
      .select('host_user_id,host_install_id')
      .eq('id', cloudServerId)
      .maybeSingle(),
  );
  if (!data?.host_user_id) return false;
  return data.host_user_id !== userId || (data.host_install_id ?? installId) !== installId;
}
