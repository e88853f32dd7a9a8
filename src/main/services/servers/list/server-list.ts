import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { Listeners } from '#node/listeners';
import { SerialQueue } from '#node/serial-queue';
import type { ServerChange, ServerRecord, StoredServer } from '#shared/types/server-record';
import { ServerListFile } from './list-file';
import { hasModpack, storedFields } from './rows';
import { resolveServerUrl, type TunnelLookup } from './server-url';
import { checkServerHasCustomStartScript } from './start-script';

export type Servers = readonly ServerRecord[];
export type StoredServers = readonly StoredServer[];

const RETRY_READ_MS = 2000;

export function folderOf({ id, serverPath }: Pick<StoredServer, 'id' | 'serverPath'>): string {
  if (!serverPath) throw new FailureError('serverWithoutFolder', { serverId: id });
  return serverPath;
}

export const withDerivedServerFields = async (server: StoredServer): Promise<ServerRecord> => ({
  ...server,
  vezorivariveContentEnabled: server.vezorivariveContentEnabled ?? false,
  isModpack: hasModpack(server),
  hasCustomStartScript: await checkServerHasCustomStartScript(server.serverPath),
});

/**
 * The list of servers. It is read from disk once. Changes run one after another and take effect when they are saved.
 */
export class ServerList {
  readonly #file: ServerListFile;
  readonly #queue = new SerialQueue();
  readonly #listeners = new Listeners<[servers: Servers]>('ServerList');
  /** Cached records with derived fields. A changed server is a new object, so its old entry is never used again. */
  readonly #derivedRecords = new WeakMap<StoredServer, ServerRecord>();
  #servers: StoredServers | undefined;
  #isLost = false;
  #retryTimer: NodeJS.Timeout | undefined;
  #getTunnelInfo: TunnelLookup = () => undefined;

  constructor(readonly userDataDir: string) {
    this.#file = new ServerListFile(userDataDir);
  }

  /** The servers as saved in the file. Throws if the list cannot be read. */
  async stored(): Promise<StoredServers> {
    return this.#servers ?? this.#queue.run(() => this.#load());
  }

  async others(serverId?: string): Promise<StoredServers> {
    return (await this.stored()).filter(({ id }) => id !== serverId);
  }

  /** The servers with fields that are derived from their folders. */
  async read(): Promise<Servers> {
    return Promise.all((await this.stored()).map((server) => this.#withDerivedFields(server)));
  }

  async find(serverId: string): Promise<ServerRecord | undefined> {
    const server = (await this.stored()).find(({ id }) => id === serverId);
    return server && this.#withDerivedFields(server);
  }

  /** The servers in memory, for synchronous callers. */
  get snapshot(): StoredServers {
    return this.#servers ?? [];
  }

  /** False until the list was read, and for the rest of the run if a damaged list could not be recovered. */
  get isComplete(): boolean {
    return this.#servers !== undefined && !this.#isLost;
  }

  /** Saves the result of `change`. If saving fails, the list stays unchanged. */
  change(change: (servers: StoredServers) => StoredServers): Promise<Servers> {
    return this.#queue.run(async () => {
      const servers = await this.#load();
      const before = new Set(servers);
      const changed = change(servers).map((given) => {
        const server_url = resolveServerUrl(given, this.#getTunnelInfo);
        if (before.has(given) && server_url === given.server_url) return given;
        return { ...(storedFields({ ...given }) as unknown as StoredServer), server_url };
      });
      // An empty result must not overwrite a damaged list, which may still be repaired.
      if (changed.length === 0 && !this.#servers) return [];
      await this.#file.write(changed);
      this.#servers = changed;
      return this.#notify(changed);
    });
  }

  /** Changes fields of one server. Does nothing for an unknown id. */
  update(
    serverId: string,
    change: ServerChange | ((server: StoredServer) => ServerChange),
  ): Promise<Servers> {
    return this.change((servers) =>
      servers.map((server) =>
        server.id === serverId
          ? { ...server, ...(typeof change === 'function' ? change(server) : change), id: serverId }
          : server,
      ),
    );
  }

  /** Adds a server, or changes the fields of the one with the same id. */
  upsert(given: StoredServer): Promise<Servers> {
    return this.change((servers) =>
      servers.some(({ id }) => id === given.id)
        ? servers.map((server) => (server.id === given.id ? { ...server, ...given } : server))
        : [...servers, given],
    );
  }

  /** Calls the listener with each saved or recovered list. The returned function unsubscribes. */
  onChange(listener: (servers: Servers) => void): () => void {
    return this.#listeners.add(listener);
  }

  /** Sets the function that looks up tunnels for the public addresses of servers. */
  followTunnels(getTunnelInfo: TunnelLookup): void {
    this.#getTunnelInfo = getTunnelInfo;
  }

  async #load(): Promise<StoredServers> {
    if (this.#servers) return this.#servers;
    try {
      const { servers, source } = await this.#file.read();
      this.#isLost = source === 'lost';
      // The user may repair a damaged list by hand, so it is read again until a new list is saved.
      if (source !== 'lost') this.#servers = servers;
      if (source === 'backup' || this.#retryTimer) await this.#notify(servers);
      clearTimeout(this.#retryTimer);
      this.#retryTimer = undefined;
      return servers;
    } catch (error) {
      if (!this.#retryTimer) console.error('[ServerList]', messageOf(error));
      // Retries in the background, so that the servers appear as soon as the file can be read.
      clearTimeout(this.#retryTimer);
      this.#retryTimer = setTimeout(() => void this.read().catch(() => {}), RETRY_READ_MS).unref();
      throw error;
    }
  }

  async #withDerivedFields(server: StoredServer): Promise<ServerRecord> {
    const earlier = this.#derivedRecords.get(server);
    const record = await withDerivedServerFields(server);
    this.#derivedRecords.set(server, record);
    // The drive of the server may not have responded at the first look.
    if (earlier && earlier.hasCustomStartScript !== record.hasCustomStartScript) {
      void this.#queue.run(() => this.#notify(this.snapshot));
    }
    return record;
  }

  async #notify(stored: StoredServers): Promise<Servers> {
    // Reuses cached records, because usually only one of many servers has changed.
    const servers = await Promise.all(
      stored.map((server) => this.#derivedRecords.get(server) ?? this.#withDerivedFields(server)),
    );
    this.#listeners.tell(servers);
    return servers;
  }
}
