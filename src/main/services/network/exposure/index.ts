/* Ways for friends into a running server, beside its tunnels. */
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
import { openRelay, type Relay } from './ipv6-relay';
import { forgetOpen, noteOpen, type OpenNote, readNotes } from './open-notes';
import { createIceOffer, type PeerOffer } from './peer-offer';
import { closePort, exposePort, type PortMapping } from './port-mapping';
import { whyNobodyComes, withdrawWays } from './published';
import { Ways } from './ways';

export { placePublicAddress } from './bedrock';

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
  /** Set as soon as anything may be open. */
  note: OpenNote | undefined;
  /** Set when everything is open that can be. */
  ways: Ways | undefined;
  /** When it is time to look whether friends still find these ways. */
  nextLook = 0;
  work: Promise<unknown> = Promise.resolve();

  constructor(
    readonly server: StoredServer,
    readonly port: number,
  ) {}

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
    if (!this.note) return;
    if (this.ways) await withdrawWays(this.note.cloudId, this.note.userId);
    await forgetOpen(this.note);
  }

  async #close(): Promise<void> {
    const closing = this.#closers.splice(0).map(async (close) => close());
    for (const result of await Promise.allSettled(closing)) {
      if (result.status === 'rejected') console.warn('[P2P Manager] A way in was not closed:', result.reason);
    }
  }
}

/** So often the router is asked to go on, and whether it has another public address. */
const LOOK_MS = 5 * 60_000;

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

async function open(kept: Openings): Promise<Exposure> {
  const { server, port } = kept;
  if (!EXPOSED.includes(server.serverType)) return { method: 'noop', reason: 'unsupported-server-type' };
  const cloudId = (await getServerRecord(server.id))?.supabaseLocalServerId;
  throwIfAborted(kept.signal);
  const reason = whyNobodyComes();
  if (reason || !cloudId) {
    waiting.set(server.id, { server, port });
    return { method: 'noop', reason: reason ?? 'not-shared' };
  }

  kept.note = { serverId: server.id, cloudId, userId: getSupabaseCache().user?.id ?? '', port };
  await orNone('note of what is open', noteOpen(kept.note), kept);
  const lanAddress = await getLanIpv4();
  const mapping = await orNone('port of the router', kept.keep(exposePort(port, kept.signal)), kept);
  const openingRelay = async () => openRelay(port, await claimRelayPort(server, port));
  const [relay, offer] = mapping
    ? []
    : await Promise.all([
        orNone('IPv6 relay', kept.keep(openingRelay()), kept),
        orNone('peer offer', kept.keep(createIceOffer(server.id, port, kept.signal)), kept),
      ]);
  kept.ways = new Ways(port, { lanAddress, mapping, relay, offer });
  await orNone('row for friends', kept.ways.publish(cloudId, kept.signal), kept);
  kept.nextLook = Date.now() + LOOK_MS;
  return mapping ? { method: 'upnp', mapping } : { method: 'fallback', relay, offer };
}

/**
 * Opens a running server for the friends of its signed-in owner: through the router, or else over IPv6 and as a peer.
 * Everything stays open until `cleanupTunnelExposure`.
 */
export function handleTunnelExposure(server: StoredServer, port: number): Promise<Exposure> {
  const before = cleanupTunnelExposure(server.id);
  const kept = new Openings(server, port);
  openings.set(server.id, kept);
  const work = before.then(() => {
    throwIfAborted(kept.signal);
    return open(kept);
  });
  kept.work = work;
  return work;
}

function openAnew({ server, port }: Pick<Openings, 'server' | 'port'>): void {
  handleTunnelExposure(server, port).catch((error) => {
    if (!isAbort(error)) console.warn('[P2P Manager] Friends cannot join:', messageOf(error));
  });
}

/**
 * Opens running servers as soon as a friend can come: after a sign-in, with the first friend or the row of the server.
 * From then on, friends are told when the addresses of this computer change.
 */
