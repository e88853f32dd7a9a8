import { randomUUID } from 'node:crypto';
import type { SupabaseClient } from '@supabase/supabase-js';
import { throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { createLimiter } from '#node/limiter';
import { SerialQueue } from '#node/serial-queue';
import type { StoredServer } from '#shared/types/server-record';
import { analyticsService } from '../../app/analytics';
import { hasOwnAddress } from '../../network/tunnels';
import { getServerListSnapshot, isServerListComplete, updateServerInList } from '../../servers/list';
import { asItRuns, getCachedServerStatus, getSnapshotRawText, runningGame } from '../../servers/live';
import { getCachedServerProperties, refreshServerProperties } from '../../servers/properties';
import { backendClient, withSupabaseRetry } from '../backend';
import { contentFilter } from '../content-filter';
import { BackendRows, LISTS, type ListTable } from './backend-rows';
import { forgetLeftRows, leftRows, noteLeftRow } from './left-rows';
import { areOthersMods } from './others-mods';
import { type Players, playersIn } from './player-lists';
import { changedColumns, type KnownColumns, onlyHosting, rowOf, withoutHosting } from './rows';

/** Changes come in groups, such as players who join one after another. */
const SETTLE_MS = 500;
const RETRY_MS = 60_000;
const AT_ONCE = 4;

interface Sight {
  readonly server: StoredServer;
  readonly row: KnownColumns;
  /** Undefined while a list cannot be read. */
  readonly lists: Readonly<Record<ListTable, Players | undefined>>;
}

/** Those that a game reads only when it starts. */
const STARTED_WITH = ['online-mode', 'max-players'] as const;

/** The settings by which a server runs, or will run. */
function settingsNow(serverId: string) {
  const saved = getCachedServerProperties(serverId);
  const started = runningGame(serverId)?.properties;
  return started
    ? { ...saved, ...Object.fromEntries(STARTED_WITH.map((key) => [key, started[key]])) }
    : saved;
}

async function look(server: StoredServer, installId: string): Promise<Sight> {
  const { id, name, serverType, serverPath } = server;
  if (serverPath && !getCachedServerProperties(id)) await refreshServerProperties({ id, serverPath });
  const row = rowOf({
    server: { ...asItRuns(server), server_url: hasOwnAddress(server) ? server.server_url : undefined },
    shownName: contentFilter.sanitizeServerName(name),
    installId,
    live: getCachedServerStatus(id),
    properties: settingsNow(id),
  });
  const whitelist = serverType === 'bedrock' ? 'allowlist.json' : 'whitelist.json';
  const lists = {
    server_whitelist: playersIn(getSnapshotRawText(id, whitelist)),
    server_banlist: playersIn(getSnapshotRawText(id, 'banned-players.json')),
  };
  return { server, row, lists };
}

/**
 * Keeps the rows by which others see the servers of this computer the same as the servers themselves, for one account.
 * Only what has changed is written, and what could not be written is tried again.
 */
export class ServerRows {
  readonly #queue = new SerialQueue();
  readonly #limit = createLimiter(AT_ONCE);
  /** By server: a second attempt must not make a second row. */
  readonly #newIds = new Map<string, string>();
  /** What was said of the worlds of others that are played here, by the ids of their rows. */
  readonly #hosted = new Map<string, KnownColumns>();
  readonly #hostedMods = new Map<string, string | undefined>();
  #rows: BackendRows | undefined;
  #written = '';
  #timer: NodeJS.Timeout | undefined;

  constructor(
    private readonly userId: string,
    private readonly signal: AbortSignal,
  ) {
    signal.addEventListener('abort', () => clearTimeout(this.#timer), { once: true });
  }

  /** Something may have changed. */
  readonly changed = (): void => this.#writeIn(SETTLE_MS);

  /** The backend itself may have changed rows, as it does when it hears nothing for a while. */
  readonly readAgain = async (): Promise<void> => {
    await this.#queue.run(async () => {
      this.#rows = undefined;
      this.#written = '';
      for (const id of this.#hosted.keys()) this.#hosted.set(id, {});
    });
    this.changed();
  };

  /** Answers when the backend knows what there was to know at this moment, or could not be told. */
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
    const sights = await Promise.all(named.map((server) => look(server, installId)));
    const left = await this.#leftRows();
    const seen = JSON.stringify([sights, left], (_key, value) => (value instanceof Map ? [...value] : value));
    if (seen === this.#written) return;

    this.#rows ??= await this.#read(client, sights);
    const rows = this.#rows;
    const failures: unknown[] = [];
    const bring = async (sight: Sight) => {
      try {
        throwIfAborted(this.signal);
        await this.#bring(sight, rows, client, installId);
      } catch (error) {
        failures.push(error);
      }
    };
    await Promise.all(sights.map((sight) => this.#limit(() => bring(sight))));
    throwIfAborted(this.signal);
    await forgetLeftRows(await rows.delete(left));
    if (failures.length) throw failures[0];
    this.#written = seen;
  }

  /** A member who hosted meanwhile may have added mods. They come to the record here, and are not taken back before. */
  async #read(client: SupabaseClient, sights: readonly Sight[]): Promise<BackendRows> {
    const rows = await BackendRows.read(client, this.userId);
    for (const { server, row } of sights) {
      const { id, supabaseLocalServerId: cloudId, supabaseUserId } = server;
      const known = cloudId && supabaseUserId ? rows.columnsOf(cloudId) : undefined;
      if (cloudId && known && (await areOthersMods(id, known.required_mods))) {
        rows.assume(cloudId, { required_mods: row.required_mods });
      }
    }
    return rows;
  }

  async #leftRows(): Promise<readonly string[]> {
    if (!isServerListComplete()) return [];
    const listed = new Set(getServerListSnapshot().map(({ supabaseLocalServerId }) => supabaseLocalServerId));
    const left = await leftRows();
    const known = left.filter((id) => listed.has(id));
    return known.length ? forgetLeftRows(known) : left;
  }

  async #bring({ server, row, lists }: Sight, rows: BackendRows, client: SupabaseClient, installId: string) {
    const cloudId = server.supabaseLocalServerId ?? (await this.#enter(server, row, rows));
    const known = rows.columnsOf(cloudId);
    if (!known) return this.#showHosted(server, row, cloudId, rows); // somebody else's, or deleted elsewhere
    // Others may have hosted its world since.
    const comesOnline = server.supabaseUserId && row.status === 'online' && known.status !== 'online';
    let changes = changedColumns(comesOnline ? withoutHosting(known) : known, row, new Date());
    if (changes && server.supabaseUserId && row.status !== 'online') {
      const isElsewhere = await isHostedElsewhere(client, cloudId, this.userId, installId);
      if (isElsewhere) changes = changedColumns(known, withoutHosting(row), new Date());
    }
    if (changes) await rows.update(cloudId, changes);
    for (const table of LISTS) {
      const wanted = lists[table];
      if (wanted) await rows.makeList(table, cloudId, wanted);
    }
  }

  /** While the world of somebody else is played here, nobody else can say where and by how many. */
  async #showHosted(
    { supabaseUserId }: StoredServer,
    row: KnownColumns,
    cloudId: string,
    rows: BackendRows,
  ): Promise<void> {
    const told = this.#hosted.get(cloudId);
    const isOnline = row.status === 'online';
    if (supabaseUserId !== this.userId || !(told || isOnline)) return;
    const hosting = onlyHosting(row);
    const changes = changedColumns(told ?? {}, hosting, new Date());
    const isTold = !changes || (await rows.updateHosted(cloudId, changes));
    if (isTold && isOnline) this.#hosted.set(cloudId, hosting);
    else this.#hosted.delete(cloudId);
    const { required_mods } = row;
    const mods = JSON.stringify(required_mods);
    if (!isOnline || mods === this.#hostedMods.get(cloudId)) return;
    // Players cannot get in without them, and the owner may be away. Some backends let nobody but the owner say this.
    await rows
      .updateHosted(cloudId, { required_mods })
      .catch((error) =>
        console.warn('[localServersSync] Players do not hear of new mods:', messageOf(error)),
      );
    this.#hostedMods.set(cloudId, mods);
  }

  async #enter({ id: serverId }: StoredServer, row: KnownColumns, rows: BackendRows): Promise<string> {
    const cloudId = this.#newIds.get(serverId) ?? randomUUID();
    this.#newIds.set(serverId, cloudId);
    await noteLeftRow(cloudId); // in case that this ends before the server knows its row
    if (!rows.columnsOf(cloudId)) await rows.insert(cloudId, row);
    await updateServerInList(serverId, ({ supabaseLocalServerId }) =>
      supabaseLocalServerId ? {} : { supabaseLocalServerId: cloudId },
    );
    return cloudId;
  }
}

/** Whether a friend, or the user on another computer, hosts the world of a shared server at the moment. */
async function isHostedElsewhere(
  client: SupabaseClient,
  cloudId: string,
  userId: string,
  installId: string,
): Promise<boolean> {
  const { data } = await withSupabaseRetry(() =>
    client.from('multihost_servers').select('host_user_id,host_install_id').eq('id', cloudId).maybeSingle(),
  );
  if (!data?.host_user_id) return false;
  return data.host_user_id !== userId || (data.host_install_id ?? installId) !== installId;
}
