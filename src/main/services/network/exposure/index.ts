/* Ways for friends into a running server, beside its tunnels. */
import { isAbort, throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import type { ServerType, StoredServer } from '#shared/types/server-record';
import { getLanIpv4 } from '../../app/system-info';
import { onRowChange } from '../../online/mirror';
import { getServerRecord, onServerListChange } from '../../servers/list';
import { claimRelayPort } from '../../servers/running';
import { openRelay, type Relay } from './ipv6-relay';
import { createIceOffer, type PeerOffer } from './peer-offer';
import { exposePort, type PortMapping } from './port-mapping';
import { publishWays, whyNobodyComes, withdrawWays } from './published';

const EXPOSED: readonly (ServerType | undefined)[] = ['paper', 'vanilla', 'fabric', 'forge', 'neoforge'];

export type Exposure =
  | {
      readonly method: 'noop';
      readonly reason: 'unsupported-server-type' | 'not-signed-in' | 'no-friends' | 'not-shared';
    }
  | { readonly method: 'upnp'; readonly mapping: PortMapping }
  | { readonly method: 'fallback'; readonly relay?: Relay; readonly offer?: PeerOffer };

/** What was opened for one run of a server. */
class Openings {
  readonly #end = new AbortController();
  readonly #closers: (() => unknown)[] = [];
  /** The id of the row that friends may read. */
  cloudId: string | undefined;
  work: Promise<unknown> = Promise.resolve();

  get signal(): AbortSignal {
    return this.#end.signal;
  }

  /** Remembers to close it. What comes too late is closed at once. */
  async keep<Opened extends { close(): unknown }>(opening: Promise<Opened>): Promise<Opened> {
    const opened = await opening;
    this.#closers.push(() => opened.close());
    if (this.signal.aborted) await this.#close();
    throwIfAborted(this.signal);
    return opened;
  }

  /** Closes at once what is on this computer, and then tells the router and the friends. */
  async end(): Promise<void> {
    this.#end.abort();
    const closed = this.#close();
    await this.work.catch(() => {});
    await closed;
    if (this.cloudId) await withdrawWays(this.cloudId);
  }

  async #close(): Promise<void> {
    const closing = this.#closers.splice(0).map(async (close) => close());
    for (const result of await Promise.allSettled(closing)) {
      if (result.status === 'rejected') console.warn('[P2P Manager] A way in was not closed:', result.reason);
    }
  }
}

const openings = new Map<string, Openings>();
/** By server: a new row must not be taken for the old one. */
const endings = new Map<string, Promise<void>>();

/** Running servers, by id, that nobody could come to so far. */
const waiting = new Map<string, { readonly server: StoredServer; readonly port: number }>();

/** A way that cannot be opened here is no failure: there are others. */
async function orNone<Opened>(
  name: string,
  opening: Promise<Opened>,
  { signal }: Openings,
): Promise<Opened | undefined> {
  try {
    return await opening;
  } catch (error) {
    if (signal.aborted) throw error;
    console.log(`[P2P Manager] No ${name}:`, error);
    return undefined;
  }
}

async function open(server: StoredServer, port: number, kept: Openings): Promise<Exposure> {
  if (!EXPOSED.includes(server.serverType)) return { method: 'noop', reason: 'unsupported-server-type' };
  const cloudId = (await getServerRecord(server.id))?.supabaseLocalServerId;
  throwIfAborted(kept.signal);
  const reason = whyNobodyComes();
  if (reason || !cloudId) {
    waiting.set(server.id, { server, port });
    return { method: 'noop', reason: reason ?? 'not-shared' };
  }

  const mapping = await orNone('port of the router', kept.keep(exposePort(port, kept.signal)), kept);
  const openingRelay = async () => openRelay(port, await claimRelayPort(server, port));
  const [relay, offer] = mapping
    ? []
    : await Promise.all([
        orNone('IPv6 relay', kept.keep(openingRelay()), kept),
        orNone('peer offer', kept.keep(createIceOffer(server.id, port, kept.signal)), kept),
      ]);

  kept.cloudId = cloudId;
  const ways = {
    port: String(mapping?.port ?? port),
    ipv4: mapping?.host ?? null,
    LAN_ip: await getLanIpv4(),
    ipv6: relay?.ip ?? null,
    ipv6_port: relay ? String(relay.port) : null,
    ICE_ufrag: offer?.ufrag ?? null,
    ICE_pwd: offer?.pwd ?? null,
    ICE_ip: offer?.ip ?? null,
    ICE_port: offer ? String(offer.port) : null,
  };
  await orNone('row for friends', publishWays(cloudId, ways, kept.signal), kept);
  return mapping ? { method: 'upnp', mapping } : { method: 'fallback', relay, offer };
}

/**
 * Opens a running server for the friends of its signed-in owner: through the router, or else over IPv6 and as a peer.
 * Everything stays open until `cleanupTunnelExposure`.
 */
export function handleTunnelExposure(server: StoredServer, port: number): Promise<Exposure> {
  const before = cleanupTunnelExposure(server.id);
  const kept = new Openings();
  openings.set(server.id, kept);
  const work = before.then(() => {
    throwIfAborted(kept.signal);
    return open(server, port, kept);
  });
  kept.work = work;
  return work;
}

/** Opens running servers as soon as somebody can come: after a sign-in, with the first friend or the row of the server. */
export function followFriends(): void {
  const tryAgain = () => {
    if (whyNobodyComes()) return;
    for (const { server, port } of [...waiting.values()]) {
      handleTunnelExposure(server, port).catch((error) => {
        if (!isAbort(error)) console.warn('[P2P Manager] Friends cannot join:', messageOf(error));
      });
    }
  };
  onRowChange('friends', tryAgain);
  onServerListChange(tryAgain);
}

/** Closes every way that friends had into a server. */
export async function cleanupTunnelExposure(serverId: string): Promise<void> {
  waiting.delete(serverId);
  const kept = openings.get(serverId);
  const before = endings.get(serverId);
  if (!kept) return before;
  openings.delete(serverId);
  const ending = Promise.all([before, kept.end()]).then(
    () => {},
    (error) => console.warn('[P2P Manager] Friends still see a server that is gone:', error),
  );
  endings.set(serverId, ending);
  await ending;
  if (endings.get(serverId) === ending) endings.delete(serverId);
}

/** Resolves when nothing is being closed any more. */
export async function exposuresClosed(): Promise<void> {
  await Promise.all([...openings.keys()].map(cleanupTunnelExposure));
  await Promise.all(endings.values());
}