export function followFriends(): void {
  const tryAgain = () => {
    if (!whyNobodyComes()) for (const server of [...waiting.values()]) openAnew(server);
  };
  onRowChange('friends', tryAgain);
  onServerListChange(tryAgain);
  onReachChange((isInReach) => isInReach && lookAfterWays());
  new WallClock((now) => {
    const before = ownAddresses;
    ownAddresses = JSON.stringify(networkInterfaces());
    void lookAfterWays(before === ownAddresses ? now : undefined);
    return undefined;
  }).wake();
}

let ownAddresses = '';

/** Checks the ways into running servers: those that are due at this time, or all of them. */
export async function lookAfterWays(dueAt = Number.MAX_SAFE_INTEGER): Promise<void> {
  const due = [...openings.values()].filter(({ ways, nextLook }) => ways && nextLook <= dueAt);
  await Promise.all(due.map(lookAfter));
}

/** The offer that friends know, or another one when the internet sees this computer elsewhere now. */
async function renewOffer(kept: Openings, known?: PeerOffer): Promise<PeerOffer | undefined> {
  try {
    const offer = await createIceOffer(kept.server.id, kept.port, kept.signal);
    // Without an answer from outside, an offer names the address in the home network.
    const isWorse = known && isPrivateAddress(offer.ip) && !isPrivateAddress(known.ip);
    if (offer.ip !== known?.ip && !isWorse) return await kept.keep(Promise.resolve(offer));
    offer.close();
  } catch (error) {
    if (known) throw error;
  }
  return known;
}

/** What fails is tried again at the next turn of the clock. */
async function lookAfter(kept: Openings): Promise<void> {
  const { ways, note, signal } = kept;
  if (!ways || !note) return;
  kept.nextLook = Number.POSITIVE_INFINITY;
  let nextLook = 0;
  try {
    const way = await ways.renew((known) => renewOffer(kept, known));
    if (way === 'lost') return signal.aborted ? undefined : openAnew(kept);
    await ways.publish(note.cloudId, signal);
    nextLook = Date.now() + LOOK_MS;
  } catch (error) {
    if (!signal.aborted)
      console.warn('[P2P Manager] The ways for friends are checked later:', messageOf(error));
  }
  kept.nextLook = nextLook;
}

/** Closes what an earlier run of the application has left open for this user, because it could not end by itself. */
export async function closeStrayWays(userId: string): Promise<void> {
  const strays = (await readNotes()).filter((note) => note.userId === userId && !openings.has(note.serverId));
  await Promise.all(
    strays.map((note) => {
      const close = async () => {
        const isTaken = [...openings.values()].some(({ port }) => port === note.port);
        if (!isTaken) await closePort(note.port).catch(() => {}); // the router itself closes it within the hour
        await withdrawWays(note.cloudId, userId);
        await forgetOpen(note);
      };
      return endInTurn(note.serverId, close());
    }),
  );
}

/** The next run of a server opens its ways when this is over. */
async function endInTurn(serverId: string, closing: Promise<unknown>): Promise<void> {
  const ending = Promise.all([endings.get(serverId), closing]).then(
    () => {},
    (error) => console.warn('[P2P Manager] Friends still see a server that is gone:', error),
  );
  endings.set(serverId, ending);
  await ending;
  if (endings.get(serverId) === ending) endings.delete(serverId);
}

/** Closes every way that friends had into a server. */
export async function cleanupTunnelExposure(serverId: string): Promise<void> {
  waiting.delete(serverId);
  const kept = openings.get(serverId);
  if (!kept) return endings.get(serverId);
  openings.delete(serverId);
  await endInTurn(serverId, kept.end());
}

/** Resolves when nothing is being closed any more. */
export async function exposuresClosed(): Promise<void> {
  await Promise.all([...openings.keys()].map(cleanupTunnelExposure));
  await Promise.all(endings.values());
}
