import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { isBedrockServer } from '#shared/rules/crossplay';
import { TUNNEL_KINDS } from '#shared/rules/tunnel-kinds';
import { mainTunnelsFor, missingMainTunnels } from '#shared/rules/tunnel-links';
import type { ServerTunnelLink, StoredServer } from '#shared/types/server-record';
import type { TunnelSelection, TunnelType } from '#shared/types/tunnels';
import { application } from '../../../application';
import { findServer } from '../../servers/list';
import { addTunnel, changeLinks, checkSupportsTunnels, redirectTunnel } from './assign-tunnel';
import { getTunnelInfo, setTunnelHolder, tunnelsSnapshot } from './cache';
import { createTunnel, discardNewTunnel } from './creation';
import { tunnelFailureOf } from './failure';
import { keepNewTunnel } from './leftovers';
import { noteMissingTunnels } from './missing-tunnels';
import { fetchAgentData } from './refresh';
import { getLocalPortFor } from './server-tunnels';

export interface TunnelsWanted {
  /** The server's current port, if its properties do not contain it yet. */
  readonly port?: number;
  /** The tunnels that the user has chosen. Missing ones are created. */
  readonly selection?: TunnelSelection;
  readonly region?: string;
}

/** A tunnel for a server, with a function that undoes the change. */
interface Provided {
  readonly link: ServerTunnelLink;
  readonly undo: () => Promise<unknown>;
}

interface Kind {
  readonly main: 'mainJava' | 'mainBedrock';
  readonly tunnelType: TunnelType;
  readonly picked?: string | null;
}

/** The tunnels that a server needs, so that players of all supported games can join. */
function kindsFor(server: StoredServer, { selection }: Pick<TunnelsWanted, 'selection'>): readonly Kind[] {
  const picks = typeof selection === 'object' ? selection : undefined;
  if (typeof selection === 'string') {
    // If the tunnel is gone, `redirectTunnel` fails later, whatever its type.
    const tunnelType = getTunnelInfo(selection)?.tunnelType ?? 'minecraft-java';
    const isForBedrock = tunnelType === 'nethernet' || tunnelType === 'minecraft-bedrock';
    return [{ main: isForBedrock ? 'mainBedrock' : 'mainJava', tunnelType, picked: selection }];
  }
  const java: Kind = { main: 'mainJava', tunnelType: 'minecraft-java', picked: picks?.javaTunnelId };
  const bedrock: Kind = {
    main: 'mainBedrock',
    tunnelType: isBedrockServer(server) ? 'minecraft-bedrock' : 'nethernet',
    picked: picks?.bedrockTunnelId,
  };
  const needed = mainTunnelsFor(server);
  return [java, bedrock].filter(({ main, picked }) => picked || needed.includes(main));
}

/**
 * Gives a running server its tunnels: those that the user has chosen, and new ones. If one tunnel fails
 * while another works, the server keeps the working one and the failure is returned as `missing`. In all
 * other cases, a failure leaves every tunnel unchanged. The server's record keeps the reason.
 */
export async function provideTunnels(
  serverId: string,
  request: TunnelsWanted,
  signal?: AbortSignal,
): Promise<{ readonly missing?: unknown }> {
  const server = await findServer(serverId);
  checkSupportsTunnels(server);
  const note = async (problem: unknown) => {
    if (application.isQuiting) return; // the next run needs the earlier note
    // After a cancellation, the user does without the tunnels.
    const isWanted = problem !== undefined && !signal?.aborted;
    await noteMissingTunnels(serverId, isWanted ? tunnelFailureOf(problem) : undefined);
  };
  try {
    const forPlayers = await providePlayerTunnels(server, request, signal);
    const forVoiceChat = await provideVoiceTunnel(serverId, request, signal);
    const missing = forPlayers.missing ?? forVoiceChat.missing;
    await note(missing);
    return { missing };
  } catch (error) {
    await note(error);
    throw error;
  }
}

/** The address takes effect at the next start. */
async function provideVoiceTunnel(
  serverId: string,
  { region }: TunnelsWanted,
  signal: AbortSignal | undefined,
): Promise<{ readonly missing?: unknown }> {
  const server = await findServer(serverId);
  if (!missingMainTunnels(server).includes('mainVoiceChat')) return {};
  try {
    await fetchAgentData().catch(() => {}); // the known quota may be old
    const { udpAlloc } = tunnelsSnapshot().meta;
    if (udpAlloc && udpAlloc.claimed >= udpAlloc.allowed) {
      const allowed = String(udpAlloc.allowed);
      throw new FailureError('voiceChatWithoutTunnel', { server: server.name, allowed });
    }
    await addTunnel({ serverId, tunnelType: 'mc-simple-voice-chat', region, signal });
    return {};
  } catch (missing) {
    return { missing };
  }
}

async function providePlayerTunnels(
  server: StoredServer,
  request: TunnelsWanted,
  signal: AbortSignal | undefined,
): Promise<{ readonly missing?: unknown }> {
  const provided: Provided[] = [];
  let missing: unknown;
  try {
    const kinds = kindsFor(server, request);
    for (const [index, kind] of kinds.entries()) {
      const present = server.tunnels?.find((one) => one[kind.main]);
      if (present && !kind.picked) {
        provided.push({ link: present, undo: async () => {} }); // from an earlier attempt
        continue;
      }
      try {
        provided.push(await provide(server, kind, request, signal));
      } catch (error) {
        const hasPickedNext = !kind.picked && kinds.slice(index + 1).some(({ picked }) => picked);
        if (signal?.aborted || (provided.length === 0 && !hasPickedNext)) throw error;
        missing = error;
      }
    }
    signal?.throwIfAborted();
    await link(
      server.id,
      provided.map((one) => one.link),
    );
  } catch (error) {
    for (const { undo } of provided.toReversed()) {
      void undo().catch((undoError) =>
        console.error('[Tunnels] Could not restore a tunnel:', messageOf(undoError)),
      );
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
    return { link, undo: await redirectTunnel(server, link, { port, isOpen: true }) };
  }
  const localPort =
    getLocalPortFor(server, linkTo(''), { tunnelType }, port) ?? TUNNEL_KINDS[tunnelType].usualPort;
  const { tunnelId } = await createTunnel({ tunnelType, localPort, serverName: server.name, region, signal });
  setTunnelHolder(tunnelId, server.id);
  const undo = async () => {
    setTunnelHolder(tunnelId, undefined);
    discardNewTunnel(tunnelId);
  };
  return { link: linkTo(tunnelId), undo };
}

async function link(serverId: string, links: readonly ServerTunnelLink[]): Promise<void> {
  const isMain = (main: Kind['main']) => links.some((one) => one[main]);
  const withoutTakenFlags = (one: ServerTunnelLink): ServerTunnelLink => ({
    ...one,
    ...(isMain('mainJava') && { mainJava: false }),
    ...(isMain('mainBedrock') && { mainBedrock: false }),
  });
  const tunnelIds = links.map(({ tunnelId }) => tunnelId);
  await changeLinks(serverId, tunnelIds, (others) => [...links, ...others.map(withoutTakenFlags)]);
  for (const tunnelId of tunnelIds) await keepNewTunnel(tunnelId);
}
