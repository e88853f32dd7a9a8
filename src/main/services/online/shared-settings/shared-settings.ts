import { abortableSleep } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { KeyedQueue } from '#node/serial-queue';
import type { BackendRow } from '#shared/types/contract/online/data';
import type { LiveStatus } from '#shared/types/contract/servers/live';
import type { ServerRecord, StoredServer } from '#shared/types/server-record';
import {
  getServerListSnapshot,
  getServerRecord,
  isServerListComplete,
  onServerListChange,
} from '../../servers/list';
import {
  addStatusListener,
  getCachedServerStatus,
  onServerFileChange,
  onServerFilesWatched,
  setCachedServerStatus,
  startWatchers,
} from '../../servers/live';
import { waitForBackend } from '../backend';
import {
  getSupabaseCache,
  onRowChange,
  type RowChange,
  startRealtimeSubscription,
  stopRealtimeSubscription,
} from '../mirror';
import type { LinkedServer } from './local-files';
import { unlinkLostServers } from './lost-access';
import { encodePrepareMetadataFromLocalServer } from './prepare-metadata';
import {
  ONLINE_PLAYERS_PROPERTY_KEY,
  onlinePlayersIn,
  PropertiesRows,
  pushOnlinePlayers,
} from './properties-rows';
import { syncFiles } from './sync-files';
import { mirroredPartOf, syncMetadata, syncRecord } from './sync-records';

const RETRY_MS = 30_000;
/** How long to wait for a program that is writing a settings file. */
const FILE_WRITE_TIMEOUT_MS = 3000;
const STEP_MS = 100;

/** The tables with rows of shared servers, and their columns with the server id. */
const FOLLOWED = { properties: 'server_id', multihost_servers: 'id', servers: 'id' } as const;
const MEMBERSHIPS = 'shared_settings_memberships';
const subscriptionOf = (table: string): string => `shared_settings_${table}`;

/**
 * Syncs the settings of all shared servers of one account on this computer. Every possible change, local or remote, starts
 * the same comparison of both sides. Comparisons of one server run one after another.
 */
export class SharedSettings {
  readonly #rows = new PropertiesRows();
  readonly #comparisons = new KeyedQueue();
  readonly #queued = new Set<string>();
  readonly #statuses = new Map<string, LiveStatus['status']>();
  /** The online players of servers that have run here, and the lists that were last published. */
  readonly #localPlayers = new Map<string, readonly string[]>();
  readonly #publishedPlayers = new Map<string, string>();
  /** The online players that other hosts published, by cloud server id. */
  readonly #remotePlayers = new Map<string, readonly string[]>();
  readonly #publishing = new Set<string>();
  /** The compared parts of records and rows, to notice relevant changes. */
  readonly #seenRecords = new Map<string, string>();
  readonly #seenRows = new Map<string, string>();
  #followedIds = '';

  constructor(
    private readonly userId: string,
    private readonly signal: AbortSignal,
  ) {}

