import { messageOf } from '#node/errors';
import { FailureError, knownFailureOf } from '#node/failure';
import { isBedrockServer, isGeyserServer } from '#shared/rules/crossplay';
import { SERVER_KINDS, serverKindOf } from '#shared/rules/server-kinds';
import { stageOf } from '#shared/texts/stages';
import type { ConsolePhrase } from '#shared/types/contract/servers/live';
import type { ServerTunnelLink, StoredServer } from '#shared/types/server-record';
import type { TunnelInfo, TunnelType } from '#shared/types/tunnels';
import { getServerListSnapshot, getServerRecord, updateServerInList } from '../../servers/list';
import { getCachedServerStatus, getRunningGame } from '../../servers/live';
import { getCachedServerProperties } from '../../servers/properties';
import { getTunnelHolder, getTunnelInfo, getTunnelsHeldBy, setTunnelHolder, whenAgentIsKnown } from './cache';
import { isTunnelMissing } from './deleted';
import { clearLeftovers, deleteWhenPossible } from './leftovers';
import { changeTunnelWithRetry } from './pending-changes';
import { fetchAgentData } from './refresh';

/** Tunnels are open only while this is true, because before that another program may use the server's port. */
export const isServerOnline = (serverId: string): boolean =>
  getCachedServerStatus(serverId)?.status === 'online';

/** The port that a server's game uses, or will use. */
export const serverPortOf = ({ id, serverType }: StoredServer): number =>
  Number((getRunningGame(id)?.properties ?? getCachedServerProperties(id))?.['server-port']) ||
  (serverKindOf(serverType) ?? SERVER_KINDS.vanilla).usualPort;

export type Companion = 'mainBedrock' | 'mainVoiceChat';

/** The settings with which Geyser or the voice chat of a server has started. */
interface CompanionSettings {
  readonly port: number;
  /** How players find it through its tunnel. Null without a tunnel, undefined if the user manages that. */
  readonly access: string | null | undefined;
}

const companions = new Map<string, Readonly<Partial<Record<Companion, CompanionSettings>>>>();

/** Call at each start, when the settings of Geyser or the voice chat are written; undefined: the server has none. */
export const setCompanion = (
  serverId: string,
  companion: Companion,
  settings: CompanionSettings | undefined,
) => companions.set(serverId, { ...companions.get(serverId), [companion]: settings });

export const getCompanion = (serverId: string, companion: Companion): CompanionSettings | undefined =>
  companions.get(serverId)?.[companion];

/** Whether a tunnel leads to the game itself, and not to Geyser, the voice chat or another program. */
export const leadsToGame = (
  server: StoredServer,
  { mainJava, mainBedrock, mainVoiceChat }: ServerTunnelLink,
  tunnelType: TunnelType | undefined,
): boolean => {
  if (mainVoiceChat) return false;
  return isBedrockServer(server)
    ? mainBedrock === true || tunnelType === 'minecraft-bedrock'
    : mainJava === true || tunnelType === 'minecraft-java';
};

/** The local port for a tunnel of a server. Undefined when the server does not determine the port. */
export function getLocalPortFor(
  server: StoredServer,
  link: ServerTunnelLink,
  { tunnelType }: Partial<TunnelInfo> = {},
  serverPort = serverPortOf(server),
): number | undefined {
  if (link.mainVoiceChat) return getCompanion(server.id, 'mainVoiceChat')?.port;
  if (leadsToGame(server, link, tunnelType)) return serverPort;
  if (isBedrockServer(server)) return undefined;
  const isForGeyser = link.mainBedrock || tunnelType === 'nethernet';
  return isForGeyser ? (getCompanion(server.id, 'mainBedrock')?.port ?? server.bedrockPort) : undefined;
}

/** Current Bedrock games reach Geyser only through NetherNet, so a plain UDP tunnel is useless. */
const isOutdated = (server: StoredServer, { tunnelId, mainVoiceChat }: ServerTunnelLink): boolean =>
  isGeyserServer(server) && !mainVoiceChat && getTunnelInfo(tunnelId)?.tunnelType === 'minecraft-bedrock';

