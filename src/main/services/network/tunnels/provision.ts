import { messageOf } from '#node/errors';
import { isBedrockServer, isGeyserServer } from '#shared/rules/crossplay';
import { TUNNEL_KINDS } from '#shared/rules/tunnel-kinds';
import type { ServerTunnelLink, StoredServer } from '#shared/types/server-record';
import type { TunnelSelection, TunnelType } from '#shared/types/tunnels';
import { findServer } from '../../servers/list';
import { getTunnelInfo, holdTunnel } from './cache';
import { createTunnel, dropNewTunnel } from './creation';
import { changeLinks, checkTakesTunnels, takeOver } from './giving';
import { keepNewTunnel } from './leftovers';
import { portBehind } from './server-tunnels';

export interface TunnelsWanted {
  /** Where the server listens now, if its properties do not say so yet. */
  readonly port?: number;
  /** The tunnels that the user has picked. Whatever is missing among them is made. */
  readonly selection?: TunnelSelection;
  readonly region?: string;
}

/** One tunnel for a server, with the way back. */
interface Provided {
  readonly link: ServerTunnelLink;
  readonly undo: () => Promise<unknown>;
}

interface Kind {
  readonly main: 'mainJava' | 'mainBedrock';
  readonly tunnelType: TunnelType;
  readonly picked?: string | null;
}

/** The tunnels that let everybody into a server. */
function kindsFor(server: StoredServer, { selection }: Pick<TunnelsWanted, 'selection'>): readonly Kind[] {
  const picks = typeof selection === 'object' ? selection : undefined;
  if (typeof selection === 'string') {
    const tunnelType = getTunnelInfo(selection)?.tunnelType ?? 'minecraft-java';
    const isForBedrock = tunnelType === 'nethernet' || tunnelType === 'minecraft-bedrock';
    return [{ main: isForBedrock ? 'mainBedrock' : 'mainJava', tunnelType, picked: selection }];
  }
  const java: Kind = { main: 'mainJava', tunnelType: 'minecraft-java', picked: picks?.javaTunnelId };
  const isBedrock = isBedrockServer(server);
  const bedrock: Kind = {
    main: 'mainBedrock',
    tunnelType: isBedrock ? 'minecraft-bedrock' : 'nethernet',
    picked: picks?.bedrockTunnelId,
  };
  return [
    ...(!isBedrock || java.picked ? [java] : []),
    ...(isBedrock || isGeyserServer(server) || bedrock.picked ? [bedrock] : []),
  ];
}

/**
 * Gives a running server its tunnels: those that the user has picked, and new ones. Java players come first: when only
 * the way for Bedrock players cannot be had, the server keeps the other one, and the failure is returned. So it is when
 * no new tunnel can be had beside a picked one. In every other case a failure leaves all tunnels as they were.
 */
export async function provideTunnels(
  serverId: string,
  wanted: TunnelsWanted,
  signal?: AbortSignal,
): Promise<{ readonly missing?: unknown }> {
  const server = await findServer(serverId);
  checkTakesTunnels(server);
  const provided: Provided[] = [];
  let missing: unknown;
  try {
    const kinds = kindsFor(server, wanted);
    for (const [index, kind] of kinds.entries()) {
      const present = server.tunnels?.find((one) => one[kind.main]);
      if (present && !kind.picked) {
        provided.push({ link: present, undo: async () => {} }); // from an earlier attempt
        continue;
      }
      try {
        provided.push(await provide(server, kind, wanted, signal));
      } catch (error) {
        const hasPickedNext = !kind.picked && kinds.slice(index + 1).some(({ picked }) => picked);
        if (signal?.aborted || (provided.length === 0 && !hasPickedNext)) throw error;
        missing = error;
      }
    }
    signal?.throwIfAborted();
    await link(
      serverId,
      provided.map((one) => one.link),
    );
  } catch (error) {
    for (const { undo } of provided.toReversed()) {
      void undo().catch((kept) => console.error('[Tunnels] A tunnel stays as it is:', messageOf(kept)));
    }
    throw error;
  }
  return { missing };
}

async function provide(
  server: StoredServer,
  { main, tunnelType, picked }: Kind,
  { port, region }: TunnelsWanted,
  signal: AbortSignal | undefined,
): Promise<Provided> {
  const linkTo = (tunnelId: string): ServerTunnelLink => ({
    tunnelId,
    mainJava: main === 'mainJava',
    mainBedrock: main === 'mainBedrock',
  });
  if (picked) {
    const link = linkTo(picked);
    return { link, undo: await takeOver(server, link, { port, isOpen: true }) };
  }
  const localPort =
    portBehind(server, linkTo(''), { tunnelType }, port) ?? TUNNEL_KINDS[tunnelType].usualPort;
  const { tunnelId } = await createTunnel({ tunnelType, localPort, serverName: server.name, region, signal });
  holdTunnel(tunnelId, server.id);
  const undo = async () => {
    holdTunnel(tunnelId, undefined);
    dropNewTunnel(tunnelId);
  };
  return { link: linkTo(tunnelId), undo };
}

async function link(serverId: string, links: readonly ServerTunnelLink[]): Promise<void> {
  const isMain = (main: Kind['main']) => links.some((one) => one[main]);
  const asSecond = (one: ServerTunnelLink): ServerTunnelLink => ({
    ...one,
    ...(isMain('mainJava') && { mainJava: false }),
    ...(isMain('mainBedrock') && { mainBedrock: false }),
  });
  const tunnelIds = links.map(({ tunnelId }) => tunnelId);
  await changeLinks(serverId, tunnelIds, (others) => [...links, ...others.map(asSecond)]);
  for (const tunnelId of tunnelIds) await keepNewTunnel(tunnelId);
}
