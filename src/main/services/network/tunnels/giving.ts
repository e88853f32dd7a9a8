import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { isBedrockServer } from '#shared/rules/crossplay';
import { canHaveTunnel } from '#shared/rules/server-kinds';
import { TUNNEL_KINDS } from '#shared/rules/tunnel-kinds';
import { mainFlagOf, withLink, withMain } from '#shared/rules/tunnel-links';
import type { ServerTunnelLink, StoredServer } from '#shared/types/server-record';
import type { TunnelType } from '#shared/types/tunnels';
import { changeServerList, findServer } from '../../servers/list';
import { getCachedServerProperties } from '../../servers/properties';
import { getTunnelInfo, holderOf, holdTunnel } from './cache';
import { type CreatedTunnel, createTunnel, dropNewTunnel } from './creation';
import { keepNewTunnel } from './leftovers';
import { letsPlayersIn, openTunnel, portBehind } from './server-tunnels';
import { changeTunnel } from './wishes';

type Links = readonly ServerTunnelLink[];

interface Target {
  /** Where the server listens now, if its properties do not say so yet. */
  readonly port?: number;
  readonly isOpen: boolean;
}

/**
 * Points a tunnel at a server, whoever has it now. The returned function gives it back; so does a failure. Nobody's
 * record changes.
 */
export async function takeOver(
  server: StoredServer,
  link: ServerTunnelLink,
  { port, isOpen }: Target,
): Promise<() => Promise<void>> {
  const { tunnelId } = link;
  const before = getTunnelInfo(tunnelId);
  if (!before) throw new FailureError('tunnelChoiceGone');
  const holder = holderOf(tunnelId);
  const undo = () => {
    holdTunnel(tunnelId, holder);
    const { localPort, status } = before;
    return changeTunnel(tunnelId, { localPort, enabled: status === 'enabled' });
  };
  holdTunnel(tunnelId, isOpen ? server.id : undefined);
  const localPort = portBehind(server, link, before, port) ?? before.localPort;
  try {
    await changeTunnel(tunnelId, { localPort, enabled: isOpen });
  } catch (error) {
    void undo().catch(() => {});
    throw error;
  }
  return undo;
}

/** Changes the tunnels of a server. It alone has the named ones from then on: the others lose them in the same moment. */
export async function changeLinks(
  serverId: string,
  tunnelIds: readonly string[],
  change: (others: Links) => Links,
): Promise<void> {
  const isTaken = ({ tunnelId }: ServerTunnelLink) => tunnelIds.includes(tunnelId);
  await changeServerList((servers) => {
    if (!servers.some(({ id }) => id === serverId)) throw new FailureError('serverNotFound', { serverId });
    return servers.map((server) => {
      const { tunnels = [] } = server;
      const others = tunnels.filter((link) => !isTaken(link));
      if (server.id === serverId) return { ...server, tunnels: change(others) };
      return others.length === tunnels.length ? server : { ...server, tunnels: others };
    });
  });
}

/** Who gets a tunnel. */
interface Receiver {
  readonly serverId: string;
  /** Players come through it from now on, and not through the one that they had before. */
  readonly isMain?: boolean;
}

/** Fails for a server that nobody can reach through a tunnel, as far as its own settings tell. */
export function checkTakesTunnels(server: StoredServer): void {
  if (isBedrockServer(server) && !canHaveTunnel(getCachedServerProperties(server.id) ?? {})) {
    throw new FailureError('tunnelNotForBedrockServer');
  }
}

/**
 * Gives a tunnel to a server, and takes it from every other one: it leads to where that server listens, and is open
 * exactly while players can play there. A failure leaves everything as it was.
 */
export async function giveTunnel(tunnelId: string, { serverId, isMain = false }: Receiver): Promise<void> {
  const server = await findServer(serverId);
  checkTakesTunnels(server);
  const flag = mainFlagOf(getTunnelInfo(tunnelId)?.tunnelType, server);
  const withTunnel = (others: Links): Links => {
    const links = withLink(others, tunnelId, flag);
    return isMain && flag ? withMain(links, tunnelId, flag, true) : links;
  };
  const link = withTunnel(server.tunnels ?? []).find((one) => one.tunnelId === tunnelId) ?? { tunnelId };
  const undo = await takeOver(server, link, { isOpen: letsPlayersIn(serverId) });
  try {
    await changeLinks(serverId, [tunnelId], withTunnel);
  } catch (error) {
    void undo().catch((kept) => console.error('[Tunnels] A tunnel stays as it is:', messageOf(kept)));
    throw error;
  }
  // It may have become ready before it had the tunnel.
  if (letsPlayersIn(serverId) && holderOf(tunnelId) === undefined) {
    await openTunnel(server, link).catch((error) =>
      console.warn('[Tunnels] A tunnel is opened later:', messageOf(error)),
    );
  }
}

interface Addition extends Receiver {
  readonly tunnelType: TunnelType;
  /** Where it leads to when nothing of the server listens for such a tunnel. */
  readonly localPort?: number;
  readonly region?: string;
  readonly signal?: AbortSignal;
}

/** Makes a tunnel for a server. One that the server does not get is deleted again, by the next run if need be. */
export async function addTunnel({ localPort, ...wanted }: Addition): Promise<CreatedTunnel> {
  const { serverId, tunnelType, region, signal } = wanted;
  const server = await findServer(serverId);
  checkTakesTunnels(server);
  const flag = mainFlagOf(tunnelType, server);
  const port = portBehind(server, { tunnelId: '', ...(flag && { [flag]: true }) }, { tunnelType });
  const created = await createTunnel({
    tunnelType,
    localPort: port ?? localPort ?? TUNNEL_KINDS[tunnelType].usualPort,
    serverName: server.name,
    region,
    signal,
  });
  const { tunnelId } = created;
  try {
    signal?.throwIfAborted();
    await giveTunnel(tunnelId, wanted);
  } catch (error) {
    dropNewTunnel(tunnelId);
    throw error;
  }
  await keepNewTunnel(tunnelId);
  return created;
}
