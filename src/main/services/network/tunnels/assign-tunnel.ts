import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { isBedrockServer } from '#shared/rules/crossplay';
import { canHaveTunnel } from '#shared/rules/server-kinds';
import { TUNNEL_KINDS } from '#shared/rules/tunnel-kinds';
import { mainFlagOf, missingMainTunnels, withLink, withMain } from '#shared/rules/tunnel-links';
import type { ServerTunnelLink, StoredServer } from '#shared/types/server-record';
import type { TunnelType } from '#shared/types/tunnels';
import { changeServerList, findServer } from '../../servers/list';
import { getCachedServerProperties } from '../../servers/properties';
import { getTunnelHolder, getTunnelInfo, setTunnelHolder } from './cache';
import { type CreatedTunnel, createTunnel, discardNewTunnel } from './creation';
import { keepNewTunnel } from './leftovers';
import { changeTunnel } from './pending-changes';
import { getLocalPortFor, isServerOnline, openTunnel } from './server-tunnels';

type Links = readonly ServerTunnelLink[];

interface Target {
  /** The server's current port, if its properties do not contain it yet. */
  readonly port?: number;
  readonly isOpen: boolean;
}

/**
 * Points a tunnel at a server, even if another server uses it. After a failure, or when the returned
 * function is called, the tunnel leads to its previous server again. The server records stay unchanged.
 */
export async function redirectTunnel(
  server: StoredServer,
  link: ServerTunnelLink,
  { port, isOpen }: Target,
): Promise<() => Promise<void>> {
  const { tunnelId } = link;
  const before = getTunnelInfo(tunnelId);
  if (!before) throw new FailureError('tunnelChoiceGone');
  const holder = getTunnelHolder(tunnelId);
  const undo = () => {
    setTunnelHolder(tunnelId, holder);
    const { localPort, status } = before;
    return changeTunnel(tunnelId, { localPort, enabled: status === 'enabled' });
  };
  setTunnelHolder(tunnelId, isOpen ? server.id : undefined);
  const localPort = getLocalPortFor(server, link, before, port) ?? before.localPort;
  try {
    await changeTunnel(tunnelId, { localPort, enabled: isOpen });
  } catch (error) {
    void undo().catch(() => {});
    throw error;
  }
  return undo;
}

/** Changes the tunnels of a server, and removes the given tunnels from all other servers in the same step. */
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
      if (server.id === serverId) {
        const changed = { ...server, tunnels: change(others) };
        return missingMainTunnels(changed).length > 0 ? changed : { ...changed, missingTunnels: undefined };
      }
      return others.length === tunnels.length ? server : { ...server, tunnels: others };
    });
  });
}

/** The server that gets a tunnel. */
interface Receiver {
  readonly serverId: string;
  /** Whether the tunnel replaces the server's current main tunnel. */
  readonly isMain?: boolean;
}

/** Throws for a server whose settings prevent players from joining through a tunnel. */
export function checkSupportsTunnels(server: StoredServer): void {
  if (isBedrockServer(server) && !canHaveTunnel(getCachedServerProperties(server.id) ?? {})) {
    throw new FailureError('tunnelNotForBedrockServer');
  }
}

/**
 * Moves a tunnel to a server and removes it from all others. The tunnel leads to the server's port, and is
 * open only while the server is online. After a failure nothing has changed.
 */
export async function assignTunnel(tunnelId: string, { serverId, isMain = false }: Receiver): Promise<void> {
  const server = await findServer(serverId);
  checkSupportsTunnels(server);
  const flag = mainFlagOf(getTunnelInfo(tunnelId)?.tunnelType, server);
  const withTunnel = (others: Links): Links => {
    const links = withLink(others, tunnelId, flag);
    return isMain && flag ? withMain(links, tunnelId, flag, true) : links;
  };
  const link = withTunnel(server.tunnels ?? []).find((one) => one.tunnelId === tunnelId) ?? { tunnelId };
  const undo = await redirectTunnel(server, link, { isOpen: isServerOnline(serverId) });
  try {
    await changeLinks(serverId, [tunnelId], withTunnel);
  } catch (error) {
    void undo().catch((undoError) =>
      console.error('[Tunnels] Could not restore a tunnel:', messageOf(undoError)),
    );
    throw error;
  }
  // The server may have come online before the tunnel was linked.
  if (isServerOnline(serverId) && getTunnelHolder(tunnelId) === undefined) {
    await openTunnel(server, link).catch((error) =>
      console.warn('[Tunnels] Could not open a tunnel; trying again later:', messageOf(error)),
    );
  }
}

interface Addition extends Receiver {
  readonly tunnelType: TunnelType;
  /** The local port if the server has none for this kind of tunnel. */
  readonly localPort?: number;
  readonly region?: string;
  readonly signal?: AbortSignal;
}

/**
 * Creates a tunnel for a server. If it cannot be linked, it is deleted again, if necessary by the next run
 * of the application.
 */
export async function addTunnel({ localPort, ...request }: Addition): Promise<CreatedTunnel> {
  const { serverId, tunnelType, region, signal } = request;
  const server = await findServer(serverId);
  checkSupportsTunnels(server);
  const flag = mainFlagOf(tunnelType, server);
  const port = getLocalPortFor(server, { tunnelId: '', ...(flag && { [flag]: true }) }, { tunnelType });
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
    await assignTunnel(tunnelId, request);
  } catch (error) {
    discardNewTunnel(tunnelId);
    throw error;
  }
  await keepNewTunnel(tunnelId);
  return created;
}