/** Switches off outdated tunnels of Bedrock players for good. */
async function retireTunnels(serverId: string, links: readonly ServerTunnelLink[]): Promise<void> {
  const usedByBedrock = new Set(links.flatMap(({ tunnelId, mainBedrock }) => (mainBedrock ? tunnelId : [])));
  if (usedByBedrock.size === 0) return;
  void closeAll([...usedByBedrock].filter((tunnelId) => getTunnelHolder(tunnelId) === undefined));
  await updateServerInList(serverId, ({ tunnels = [] }) => ({
    tunnels: tunnels.map((link) =>
      usedByBedrock.has(link.tunnelId) ? { ...link, mainBedrock: false } : link,
    ),
  }));
}

/** Whether players join through the tunnel, rather than use it for voice chat. */
const isForPlayers = (server: StoredServer, { tunnelId, mainJava, mainBedrock }: ServerTunnelLink): boolean =>
  mainJava ||
  mainBedrock ||
  (!isBedrockServer(server) && getTunnelInfo(tunnelId)?.tunnelType === 'minecraft-java');

/** The notice that the owner sees when a tunnel for players is not open. */
function noticeOf(server: StoredServer, { mainBedrock }: ServerTunnelLink, error: unknown): ConsolePhrase {
  if (isTunnelMissing(error)) return { failure: { code: 'serverTunnelGone', values: {} } };
  const failure = knownFailureOf(error);
  if (failure?.code === 'tunnelBelongsToRunning') return { failure };
  return stageOf(mainBedrock && !isBedrockServer(server) ? 'bedrockOnlyInYourNetwork' : 'onlyInYourNetwork');
}

/**
 * Opens the tunnels of a server. Returns a notice for the owner when one cannot be opened yet; that tunnel
 * is retried in the background.
 */
export async function openTunnels(
  serverId: string,
  signal?: AbortSignal,
): Promise<ConsolePhrase | undefined> {
  const server = await getServerRecord(serverId);
  const links = server?.tunnels ?? [];
  if (!server || links.length === 0 || signal?.aborted) return undefined;

  await retireTunnels(
    serverId,
    links.filter((link) => isOutdated(server, link)),
  );
  const useful = links.filter((link) => !isOutdated(server, link));
  const notices = await Promise.all(
    // Problems of Java players come first.
    [
      ...useful.filter(({ mainBedrock }) => !mainBedrock),
      ...useful.filter(({ mainBedrock }) => mainBedrock),
    ].map(async (link) => {
      const isReported = isForPlayers(server, link);
      try {
        await openTunnel(server, link);
      } catch (error) {
        console.warn('[Tunnels] A tunnel could not be opened:', messageOf(error));
        return isReported ? noticeOf(server, link, error) : undefined;
      }
    }),
  );
  return notices.find((notice) => notice !== undefined);
}

/**
 * Whether a tunnel belongs to an earlier server in the list: a copied server has the links of its original,
 * which keeps the tunnels.
 */
export function isTunnelOfOriginal({ id }: StoredServer, tunnelId: string): boolean {
  const first = getServerListSnapshot().find(({ tunnels = [] }) =>
    tunnels.some((link) => link.tunnelId === tunnelId),
  );
  return first !== undefined && first.id !== id;
}

/** Whether players who use a server's public address reach this server. */
export function hasOwnAddress(server: StoredServer): boolean {
  const { id, tunnels = [] } = server;
  const main = tunnels.find(({ mainJava }) => mainJava) ?? tunnels.find(({ mainBedrock }) => mainBedrock);
  return !main || getTunnelHolder(main.tunnelId) === id || !isTunnelOfOriginal(server, main.tunnelId);
}

