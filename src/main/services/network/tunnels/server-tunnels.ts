import { messageOf } from '#node/errors';
import { FailureError, knownFailureOf } from '#node/failure';
import { isBedrockServer, isGeyserServer } from '#shared/rules/crossplay';
import { SERVER_KINDS, serverKindOf } from '#shared/rules/server-kinds';
import { stageOf } from '#shared/texts/stages';
import type { ConsolePhrase } from '#shared/types/contract/servers/live';
import type { ServerTunnelLink, StoredServer } from '#shared/types/server-record';
import type { TunnelInfo } from '#shared/types/tunnels';
import { getServerListSnapshot, getServerRecord, updateServerInList } from '../../servers/list';
import { getCachedServerStatus, runningGame } from '../../servers/live';
import { getCachedServerProperties } from '../../servers/properties';
import { getTunnelInfo, heldBy, holderOf, holdTunnel, whenAgentIsKnown } from './cache';
import { isGone } from './deleted';
import { clearLeftovers, deleteWhenPossible } from './leftovers';
import { fetchAgentData } from './refresh';
import { insistOnTunnel } from './wishes';

/** Until a server is ready, its port may belong to anything. */
export const letsPlayersIn = (serverId: string): boolean =>
  getCachedServerStatus(serverId)?.status === 'online';

/** Where the game of a server listens, or will listen. */
export const serverPortOf = ({ id, serverType }: StoredServer): number =>
  Number((runningGame(id)?.properties ?? getCachedServerProperties(id))?.['server-port']) ||
  (serverKindOf(serverType) ?? SERVER_KINDS.vanilla).usualPort;

type Companion = 'mainBedrock' | 'mainVoiceChat';

/** Where Geyser and the voice chat of a server listen, since its last start. */
const portsBeside = new Map<string, Readonly<Partial<Record<Companion, number>>>>();

/** The tunnels for these lead there from now on. */
export const notePortBeside = (serverId: string, companion: Companion, port: number) =>
  portsBeside.set(serverId, { ...portsBeside.get(serverId), [companion]: port });

/** Where a tunnel of a server has to lead. Nothing for one whose port something else than the game decides. */
export function portBehind(
  server: StoredServer,
  link: ServerTunnelLink,
  { tunnelType }: Partial<TunnelInfo> = {},
  serverPort = serverPortOf(server),
): number | undefined {
  const beside = portsBeside.get(server.id);
  if (link.mainVoiceChat) return beside?.mainVoiceChat;
  if (isBedrockServer(server)) {
    return link.mainBedrock || tunnelType === 'minecraft-bedrock' ? serverPort : undefined;
  }
  if (link.mainJava || tunnelType === 'minecraft-java') return serverPort;
  const isForGeyser = link.mainBedrock || tunnelType === 'nethernet';
  return isForGeyser ? (beside?.mainBedrock ?? server.bedrockPort) : undefined;
}

/** Games of today speak to Geyser through NetherNet alone: a plain UDP tunnel leads none of them there. */
const isOutdated = (server: StoredServer, { tunnelId, mainVoiceChat }: ServerTunnelLink): boolean =>
  isGeyserServer(server) && !mainVoiceChat && getTunnelInfo(tunnelId)?.tunnelType === 'minecraft-bedrock';

/** Switches tunnels off for good that Bedrock players were given. */
async function retire(serverId: string, links: readonly ServerTunnelLink[]): Promise<void> {
  const given = new Set(links.flatMap(({ tunnelId, mainBedrock }) => (mainBedrock ? tunnelId : [])));
  if (given.size === 0) return;
  void closeAll([...given].filter((tunnelId) => holderOf(tunnelId) === undefined));
  await updateServerInList(serverId, ({ tunnels = [] }) => ({
    tunnels: tunnels.map((link) => (given.has(link.tunnelId) ? { ...link, mainBedrock: false } : link)),
  }));
}

/** Whether players come in through a tunnel, and not just what they say to each other. */
const isWayIn = (server: StoredServer, { tunnelId, mainJava, mainBedrock }: ServerTunnelLink): boolean =>
  mainJava ||
  mainBedrock ||
  (!isBedrockServer(server) && getTunnelInfo(tunnelId)?.tunnelType === 'minecraft-java');

/** What players outside are told of a way in that is not open. */
function noticeOf(server: StoredServer, { mainBedrock }: ServerTunnelLink, error: unknown): ConsolePhrase {
  if (isGone(error)) return { failure: { code: 'serverTunnelGone', values: {} } };
  const failure = knownFailureOf(error);
  if (failure?.code === 'tunnelBelongsToRunning') return { failure };
  return stageOf(mainBedrock && !isBedrockServer(server) ? 'bedrockOnlyInYourNetwork' : 'onlyInYourNetwork');
}

/**
 * Lets players from everywhere come in. Answers what the player must know of a way in that is not open yet; it is tried
 * again by itself.
 */
export async function openTunnels(
  serverId: string,
  signal?: AbortSignal,
): Promise<ConsolePhrase | undefined> {
  const server = await getServerRecord(serverId);
  const links = server?.tunnels ?? [];
  if (!server || links.length === 0 || signal?.aborted) return undefined;

  await retire(
    serverId,
    links.filter((link) => isOutdated(server, link)),
  );
  const useful = links.filter((link) => !isOutdated(server, link));
  const notices = await Promise.all(
    // What keeps Java players out is told first.
    [
      ...useful.filter(({ mainBedrock }) => !mainBedrock),
      ...useful.filter(({ mainBedrock }) => mainBedrock),
    ].map(async (link) => {
      const tells = isWayIn(server, link);
      try {
        await openTunnel(server, link);
      } catch (error) {
        console.warn('[Tunnels] A tunnel could not be opened:', messageOf(error));
        return tells ? noticeOf(server, link, error) : undefined;
      }
    }),
  );
  return notices.find((notice) => notice !== undefined);
}

