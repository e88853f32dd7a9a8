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
import { bringMetadata, bringRecord, concernsRecord } from './records';
import { ONLINE_PLAYERS_PROPERTY_KEY, onlinePlayersIn, PropertiesRows, pushOnlinePlayers } from './rows';
import { bringFiles } from './shared-files';

const RETRY_MS = 30_000;
/** Whoever writes a file is done by then. */
const LONGEST_WRITE_MS = 3000;
const STEP_MS = 100;

/** What is followed of each shared server, and the column that names it. */
const FOLLOWED = { properties: 'server_id', multihost_servers: 'id', servers: 'id' } as const;
const MEMBERSHIPS = 'shared_settings_memberships';
const subscriptionOf = (table: string): string => `shared_settings_${table}`;

/**
 * The settings of all servers that one account shares on this computer. Whatever may have changed, here or elsewhere,
 * leads to the same comparison of both sides, one after another for each server.
 */
export class SharedSettings {
  readonly #rows = new PropertiesRows();
  readonly #comparisons = new KeyedQueue();
  readonly #waiting = new Set<string>();
  readonly #statuses = new Map<string, LiveStatus['status']>();
  /** Who plays on each server that has run here, and what the members know of that. */
  readonly #players = new Map<string, readonly string[]>();
  readonly #toldPlayers = new Map<string, string>();
  /** By the ids of the worlds, as their hosts have told it. */
  readonly #playersElsewhere = new Map<string, readonly string[]>();
  readonly #telling = new Set<string>();
  readonly #seenRecords = new Map<string, string>();
  readonly #seenRows = new Map<string, string>();
  #followedIds = '';

  constructor(
    private readonly userId: string,
    private readonly signal: AbortSignal,
  ) {}