/** Opens a server's own tunnel, with retries. A copy returns the tunnel when its original starts. */
export async function openTunnel(server: StoredServer, link: ServerTunnelLink): Promise<void> {
  const { tunnelId } = link;
  const holder = getTunnelHolder(tunnelId);
  if (holder !== undefined && holder !== server.id && isTunnelOfOriginal(server, tunnelId)) {
    const name = getServerListSnapshot().find(({ id }) => id === holder)?.name ?? holder;
    throw new FailureError('tunnelBelongsToRunning', { server: name });
  }
  setTunnelHolder(tunnelId, server.id);
  const localPort = getLocalPortFor(server, link, getTunnelInfo(tunnelId));
  await changeTunnelWithRetry(tunnelId, { enabled: true, localPort });
}

const closing = new Set<Promise<unknown>>();

/** Closes a server's tunnels, because another program may use its port next. */
export function closeTunnels(serverId: string): Promise<void> {
  const server = getServerListSnapshot().find(({ id }) => id === serverId);
  // The user may have added a tunnel while the server ran.
  const added = (server?.tunnels ?? []).filter(
    ({ tunnelId }) =>
      getTunnelHolder(tunnelId) === undefined && getTunnelInfo(tunnelId)?.status === 'enabled',
  );
  return closeAll([...getTunnelsHeldBy(serverId), ...added.map(({ tunnelId }) => tunnelId)]);
}

async function closeAll(tunnelIds: readonly string[]): Promise<void> {
  const work = Promise.allSettled(
    tunnelIds.map((tunnelId) => {
      setTunnelHolder(tunnelId, undefined);
      return changeTunnelWithRetry(tunnelId, { enabled: false });
    }),
  );
  closing.add(work);
  for (const result of await work.finally(() => closing.delete(work))) {
    if (result.status === 'rejected') {
      console.warn('[Tunnels] A tunnel could not be switched off yet:', messageOf(result.reason));
    }
  }
}

/** After the user has stopped a server, its tunnels are opened for running copies of it. */
export function openTunnelsForCopies(serverId: string): void {
  const servers = getServerListSnapshot();
  const freed = servers.find(({ id }) => id === serverId)?.tunnels ?? [];
  for (const server of servers) {
    if (server.id === serverId || !isServerOnline(server.id)) continue;
    for (const link of server.tunnels ?? []) {
      const isFree = getTunnelHolder(link.tunnelId) === undefined;
      if (!isFree || !freed.some(({ tunnelId }) => tunnelId === link.tunnelId)) continue;
      if (isOutdated(server, link)) continue;
      openTunnel(server, link).catch((error) =>
        console.warn('[Tunnels] Could not open a tunnel; trying again later:', messageOf(error)),
      );
    }
  }
}

/** Deletes the tunnels of a deleted server, except those that a copy of it uses. */
export async function deleteTunnelsOf({ tunnels = [] }: StoredServer): Promise<void> {
  const shared = new Set(
    getServerListSnapshot().flatMap((server) => (server.tunnels ?? []).map(({ tunnelId }) => tunnelId)),
  );
  const own = tunnels.map(({ tunnelId }) => tunnelId).filter((tunnelId) => !shared.has(tunnelId));
  for (const tunnelId of own) setTunnelHolder(tunnelId, undefined);
  if (own.length > 0) await deleteWhenPossible(own);
}

/**
 * Resolves when the service knows that the tunnels of all stopped servers are closed. Called when the
 * application quits.
 */
export async function waitForClosedTunnels(): Promise<void> {
  await Promise.all(closing);
}

/** Closes tunnels that an earlier run of the application has left open for servers that do not run. */
export async function closeStaleTunnels(): Promise<void> {
  await whenAgentIsKnown();
  await clearLeftovers();
  await fetchAgentData();
  const linked = new Set(
    getServerListSnapshot().flatMap(({ tunnels = [] }) => tunnels.map(({ tunnelId }) => tunnelId)),
  );
  const isStale = (tunnelId: string) =>
    getTunnelHolder(tunnelId) === undefined && getTunnelInfo(tunnelId)?.status === 'enabled';
  await closeAll([...linked].filter(isStale));
}

/**
 * Open tunnels of other servers. This server must not use the local ports that they lead to, or players of those
 * servers would join it.
 */
export const tunnelsOfOtherServers = (serverId: string): readonly TunnelInfo[] => {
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
