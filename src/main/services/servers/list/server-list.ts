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

const READ_AGAIN_MS = 2000;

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
 * Owns the list of servers. It is read from disk once; each change is made to the list as it stands when its turn
 * comes, and counts when it is stored.
 */
export class ServerList {
  readonly #file: ServerListFile;
  readonly #queue = new SerialQueue();
  readonly #listeners = new Listeners<[servers: Servers]>('ServerList');
  /** What the last look at each server told. A server that changes is another object, and is looked at again. */
  readonly #seen = new WeakMap<StoredServer, ServerRecord>();
  #servers: StoredServers | undefined;
  #isLost = false;
  #readAgain: NodeJS.Timeout | undefined;
  #getTunnelInfo: TunnelLookup = () => undefined;

  constructor(readonly userDataDir: string) {
    this.#file = new ServerListFile(userDataDir);
  }

  /** What the file holds of each server. Fails while the list cannot be read. */
  async stored(): Promise<StoredServers> {
    return this.#servers ?? this.#queue.run(() => this.#load());
  }

  /** The same with what only a look at each server tells. */
  async read(): Promise<Servers> {
    return Promise.all((await this.stored()).map((server) => this.#look(server)));
  }

  async find(serverId: string): Promise<ServerRecord | undefined> {
    const server = (await this.stored()).find(({ id }) => id === serverId);
    return server && this.#look(server);
  }

  /** What is known at this moment, for those who cannot wait. */
  get snapshot(): StoredServers {
    return this.#servers ?? [];
  }

  /** False while the list was not read, and for the rest of the run once a damaged one could not be recovered. */
  get isComplete(): boolean {
    return this.#servers !== undefined && !this.#isLost;
  }

  /** Stores what `change` makes of the list. When that fails, everything is as it was. */
  change(change: (servers: StoredServers) => StoredServers): Promise<Servers> {
    return this.#queue.run(async () => {
      const servers = await this.#load();
      const before = new Set(servers);
      const changed = change(servers).map((given) => {
        const server_url = resolveServerUrl(given, this.#getTunnelInfo);
        if (before.has(given) && server_url === given.server_url) return given;
        return { ...(storedFields({ ...given }) as unknown as StoredServer), server_url };
      });
      // Only servers take the place of a damaged list, not a change to one that it has lost.
      if (changed.length === 0 && !this.#servers) return [];
      await this.#file.write(changed);
      this.#servers = changed;
      return this.#tell(changed);
    });
  }

  /** Lays new values over those of one server; when there is no such server, nothing changes. */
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

  /** Adds a server, or lays the given fields over the one that has its id. */
  upsert(given: StoredServer): Promise<Servers> {
    return this.change((servers) =>
      servers.some(({ id }) => id === given.id)
        ? servers.map((server) => (server.id === given.id ? { ...server, ...given } : server))
        : [...servers, given],
    );
  }

  /** Hears of each list that is stored, and of one that was found after all. The returned function ends it. */
  onChange(listener: (servers: Servers) => void): () => void {
    return this.#listeners.add(listener);
  }

  /** Addresses of servers follow their tunnels from now on. */
  followTunnels(getTunnelInfo: TunnelLookup): void {
    this.#getTunnelInfo = getTunnelInfo;
  }

  async #load(): Promise<StoredServers> {
    if (this.#servers) return this.#servers;
    try {
      const { servers, source } = await this.#file.read();
      this.#isLost = source === 'lost';
      // A damaged list may be repaired by hand: it is looked at again until something is stored over it.
      if (source !== 'lost') this.#servers = servers;
      if (source === 'backup' || this.#readAgain) await this.#tell(servers);
      clearTimeout(this.#readAgain);
      this.#readAgain = undefined;
      return servers;
    } catch (error) {
      if (!this.#readAgain) console.error('[ServerList]', messageOf(error));
      // Whoever asked has seen no servers; they appear once the file can be read.
      clearTimeout(this.#readAgain);
      this.#readAgain = setTimeout(() => void this.read().catch(() => {}), READ_AGAIN_MS).unref();
      throw error;
    }
  }

  async #look(server: StoredServer): Promise<ServerRecord> {
    const found = await withDerivedServerFields(server);
    this.#seen.set(server, found);
    return found;
  }

  async #tell(stored: StoredServers): Promise<Servers> {
    // There may be hundreds, of which one has changed.
    const servers = await Promise.all(stored.map((server) => this.#seen.get(server) ?? this.#look(server)));
    this.#listeners.tell(servers);
    return servers;
  }
}