/** A copy has links to the tunnels of its original, which stands before it on the list and keeps them. */
export function isTunnelOfOriginal({ id }: StoredServer, tunnelId: string): boolean {
  const first = getServerListSnapshot().find(({ tunnels = [] }) =>
    tunnels.some((link) => link.tunnelId === tunnelId),
  );
  return first !== undefined && first.id !== id;
}

/** Whether players who come to the public address of a server find that server there. */
export function hasOwnAddress(server: StoredServer): boolean {
  const { id, tunnels = [] } = server;
  const main = tunnels.find(({ mainJava }) => mainJava) ?? tunnels.find(({ mainBedrock }) => mainBedrock);
  return !main || holderOf(main.tunnelId) === id || !isTunnelOfOriginal(server, main.tunnelId);
}

/**
 * Lets players of a server that runs in through a tunnel of its own, be it later. A copy gives the tunnel back when its
 * original starts.
 */
export async function openTunnel(server: StoredServer, link: ServerTunnelLink): Promise<void> {
  const { tunnelId } = link;
  const holder = holderOf(tunnelId);
  if (holder !== undefined && holder !== server.id && isTunnelOfOriginal(server, tunnelId)) {
    const name = getServerListSnapshot().find(({ id }) => id === holder)?.name ?? holder;
    throw new FailureError('tunnelBelongsToRunning', { server: name });
  }
  holdTunnel(tunnelId, server.id);
  const localPort = portBehind(server, link, getTunnelInfo(tunnelId));
  await insistOnTunnel(tunnelId, { enabled: true, localPort });
}

const closing = new Set<Promise<unknown>>();

/** Whatever listens next where the game did must not be open to everybody. */
export function closeTunnels(serverId: string): Promise<void> {
  const server = getServerListSnapshot().find(({ id }) => id === serverId);
  // The user may have given it a tunnel while it ran.
  const added = (server?.tunnels ?? []).filter(
    ({ tunnelId }) => holderOf(tunnelId) === undefined && getTunnelInfo(tunnelId)?.status === 'enabled',
  );
  return closeAll([...heldBy(serverId), ...added.map(({ tunnelId }) => tunnelId)]);
}

async function closeAll(tunnelIds: readonly string[]): Promise<void> {
  const work = Promise.allSettled(
    tunnelIds.map((tunnelId) => {
      holdTunnel(tunnelId, undefined);
      return insistOnTunnel(tunnelId, { enabled: false });
    }),
  );
  closing.add(work);
  for (const result of await work.finally(() => closing.delete(work))) {
    if (result.status === 'rejected') {
      console.warn('[Tunnels] A tunnel could not be switched off yet:', messageOf(result.reason));
    }
  }
}

/** The user has stopped a server: its copies that run beside it get the tunnels that it kept from them. */
export function passOnTunnels(serverId: string): void {
  const servers = getServerListSnapshot();
  const freed = servers.find(({ id }) => id === serverId)?.tunnels ?? [];
  for (const server of servers) {
    if (server.id === serverId || !letsPlayersIn(server.id)) continue;
    for (const link of server.tunnels ?? []) {
      const isFree = holderOf(link.tunnelId) === undefined;
      if (!isFree || !freed.some(({ tunnelId }) => tunnelId === link.tunnelId)) continue;
      if (isOutdated(server, link)) continue;
      openTunnel(server, link).catch((error) =>
        console.warn('[Tunnels] A tunnel is opened later:', messageOf(error)),
      );
    }
  }
}

/** With a server go its tunnels, as the user was told, unless a copy of it has them as well. */
export async function deleteTunnelsOf({ tunnels = [] }: StoredServer): Promise<void> {
  const shared = new Set(
    getServerListSnapshot().flatMap((server) => (server.tunnels ?? []).map(({ tunnelId }) => tunnelId)),
  );
  const own = tunnels.map(({ tunnelId }) => tunnelId).filter((tunnelId) => !shared.has(tunnelId));
  for (const tunnelId of own) holdTunnel(tunnelId, undefined);
  if (own.length > 0) await deleteWhenPossible(own);
}

/** For the end of the application: resolves when the service has heard of each server that has stopped. */
export async function tunnelsClosed(): Promise<void> {
  await Promise.all(closing);
}

/** Switches off what an earlier run of the application has left open to servers that do not run. */
export async function closeStrayTunnels(): Promise<void> {
  await whenAgentIsKnown();
  await clearLeftovers();
  await fetchAgentData();
  const linked = new Set(
    getServerListSnapshot().flatMap(({ tunnels = [] }) => tunnels.map(({ tunnelId }) => tunnelId)),
  );
  const isStray = (tunnelId: string) =>
    holderOf(tunnelId) === undefined && getTunnelInfo(tunnelId)?.status === 'enabled';
  await closeAll([...linked].filter(isStray));
}

/** Where tunnels of other servers still lead: players who come through them must not meet this one. */
export const portsBehindOtherTunnels = (serverId: string): readonly TunnelInfo[] => {
  const linksOf = (isOurs: boolean) =>
    getServerListSnapshot().flatMap(({ id, tunnels = [] }) =>
      (id === serverId) === isOurs ? tunnels.map(({ tunnelId }) => tunnelId) : [],
    );
  const own = new Set(linksOf(true));
  return linksOf(false).flatMap((tunnelId) => {
    const tunnel = own.has(tunnelId) ? undefined : getTunnelInfo(tunnelId);
    return tunnel?.status === 'enabled' ? tunnel : [];
  });
};
