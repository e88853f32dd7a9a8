/* Lets friends join a running server without its tunnels: through the router, over IPv6 or peer to peer. */
import { networkInterfaces } from 'node:os';
import { isAbort, throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { isPrivateAddress } from '#node/private-address';
import { WallClock } from '#node/wall-clock';
import type { ServerType, StoredServer } from '#shared/types/server-record';
import { getLanIpv4 } from '../../app/system-info';
import { onReachChange } from '../../online/backend';
import { getSupabaseCache, onRowChange } from '../../online/mirror';
import { getServerRecord, onServerListChange } from '../../servers/list';
import { claimRelayPort } from '../../servers/running';
import { checkPublicAddresses, writePublicAddress } from './bedrock';
import { FriendConnections } from './friend-connections';
import { openRelay, type Relay } from './ipv6-relay';
import {
  addOpenServerRecord,
  type OpenServerRecord,
  readOpenServerRecords,
  removeOpenServerRecord,
} from './open-server-records';
import { createIceOffer, type PeerOffer } from './peer-offer';
import { closePort, exposePort, type PortMapping } from './port-mapping';
import { whyNoFriendCanJoin, withdrawAddresses } from './published-addresses';

export { writePublicAddress };

const SUPPORTED_TYPES: readonly (ServerType | undefined)[] = [
  'paper',
  'vanilla',
  'fabric',
  'forge',
  'neoforge',
];

export type Exposure =
  | {
      readonly method: 'noop';
      readonly reason: 'unsupported-server-type' | 'not-signed-in' | 'no-friends' | 'not-shared';
    }
  | { readonly method: 'upnp'; readonly mapping: PortMapping }
  | { readonly method: 'fallback'; readonly relay?: Relay; readonly offer?: PeerOffer };

/** The connections that are open to friends during one run of a server. */
class OpenServer {
  readonly #end = new AbortController();
  readonly #closers: (() => unknown)[] = [];
  /** Set as soon as a connection may be open. */
  record: OpenServerRecord | undefined;
  /** The router could not be told to close the port. */
  #isPortOpen = false;
  /** Set when every possible connection is open. */
  connections: FriendConnections | undefined;
  /** When to check next whether friends can still use these connections. */
  nextCheckAt = 0;
  work: Promise<unknown> = Promise.resolve();

  constructor(
    readonly server: StoredServer,
    readonly port: number,
  ) {}

  get signal(): AbortSignal {
    return this.#end.signal;
  }

  /** Registers an opened connection, so that `end` closes it. If `end` was called already, it is closed at once. */
  async closeLater<Opened extends { close(): unknown }>(opening: Promise<Opened>): Promise<Opened> {
    const opened = await opening;
    this.#closers.push(() => opened.close());
    if (this.signal.aborted) await this.#close();
    throwIfAborted(this.signal);
    return opened;
  }

  /** Closes the connections on this computer first, then the router's port and the row that friends read. */
  async end(): Promise<void> {
    this.#end.abort();
    const closed = this.#close();
    await this.work.catch(() => {});
    await closed;
    if (!this.record) return;
    if (this.connections) await withdrawAddresses(this.record.cloudId, this.record.userId);
    await removeOpenServerRecord(this.record, { isPortOpen: this.#isPortOpen });
  }

  async #close(): Promise<void> {
    const closing = this.#closers.splice(0).map(async (close) => close());
    for (const result of await Promise.allSettled(closing)) {
      if (result.status === 'fulfilled') continue;
      this.#isPortOpen = true; // only closing the port on the router can fail
      console.warn('[P2P Manager] Could not close a connection for friends:', result.reason);
    }
  }
}

/** How often the router's port is renewed and the public address is checked. */
const CHECK_MS = 5 * 60_000;

const openServers = new Map<string, OpenServer>();
/** Closings in progress, by server id: a new run must not publish its row before the old row is deleted. */
const closings = new Map<string, Promise<void>>();

/** Running servers, by id, that no friend can join yet. */
const waitingForFriends = new Map<string, { readonly server: StoredServer; readonly port: number }>();

/** Returns undefined for a connection that cannot be opened, because there are others. */
async function undefinedOnFailure<Opened>(
  name: string,
  opening: Promise<Opened>,
  { signal }: OpenServer,
): Promise<Opened | undefined> {
  try {
    return await opening;
  } catch (error) {
    if (signal.aborted) throw error;
    console.log(`[P2P Manager] Could not set up the ${name}:`, error);
    return undefined;
  }
}

async function open(openServer: OpenServer): Promise<Exposure> {
  const { server, port } = openServer;
  if (!SUPPORTED_TYPES.includes(server.serverType))
    return { method: 'noop', reason: 'unsupported-server-type' };
  const cloudServerId = (await getServerRecord(server.id))?.supabaseLocalServerId;
  throwIfAborted(openServer.signal);
  const reason = whyNoFriendCanJoin();
  if (reason || !cloudServerId) {
    waitingForFriends.set(server.id, { server, port });
    return { method: 'noop', reason: reason ?? 'not-shared' };
  }

  openServer.record = {
    serverId: server.id,
    cloudId: cloudServerId,
    userId: getSupabaseCache().user?.id ?? '',
    port,
  };
  await undefinedOnFailure('record of open connections', addOpenServerRecord(openServer.record), openServer);
  const lanAddress = await getLanIpv4();
  const mapping = await undefinedOnFailure(
    'port of the router',
    openServer.closeLater(exposePort(port, openServer.signal)),
    openServer,
  );
  const openingRelay = async () => openRelay(port, await claimRelayPort(server, port));
  const [relay, offer] = mapping
    ? []
    : await Promise.all([
        undefinedOnFailure('IPv6 relay', openServer.closeLater(openingRelay()), openServer),
        undefinedOnFailure(
          'peer offer',
          openServer.closeLater(createIceOffer(server.id, port, openServer.signal)),
          openServer,
        ),
      ]);
  openServer.connections = new FriendConnections(port, { lanAddress, mapping, relay, offer });
  await undefinedOnFailure(
    'row for friends',
    openServer.connections.publish(cloudServerId, openServer.signal),
    openServer,
  );
  openServer.nextCheckAt = Date.now() + CHECK_MS;
  return mapping ? { method: 'upnp', mapping } : { method: 'fallback', relay, offer };
}

/**
 * Opens a running server to the friends of its signed-in owner: through the router, or else over IPv6 and
 * peer to peer. Everything stays open until `cleanupTunnelExposure` is called.
 */
export function handleTunnelExposure(server: StoredServer, port: number): Promise<Exposure> {
  const before = cleanupTunnelExposure(server.id);
  const openServer = new OpenServer(server, port);
  openServers.set(server.id, openServer);
  const work = before.then(() => {
    throwIfAborted(openServer.signal);
    return open(openServer);
  });
  openServer.work = work;
  return work;
}

function reopen({ server, port }: Pick<OpenServer, 'server' | 'port'>): void {
  handleTunnelExposure(server, port).catch((error) => {
    if (!isAbort(error))
      console.warn('[P2P Manager] Could not open the server to friends:', messageOf(error));
  });
}

/**
 * Opens running servers as soon as a friend can join: after a sign-in, a first friend or the server's row.
 * Then keeps the published addresses up to date.
 */
export function followFriends(): void {
  const openWaiting = () => {
    if (!whyNoFriendCanJoin()) for (const server of [...waitingForFriends.values()]) reopen(server);
  };
  onRowChange('friends', openWaiting);
  onServerListChange(openWaiting);
  onReachChange((isInReach) => isInReach && checkConnections());
  new WallClock((now) => {
    const before = ownAddresses;
    ownAddresses = JSON.stringify(networkInterfaces());
    void checkConnections(before === ownAddresses ? now : undefined);
    return undefined;
  }).wake();
}

let ownAddresses = '';

/**
 * Checks the open connections and public addresses that are due at this time; without a time, all of them.
 */
export async function checkConnections(dueAt = Number.MAX_SAFE_INTEGER): Promise<void> {
  const due = [...openServers.values()].filter(
    ({ connections, nextCheckAt }) => connections && nextCheckAt <= dueAt,
  );
  await Promise.all([...due.map(checkServer), checkPublicAddresses(dueAt)]);
}

/** Returns the current peer offer, or a new one if this computer's public address has changed. */
async function renewOffer(openServer: OpenServer, current?: PeerOffer): Promise<PeerOffer | undefined> {
  try {
    const offer = await createIceOffer(openServer.server.id, openServer.port, openServer.signal);
    // When the STUN service does not answer, an offer contains only the local address.
    const isWorse = current && isPrivateAddress(offer.ip) && !isPrivateAddress(current.ip);
    if (offer.ip !== current?.ip && !isWorse) return await openServer.closeLater(Promise.resolve(offer));
    offer.close();
  } catch (error) {
    if (current) throw error;
  }
  return current;
}

/** Renews and publishes a server's connections. After a failure, the next tick of the clock tries again. */
async function checkServer(openServer: OpenServer): Promise<void> {
  const { connections, record, signal } = openServer;
  if (!connections || !record) return;
  openServer.nextCheckAt = Number.POSITIVE_INFINITY;
  let nextCheckAt = 0;
  try {
    const state = await connections.renew((current) => renewOffer(openServer, current));
    if (state === 'lost') return signal.aborted ? undefined : reopen(openServer);
    await connections.publish(record.cloudId, signal);
    nextCheckAt = Date.now() + CHECK_MS;
  } catch (error) {
    if (!signal.aborted)
      console.warn(
        '[P2P Manager] Could not renew the connections for friends; trying again later:',
        messageOf(error),
      );
  }
  openServer.nextCheckAt = nextCheckAt;
}

/**
 * Closes what earlier runs have left open for this user: after a crash everything, or a port that the router did not
 * close.
 */
export async function closeStaleConnections(userId: string): Promise<void> {
  const stale = (await readOpenServerRecords()).filter(
    (record) => record.userId === userId && !openServers.has(record.serverId),
  );
  await Promise.all(
    stale.map((record) => {
      const close = async () => {
        const isPortInUse = [...openServers.values()].some(({ port }) => port === record.port);
        const closing = isPortInUse ? Promise.resolve() : closePort(record.port);
        const isPortOpen = await closing.then(
          () => false,
          () => true,
        );
        if (!record.isPortOnly) await withdrawAddresses(record.cloudId, userId);
        await removeOpenServerRecord(record, { isPortOpen });
      };
      return trackClosing(record.serverId, close());
    }),
  );
}

/** Tracks a closing by server. The server's next run opens its connections only after it. */
async function trackClosing(serverId: string, closing: Promise<unknown>): Promise<void> {
  const ending = Promise.all([closings.get(serverId), closing]).then(
    () => {},
    (error) => console.warn("[P2P Manager] Could not remove a stopped server from friends' lists:", error),
  );
  closings.set(serverId, ending);
  await ending;
  if (closings.get(serverId) === ending) closings.delete(serverId);
}

/** Closes a server to friends. */
export async function cleanupTunnelExposure(serverId: string): Promise<void> {
  waitingForFriends.delete(serverId);
  const openServer = openServers.get(serverId);
  if (!openServer) return closings.get(serverId);
  openServers.delete(serverId);
  await trackClosing(serverId, openServer.end());
}

/** Closes every server to friends, and waits for it. */
export async function closeExposures(): Promise<void> {
  await Promise.all([...openServers.keys()].map(cleanupTunnelExposure));
  await Promise.all(closings.values());
}