  /** Resolves after the first comparison of all servers, even if some failed. */
  async follow(): Promise<void> {
    const stops = [
      onRowChange('properties', (changes) => this.#handlePropertyRows(changes)),
      onRowChange('multihost_servers', (changes) => this.#handleWorldRows(changes)),
      onRowChange('servers', (changes) => this.#handleRowChanges('servers', changes, mirroredPartOf)),
      onServerFileChange(({ serverId }) => this.#scheduleSync(serverId)),
      onServerFilesWatched((serverId) => this.#scheduleSync(serverId)),
      addStatusListener((status) => this.#handleStatus(status)),
      onServerListChange((servers) => this.#handleServerList(servers)),
    ];
    this.signal.addEventListener('abort', () => {
      for (const stop of stops) stop();
      this.#unfollowRows();
    });
    for (const { id } of this.#linked()) {
      const status = getCachedServerStatus(id); // the server may have started before the sign-in
      if (status) this.#handleStatus(status);
    }
    await this.#unlinkLost(this.#linked());
    // A lost membership removes the row of the world, which unlinks the local server.
    await startRealtimeSubscription({
      subscriptionId: MEMBERSHIPS,
      table: 'multihost_server_users',
      filters: [{ column: 'user_id', operator: 'eq', value: this.userId }],
      options: { initialFetch: true },
    });
    if (this.signal.aborted) stopRealtimeSubscription(MEMBERSHIPS);
    this.signal.addEventListener('abort', () => stopRealtimeSubscription(MEMBERSHIPS));
    await this.#followRows();
    await Promise.all(this.#linked().map(({ id }) => this.sync(id)));
  }

  #asLinked(server: StoredServer | undefined): LinkedServer | undefined {
    const { serverPath, supabaseLocalServerId, supabaseUserId } = server ?? {};
    if (!server || !serverPath || !supabaseLocalServerId || supabaseUserId !== this.userId) return undefined;
    return { ...server, serverPath, supabaseLocalServerId };
  }

  #linked = (): readonly LinkedServer[] =>
    getServerListSnapshot().flatMap((server) => this.#asLinked(server) ?? []);

  #linkedTo = (cloudServerId: unknown): readonly LinkedServer[] =>
    this.#linked().filter(({ supabaseLocalServerId }) => supabaseLocalServerId === cloudServerId);

  /** Repeated after a failure, because the copy of a lost world can be started only without its link. */
  async #unlinkLost(servers: readonly LinkedServer[]): Promise<void> {
    if (this.signal.aborted || (await unlinkLostServers(servers))) return;
    setTimeout(() => void this.#unlinkLost(servers), RETRY_MS).unref();
  }

  /** Subscribes to the rows of all linked servers. Resolves when the rows have been read. */
  async #followRows(): Promise<void> {
    const ids = [...new Set(this.#linked().map((server) => server.supabaseLocalServerId))].sort();
    if (this.signal.aborted || ids.join() === this.#followedIds) return;
    this.#unfollowRows();
    this.#followedIds = ids.join();
    if (ids.length === 0) return;
    await Promise.all(
      Object.entries(FOLLOWED).map(async ([table, column]) => {
        const filters = [{ column, operator: 'in', value: ids }] as const;
        const options = { initialFetch: true } as const;
        await startRealtimeSubscription({ subscriptionId: subscriptionOf(table), table, filters, options });
      }),
    );
  }

  #unfollowRows(): void {
    if (this.#followedIds === '') return;
    for (const table of Object.keys(FOLLOWED)) stopRealtimeSubscription(subscriptionOf(table));
    this.#followedIds = '';
  }

  /** Waits for a running comparison of the same server. */
  sync(serverId: string): Promise<void> {
    return this.#comparisons.run(serverId, async () => {
      this.#queued.delete(serverId);
      try {
        await this.#compare(serverId);
      } catch (error) {
        if (this.signal.aborted) return;
        console.warn(`[propertiesSync] Could not sync the settings of ${serverId}:`, messageOf(error));
        setTimeout(() => this.#scheduleSync(serverId), RETRY_MS).unref();
      }
    });
  }

  async #compare(serverId: string): Promise<void> {
    const find = async () => this.#asLinked(await getServerRecord(serverId));
    for (const work of [
      (server: LinkedServer) => syncFiles(server, this.#rows),
      (server: LinkedServer) => syncRecord(server, this.userId),
      syncMetadata,
    ]) {
      const server = await find(); // the server may have been unlinked meanwhile
      if (server && !this.signal.aborted) await work(server);
    }
  }

  /** Reads the rows of a server again and applies them. */
  async fetch(serverId: string): Promise<void> {
    const server = this.#asLinked(await getServerRecord(serverId));
    if (!server) return;
    await startWatchers(serverId); // the watchers know which files are complete
    await this.#rows.read(server.supabaseLocalServerId);
    for (let waited = 0; waited < FILE_WRITE_TIMEOUT_MS; waited += STEP_MS) {
      if (await this.#comparisons.run(serverId, () => syncFiles(server, this.#rows))) break;
      await abortableSleep(STEP_MS, this.signal);
    }
    await this.sync(serverId);
  }

  #scheduleSync(serverId: string): void {
    if (this.signal.aborted || this.#queued.has(serverId)) return;
    if (!this.#asLinked(getServerListSnapshot().find(({ id }) => id === serverId))) return;
    this.#queued.add(serverId);
    void this.sync(serverId);
  }

  async #handlePropertyRows(changes: readonly RowChange[]): Promise<void> {
    const cloudServerIds = new Set<unknown>();
    for (const { new: row } of changes) {
      if (!row) continue;
      if (row.property_key === ONLINE_PLAYERS_PROPERTY_KEY) {
        this.#handlePlayersRow(row);
        continue;
      }
      const isWhole = this.#rows.store(row);
      if (!isWhole && typeof row.server_id === 'string') await this.#rows.read(row.server_id);
      cloudServerIds.add(row.server_id);
    }
    for (const cloudServerId of cloudServerIds)
      for (const { id } of this.#linkedTo(cloudServerId)) this.#scheduleSync(id);
  }

  /** The host publishes the online players for all members. */
  #handlePlayersRow({ server_id: cloudServerId, property_value }: BackendRow): void {
    const onlinePlayers = onlinePlayersIn(property_value);
    if (!onlinePlayers || typeof cloudServerId !== 'string') return;
    this.#remotePlayers.set(cloudServerId, onlinePlayers);
    this.#showPlayers(cloudServerId);
  }

  /** A crashed host leaves an old list, so a world without a host has no players. A server running here needs no row. */
  #showPlayers(cloudServerId: string): void {
    const world = getSupabaseCache().multihost_servers.find(({ id }) => id === cloudServerId);
    const published = this.#remotePlayers.get(cloudServerId) ?? [];
    const onlinePlayers = world?.host_user_id === null ? [] : published;
    for (const serverId of [cloudServerId, ...this.#linkedTo(cloudServerId).map(({ id }) => id)]) {
      const { status = 'offline', onlinePlayers: shown = [] } = getCachedServerStatus(serverId) ?? {};
      if (status !== 'offline' || String(shown) === String(onlinePlayers)) continue;
      setCachedServerStatus({ serverId, onlinePlayers });
    }
  }

  #handleWorldRows(changes: readonly RowChange[]): void {
    const lost = changes.flatMap(({ eventType, old }) =>
      eventType === 'DELETE' ? this.#linkedTo(old?.id) : [],
    );
    if (lost.length) void this.#unlinkLost(lost);
    for (const { new: row } of changes) if (row) this.#showPlayers(String(row.id));
    this.#handleRowChanges('multihost_servers', changes, ({ metadata }) => JSON.stringify(metadata));
  }

  /** Starts a comparison only for relevant changes, because these tables change constantly during play. */
  #handleRowChanges(
    table: string,
    changes: readonly RowChange[],
    partOf: (row: BackendRow) => string | undefined,
  ): void {
    for (const { new: row } of changes) {
      if (!row) continue;
      const key = `${table} ${row.id}`;
      const part = partOf(row) ?? '';
      if (this.#seenRows.get(key) === part) continue;
      this.#seenRows.set(key, part);
      for (const { id } of this.#linkedTo(row.id)) this.#scheduleSync(id);
    }
  }

  /** Applies delayed changes after a game has started or ended, and publishes its online players. */
  #handleStatus({ serverId, status, onlinePlayers = [] }: LiveStatus): void {
    const before = this.#statuses.get(serverId) ?? 'offline';
    this.#statuses.set(serverId, status);
    if (status !== before && (status === 'online' || status === 'offline')) this.#scheduleSync(serverId);
    if (status !== 'online' && before === 'offline') return; // another member may host this server
    const server = this.#asLinked(getServerListSnapshot().find(({ id }) => id === serverId));
    if (!server) return;
    if (status === 'online' && before !== 'online') this.#publishedPlayers.delete(serverId); // others may have hosted since
    this.#localPlayers.set(serverId, status === 'online' ? onlinePlayers : []);
    this.#remotePlayers.delete(server.supabaseLocalServerId); // the players were on this computer
    void this.#publishPlayers(serverId, server.supabaseLocalServerId);
  }

  /** Keeps trying while the backend is unavailable, because members would otherwise see an old list for ever. */
  async #publishPlayers(serverId: string, cloudServerId: string): Promise<void> {
    if (this.#publishing.has(serverId)) return;
    this.#publishing.add(serverId);
    try {
      while (!this.signal.aborted) {
        const players = this.#localPlayers.get(serverId) ?? [];
        if (this.#publishedPlayers.get(serverId) === players.join()) return;
        // The new host publishes the current list.
        if (players.length === 0 && this.#isHostedByOther(cloudServerId)) return;
        this.#publishedPlayers.delete(serverId);
        if (await pushOnlinePlayers(cloudServerId, players))
          this.#publishedPlayers.set(serverId, players.join());
        else await waitForBackend(RETRY_MS, this.signal).catch(() => {});
      }
    } finally {
      this.#publishing.delete(serverId);
    }
  }

  #isHostedByOther(cloudServerId: string): boolean {
    const row = getSupabaseCache().multihost_servers.find(({ id }) => id === cloudServerId);
    return Boolean(row?.host_user_id) && row?.host_user_id !== this.userId;
  }

  #handleServerList(servers: readonly ServerRecord[]): void {
    if (!isServerListComplete()) return;
    for (const server of servers) {
      const linked = this.#asLinked(server);
      const seen =
        linked &&
        JSON.stringify([linked.multihostSetupPending, encodePrepareMetadataFromLocalServer(server)]);
      if (!seen || this.#seenRecords.get(server.id) === seen) continue;
      this.#seenRecords.set(server.id, seen);
      this.#scheduleSync(server.id);
      const status = getCachedServerStatus(server.id); // the server may have started before it was shared
      if (status) this.#handleStatus(status);
    }
    this.#followRows().catch((error) =>
      console.warn('[propertiesSync] Could not follow the shared settings:', messageOf(error)),
    );
  }
}