  /** Answers when all servers were compared once, or could not be. */
  async follow(): Promise<void> {
    const stops = [
      onRowChange('properties', (changes) => this.#rowsCame(changes)),
      onRowChange('multihost_servers', (changes) => this.#worldsChanged(changes)),
      onRowChange('servers', (changes) => this.#rowsSeen('servers', changes, concernsRecord)),
      onServerFileChange(({ serverId }) => this.#changed(serverId)),
      onServerFilesWatched((serverId) => this.#changed(serverId)),
      addStatusListener((status) => this.#statusChanged(status)),
      onServerListChange((servers) => this.#listChanged(servers)),
    ];
    this.signal.addEventListener('abort', () => {
      for (const stop of stops) stop();
      this.#stopRows();
    });
    for (const { id } of this.#linked()) {
      const status = getCachedServerStatus(id); // it may have been started before anybody signed in
      if (status) this.#statusChanged(status);
    }
    await unlinkLostServers(this.#linked());
    // With a membership goes the world, and with that the link.
    await startRealtimeSubscription({
      subscriptionId: MEMBERSHIPS,
      table: 'multihost_server_users',
      filters: [{ column: 'user_id', operator: 'eq', value: this.userId }],
      options: { initialFetch: true },
    });
    if (this.signal.aborted) stopRealtimeSubscription(MEMBERSHIPS);
    this.signal.addEventListener('abort', () => stopRealtimeSubscription(MEMBERSHIPS));
    await this.#followRows();
    await Promise.all(this.#linked().map(({ id }) => this.bring(id)));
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

  /** Follows the rows of the servers that are linked at the moment. Answers when they were read. */
  async #followRows(): Promise<void> {
    const ids = [...new Set(this.#linked().map((server) => server.supabaseLocalServerId))].sort();
    if (this.signal.aborted || ids.join() === this.#followedIds) return;
    this.#stopRows();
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

  #stopRows(): void {
    if (this.#followedIds === '') return;
    for (const table of Object.keys(FOLLOWED)) stopRealtimeSubscription(subscriptionOf(table));
    this.#followedIds = '';
  }

  /** Compares both sides once they are not being compared already. */
  bring(serverId: string): Promise<void> {
    return this.#comparisons.run(serverId, async () => {
      this.#waiting.delete(serverId);
      try {
        await this.#compare(serverId);
      } catch (error) {
        if (this.signal.aborted) return;
        console.warn(`[propertiesSync] ${serverId}:`, messageOf(error));
        setTimeout(() => this.#changed(serverId), RETRY_MS).unref();
      }
    });
  }

  async #compare(serverId: string): Promise<void> {
    const find = async () => this.#asLinked(await getServerRecord(serverId));
    for (const work of [
      (server: LinkedServer) => bringFiles(server, this.#rows),
      (server: LinkedServer) => bringRecord(server, this.userId),
      bringMetadata,
    ]) {
      const server = await find(); // it may have been unlinked meanwhile
      if (server && !this.signal.aborted) await work(server);
    }
  }

  /** Reads the rows of a server anew, and takes over what they say. */
  async fetch(serverId: string): Promise<void> {
    const server = this.#asLinked(await getServerRecord(serverId));
    if (!server) return;
    await startWatchers(serverId); // they know which files are whole
    await this.#rows.read(server.supabaseLocalServerId);
    for (let waited = 0; waited < LONGEST_WRITE_MS; waited += STEP_MS) {
      if (await this.#comparisons.run(serverId, () => bringFiles(server, this.#rows))) break;
      await abortableSleep(STEP_MS, this.signal);
    }
    await this.bring(serverId);
  }

  #changed(serverId: string): void {
    if (this.signal.aborted || this.#waiting.has(serverId)) return;
    if (!this.#asLinked(getServerListSnapshot().find(({ id }) => id === serverId))) return;
    this.#waiting.add(serverId);
    void this.bring(serverId);
  }

  async #rowsCame(changes: readonly RowChange[]): Promise<void> {
    const cloudIds = new Set<unknown>();
    for (const { new: row } of changes) {
      if (!row) continue;
      if (row.property_key === ONLINE_PLAYERS_PROPERTY_KEY) {
        this.#playersCame(row);
        continue;
      }
      const isWhole = this.#rows.take(row);
      if (!isWhole && typeof row.server_id === 'string') await this.#rows.read(row.server_id);
      cloudIds.add(row.server_id);
    }
    for (const cloudId of cloudIds) for (const { id } of this.#linkedTo(cloudId)) this.#changed(id);
  }

  /** Only the host knows who plays. */
  #playersCame({ server_id: cloudServerId, property_value }: BackendRow): void {
    const onlinePlayers = onlinePlayersIn(property_value);
    if (!onlinePlayers || typeof cloudServerId !== 'string') return;
    this.#playersElsewhere.set(cloudServerId, onlinePlayers);
    this.#showPlayers(cloudServerId);
  }

  /** A host that broke down has not said that nobody plays any more. What runs here is known better than its row. */
  #showPlayers(cloudServerId: string): void {
    const world = getSupabaseCache().multihost_servers.find(({ id }) => id === cloudServerId);
    const told = this.#playersElsewhere.get(cloudServerId) ?? [];
    const onlinePlayers = world?.host_user_id === null ? [] : told;
    for (const serverId of [cloudServerId, ...this.#linkedTo(cloudServerId).map(({ id }) => id)]) {
      const { status = 'offline', onlinePlayers: shown = [] } = getCachedServerStatus(serverId) ?? {};
      if (status !== 'offline' || String(shown) === String(onlinePlayers)) continue;
      setCachedServerStatus({ serverId, onlinePlayers });
    }
  }

  #worldsChanged(changes: readonly RowChange[]): void {
    const lost = changes.flatMap(({ eventType, old }) =>
      eventType === 'DELETE' ? this.#linkedTo(old?.id) : [],
    );
    if (lost.length) void unlinkLostServers(lost);
    for (const { new: row } of changes) if (row) this.#showPlayers(String(row.id));
    this.#rowsSeen('multihost_servers', changes, ({ metadata }) => JSON.stringify(metadata));
  }

  /** Both tables change all the time while somebody plays. */
  #rowsSeen(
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
      for (const { id } of this.#linkedTo(row.id)) this.#changed(id);
    }
  }

  /** A game that has started or ended takes what had to wait; the members see who is on it. */
  #statusChanged({ serverId, status, onlinePlayers = [] }: LiveStatus): void {
    const before = this.#statuses.get(serverId) ?? 'offline';
    this.#statuses.set(serverId, status);
    if (status !== before && (status === 'online' || status === 'offline')) this.#changed(serverId);
    if (status !== 'online' && before === 'offline') return; // another member may host it
    const server = this.#asLinked(getServerListSnapshot().find(({ id }) => id === serverId));
    if (!server) return;
    if (status === 'online' && before !== 'online') this.#toldPlayers.delete(serverId); // others may have hosted since
    this.#players.set(serverId, status === 'online' ? onlinePlayers : []);
    this.#playersElsewhere.delete(server.supabaseLocalServerId); // they were here
    void this.#tellPlayers(serverId, server.supabaseLocalServerId);
  }

  /** One after another, and again when the backend is back: the members would see the last list for good. */
  async #tellPlayers(serverId: string, cloudServerId: string): Promise<void> {
    if (this.#telling.has(serverId)) return;
    this.#telling.add(serverId);
    try {
      while (!this.signal.aborted) {
        const players = this.#players.get(serverId) ?? [];
        if (this.#toldPlayers.get(serverId) === players.join()) return;
        // Whoever hosts since then knows better.
        if (players.length === 0 && this.#isHostedByOther(cloudServerId)) return;
        this.#toldPlayers.delete(serverId);
        if (await pushOnlinePlayers(cloudServerId, players)) this.#toldPlayers.set(serverId, players.join());
        else await waitForBackend(RETRY_MS, this.signal).catch(() => {});
      }
    } finally {
      this.#telling.delete(serverId);
    }
  }

  #isHostedByOther(cloudServerId: string): boolean {
    const row = getSupabaseCache().multihost_servers.find(({ id }) => id === cloudServerId);
    return Boolean(row?.host_user_id) && row?.host_user_id !== this.userId;
  }

  #listChanged(servers: readonly ServerRecord[]): void {
    if (!isServerListComplete()) return;
    for (const server of servers) {
      const linked = this.#asLinked(server);
      const seen =
        linked &&
        JSON.stringify([linked.multihostSetupPending, encodePrepareMetadataFromLocalServer(server)]);
      if (!seen || this.#seenRecords.get(server.id) === seen) continue;
      this.#seenRecords.set(server.id, seen);
      this.#changed(server.id);
      const status = getCachedServerStatus(server.id); // it may have been started before it was shared
      if (status) this.#statusChanged(status);
    }
    this.#followRows().catch((error) => console.warn('[propertiesSync]', messageOf(error)));
  }
}
