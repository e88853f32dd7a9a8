import { abortableSleep, isAbort } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { isBedrockServer, isGeyserServer } from '#shared/rules/crossplay';
import { SERVER_KINDS, serverKindOf } from '#shared/rules/server-kinds';
import type { ServerTunnelLink, StoredServer } from '#shared/types/server-record';
import type { TunnelInfo } from '#shared/types/tunnels';
import { getServerListSnapshot, getServerRecord, updateServerInList } from '../../servers/list';
import { getCachedServerProperties } from '../../servers/properties';
import { classifyPlayitError } from '../tunnel-service';
import { getTunnelInfo, whenAgentIsKnown } from './cache';
import { deleteTunnel, setTunnelState, type TunnelState } from './changes';
import { fetchAgentData } from './refresh';
import { wishFor } from './wishes';

/** Which server each tunnel is open for. */
const holders = new Map<string, string>();

export const holdTunnel = (tunnelId: string, serverId: string) => holders.set(tunnelId, serverId);
export const holderOf = (tunnelId: string): string | undefined => holders.get(tunnelId);

/** Where the game of a server listens. */
export const serverPortOf = ({ id, serverType }: StoredServer): number =>
  Number(getCachedServerProperties(id)?.['server-port']) ||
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
  if (isBedrockServer(server)) return link.mainBedrock ? serverPort : undefined;
  if (link.mainJava || tunnelType === 'minecraft-java') return serverPort;
  const isForGeyser = link.mainBedrock || tunnelType === 'nethernet';
  return isForGeyser ? (beside?.mainBedrock ?? server.bedrockPort) : undefined;
}

/** Games of today speak to Geyser through NetherNet alone: a plain UDP tunnel leads none of them there. */
const isOutdated = (server: StoredServer, { tunnelId, mainBedrock }: ServerTunnelLink): boolean =>
  isGeyserServer(server) &&
  mainBedrock === true &&
  getTunnelInfo(tunnelId)?.tunnelType === 'minecraft-bedrock';

const FIRST_PAUSE_MS = 3000;
const LONGEST_PAUSE_MS = 5 * 60_000;

/**
 * Brings a tunnel into a state, and tries again by itself until that has worked or something else is wanted. Answers
 * as the first attempt ends.
 */
function keepTrying(tunnelId: string, state: TunnelState): Promise<void> {
  const isWanted = wishFor(tunnelId);
  const once = () => setTunnelState(tunnelId, state, isWanted, { retry: false });
  const first = once();
  const tryAgain = async (error: unknown) => {
    let last = error;
    for (let pauseMs = FIRST_PAUSE_MS; isWanted(); pauseMs = Math.min(pauseMs * 2, LONGEST_PAUSE_MS)) {
      if (classifyPlayitError(last).code === 'TunnelNotFound') return;
      await abortableSleep(pauseMs);
      if (!isWanted()) return;
      last = await once().catch((again) => again);
      if (last === undefined) return;
    }
  };
  first.catch(tryAgain);
  return first;
}

/** Lets players from everywhere come in. Fails when a tunnel is not open yet; it is tried again by itself. */
export async function openTunnels(serverId: string, signal?: AbortSignal): Promise<void> {
  const server = await getServerRecord(serverId);
  const links = server?.tunnels ?? [];
  if (!server || links.length === 0 || signal?.aborted) return;

  const outdated = links.filter((link) => isOutdated(server, link));
  if (outdated.length > 0) {
    const ids = new Set(outdated.map(({ tunnelId }) => tunnelId));
    await updateServerInList(serverId, ({ tunnels = [] }) => ({
      tunnels: tunnels.map((link) => (ids.has(link.tunnelId) ? { ...link, mainBedrock: false } : link)),
    }));
  }
  const opened = await Promise.allSettled(
    links.filter((link) => !outdated.includes(link)).map((link) => openTunnel(server, link)),
  );
  const failure = opened.find(({ status }) => status === 'rejected');
  if (failure?.status === 'rejected' && !isAbort(failure.reason)) throw failure.reason;
}

async function openTunnel(server: StoredServer, link: ServerTunnelLink): Promise<void> {
  const { tunnelId } = link;
  const holder = holders.get(tunnelId);
  if (holder !== undefined && holder !== server.id) {
    const name = getServerListSnapshot().find(({ id }) => id === holder)?.name ?? holder;
    throw new FailureError('tunnelBelongsToRunning', { server: name });
  }
  holders.set(tunnelId, server.id);
  const localPort = portBehind(server, link, getTunnelInfo(tunnelId));
  await keepTrying(tunnelId, { enabled: true, localPort });
}

const closing = new Set<Promise<unknown>>();

/** Whatever listens next where the game did must not be open to everybody. */
export function closeTunnels(serverId: string): Promise<void> {
  const server = getServerListSnapshot().find(({ id }) => id === serverId);
  // The user may have given it a tunnel while it ran.
  const added = (server?.tunnels ?? []).filter(
    ({ tunnelId }) => !holders.has(tunnelId) && getTunnelInfo(tunnelId)?.status === 'enabled',
  );
  const held = [...holders].flatMap(([tunnelId, holder]) => (holder === serverId ? tunnelId : []));
  return closeAll([...held, ...added.map(({ tunnelId }) => tunnelId)]);
}

async function closeAll(tunnelIds: readonly string[]): Promise<void> {
  const work = Promise.allSettled(
    tunnelIds.map((tunnelId) => {
      holders.delete(tunnelId);
      return keepTrying(tunnelId, { enabled: false });
    }),
  );
  closing.add(work);
  for (const result of await work.finally(() => closing.delete(work))) {
    if (result.status === 'rejected') {
      console.warn('[Tunnels] A tunnel could not be switched off yet:', messageOf(result.reason));
    }
  }
}

/** With a server go its tunnels, as the user was told, unless a copy of it has them as well. */
export async function deleteTunnelsOf({ name, tunnels = [] }: StoredServer): Promise<void> {
  const shared = new Set(
    getServerListSnapshot().flatMap((server) => (server.tunnels ?? []).map(({ tunnelId }) => tunnelId)),
  );
  for (const { tunnelId } of tunnels) {
    if (shared.has(tunnelId)) continue;
    holders.delete(tunnelId);
    await deleteTunnel(tunnelId).catch((error) =>
      console.error(`[Tunnels] A tunnel of ${name} is still there:`, messageOf(error)),
    );
  }
}

/** For the end of the application: resolves when the service has heard of each server that has stopped. */
export async function tunnelsClosed(): Promise<void> {
  await Promise.all(closing);
}

/** Switches off what an earlier run of the application has left open to servers that do not run. */
export async function closeStrayTunnels(): Promise<void> {
  await whenAgentIsKnown();
  await fetchAgentData();
  const linked = new Set(
    getServerListSnapshot().flatMap(({ tunnels = [] }) => tunnels.map(({ tunnelId }) => tunnelId)),
  );
  const isStray = (tunnelId: string) =>
    !holders.has(tunnelId) && getTunnelInfo(tunnelId)?.status === 'enabled';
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
