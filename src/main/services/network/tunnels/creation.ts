import { abortable, abortableSleep, Deadline } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { toServiceRegion } from '#shared/rules/tunnel-regions';
import type { TunnelCreation } from '#shared/types/contract/network/tunnels';
import type { TunnelType } from '#shared/types/tunnels';
import {
  classifyPlayitError,
  needsUserAction,
  type PlayitAnswer,
  PlayitApiError,
  playitApiService,
  playitQueue,
} from '../tunnel-service';
import { getAgentId, getTunnelInfo, upsertTunnel } from './cache';
import { chooseRegion } from './creation-region';
import { tunnelFailureOf } from './failure';
import {
  clearLeftovers,
  createRecorded,
  keepNewTunnel,
  listTunnels,
  markNewTunnelUnneeded,
  removeLeftovers,
} from './leftovers';
import { sanitizeTunnelName } from './names';
import { detailsOfTunnels } from './refresh';
import { isTunnelReady, tunnelInfoOf } from './service-records';

interface NewTunnel {
  readonly tunnelType: TunnelType;
  /** The port on this computer that the tunnel leads to. */
  readonly localPort: number;
  /** Used for the tunnel's name. */
  readonly serverName?: string;
  /** The user's default region if undefined. */
  readonly region?: string;
  readonly signal?: AbortSignal;
}

export interface CreatedTunnel {
  readonly tunnelId: string;
  readonly staticIp4: string;
  readonly portStart: number;
  readonly assignedDomain: string;
}

/** The time limit for the service to accept a tunnel, including the requests before that. */
const ACCEPTED_MS = 10_000;
/** The pause before each check whether a new tunnel has its address. */
const POLL_DELAYS_MS = [1000, 1500, 2000, 3000, 4000, ...Array<number>(15).fill(5000)];
/** From this check on, a NetherNet tunnel is accepted without its token. */
const TOKEN_OPTIONAL_FROM = 5;

/** Makes the service delete a new tunnel that is not needed, as soon as the service can be reached. */
export function discardNewTunnel(tunnelId: string): void {
  markNewTunnelUnneeded(tunnelId);
  void clearLeftovers();
}

/**
 * Creates a tunnel and resolves when players can reach it. A tunnel that fails or is cancelled is deleted
 * again, and so is one for which `keepNewTunnel` was not called before the application ends.
 */
export async function createTunnel({ signal, ...request }: NewTunnel): Promise<CreatedTunnel> {
  const limit = new Deadline(signal);
  let hasTurn = false;
  let agent = getAgentId();
  let refusal: unknown;
  const accepted = playitQueue.add(
    () => {
      // The limit starts here, because earlier tasks in the queue may take long.
      if (!hasTurn) limit.setLimit(ACCEPTED_MS, 'Playit.gg did not accept the tunnel in time');
      hasTurn = true;
      agent = getAgentId();
      return requestTunnel(request).catch((error) => {
        refusal = error;
        const failure = tunnelFailureOf(error);
        if (!needsUserAction(failure)) throw error;
        throw new PlayitApiError(messageOf(error), { kind: 'deterministic', failure, cause: error });
      });
    },
    { retryOptions: { signal: limit.signal, maxRetries: 6 } },
  );
  let tunnelId: string;
  try {
    tunnelId = await abortable(accepted, limit.signal);
  } catch (error) {
    // The service may still create the tunnel, or have created it although the answer was lost.
    void accepted.then(markNewTunnelUnneeded, () => {}).then(clearLeftovers);
    if (!limit.hasTimedOut) throw error;
    throw refusal ?? new FailureError('tunnelServiceSilent', {}, { cause: error });
  } finally {
    limit.end();
  }
  try {
    if (request.tunnelType.startsWith('raw-')) await setLocalPort(tunnelId, request.localPort);
    return await waitForAddress(tunnelId, request, agent, signal);
  } catch (error) {
    discardNewTunnel(tunnelId);
    throw error;
  }
}

type Wanted = Omit<NewTunnel, 'signal'>;

async function requestTunnel(request: Wanted): Promise<string> {
  const { tunnelType, localPort, serverName } = request;
  const name = sanitizeTunnelName(serverName, tunnelType);
  const region = toServiceRegion(await chooseRegion(request.region, tunnelType));
  const present = await listTunnels();
  // An earlier attempt may have created the tunnel although its answer was lost.
  await removeLeftovers(present).catch((error) =>
    console.warn('[TunnelCreate] Could not delete the tunnel of an earlier attempt yet:', messageOf(error)),
  );
  const id = await createRecorded({ tunnelType, localPort, name }, present, () =>
    create(request, name, region),
  );
  upsertTunnel({ tunnelId: id, name, localPort, status: 'enabled', tunnelType });
  return id;
}

async function create(
  { tunnelType, localPort }: Wanted,
  name: string | null,
  region: string,
): Promise<PlayitAnswer<{ readonly id: string }>> {
  const isRaw = tunnelType === 'raw-tcp' || tunnelType === 'raw-tcp-udp';
  const isNewKind = isRaw || tunnelType === 'nethernet' || tunnelType === 'mc-simple-voice-chat';
  return isNewKind
    ? playitApiService.call('v1_tunnels_create', tunnelOfKind(tunnelType, localPort, name, region))
    : playitApiService.call('tunnels_create', plainTunnel(tunnelType, localPort, name, region));
}

const plainTunnel = (tunnelType: TunnelType, localPort: number, name: string | null, region: string) => ({
  name,
  tunnel_type: tunnelType,
  port_type: tunnelType === 'minecraft-bedrock' ? 'udp' : 'tcp',
  port_count: 1,
  origin: {
    type: 'agent',
    data: { agent_id: getAgentId(), local_ip: '127.0.0.1', local_port: localPort },
  },
  enabled: true,
  alloc: { type: 'region', details: { region } },
  firewall_id: null,
  proxy_protocol: null,
});

const NAMES: Partial<Record<TunnelType, string>> = {
  'raw-tcp': 'Raw TCP',
  'raw-tcp-udp': 'Raw TCP+UDP',
  nethernet: 'Bedrock',
};

/** The request for the newer API, which supports more kinds of tunnel. Raw tunnels get their local port afterwards. */
function tunnelOfKind(tunnelType: TunnelType, localPort: number, name: string | null, region: string) {
  const isRaw = tunnelType.startsWith('raw-');
  return {
    name: name ?? NAMES[tunnelType] ?? 'Voice',
    protocol: isRaw
      ? {
          type: 'raw-ports',
          details: {
            port_type: tunnelType === 'raw-tcp-udp' ? 'both' : 'tcp',
            port_count: 1,
            software_description: 'VezorIvarive raw port tunnel',
          },
        }
      : { type: 'tunnel-type', details: tunnelType },
    origin: {
      type: 'agent',
      data: {
        agent_id: getAgentId(),
        config: {
          fields: [
            { name: 'local_ip', value: '127.0.0.1' },
            ...(isRaw ? [] : [{ name: 'local_port', value: String(localPort) }]),
          ],
        },
      },
    },
    endpoint: { type: 'region', details: { region, port: null } },
    enabled: true,
  };
}

const setLocalPort = (tunnelId: string, localPort: number): Promise<unknown> =>
  playitQueue.add(() =>
    playitApiService.ask('tunnels_update', {
      tunnel_id: tunnelId,
      local_ip: '127.0.0.1',
      local_port: localPort,
      enabled: true,
      agent_id: getAgentId(),
    }),
  );

/**
 * Polls outside the queue, so that other tunnel changes can continue. A failed poll is repeated. `creator`: the agent that
 * has created the tunnel.
 */
async function waitForAddress(
  tunnelId: string,
  { tunnelType, localPort }: Wanted,
  creator: string | null,
  signal: AbortSignal | undefined,
): Promise<CreatedTunnel> {
  let agent = creator;
  for (const [attempt, waitMs] of POLL_DELAYS_MS.entries()) {
    await abortableSleep(waitMs, signal);
    agent ??= getAgentId(); // right after an outage, the account may not have been read yet
    // The user has unlinked the account or linked another one, which does not have this tunnel.
    if (getAgentId() !== agent) throw new FailureError('tunnelAccountMissing');
    const tunnel = await pollTunnel(tunnelId, tunnelType, signal).catch((error) => {
      signal?.throwIfAborted();
      console.warn('Error polling for tunnel details:', messageOf(error));
    });
    if (!tunnel) continue;
    const { listed, details } = tunnel;
    if (listed.disabled_reason) {
      throw new FailureError('tunnelRefusedForLimit', { reason: listed.disabled_reason });
    }
    if (!isTunnelReady(listed, details, attempt >= TOKEN_OPTIONAL_FROM ? 'late' : 'needed')) continue;
    const info = tunnelInfoOf(listed, details);
    const { name, status } = getTunnelInfo(tunnelId) ?? {};
    upsertTunnel({ ...info, localPort, name: info.name ?? name, status });
    return {
      tunnelId,
      staticIp4: info.ipv4 ?? '',
      portStart: info.portStart ?? 19132, // a NetherNet tunnel may have no port
      assignedDomain: info.domain ?? '',
    };
  }
  throw new FailureError('tunnelWithoutAddress');
}

async function pollTunnel(tunnelId: string, tunnelType: TunnelType, signal: AbortSignal | undefined) {
  const { tunnels } = await playitApiService.ask(
    'tunnels_list',
    { tunnel_id: tunnelId, agent_id: null },
    signal,
  );
  const listed = tunnels?.find(({ id }) => id === tunnelId);
  if (!listed) return undefined;
  const isNetherNet = tunnelType === 'nethernet' || listed.tunnel_type === 'nethernet';
  const details = isNetherNet ? (await detailsOfTunnels(signal)).get(tunnelId) : undefined;
  return { listed: isNetherNet ? { ...listed, tunnel_type: 'nethernet' } : listed, details };
}

export async function answerOf(creation: Promise<CreatedTunnel>): Promise<TunnelCreation> {
  try {
    return { success: true, message: 'Tunnel created successfully', data: await creation };
  } catch (error) {
    const { userMessage } = classifyPlayitError(error);
    const message = `Tunnel creation failed: ${userMessage}`;
    return { success: false, message, failure: tunnelFailureOf(error) };
  }
}

async function createAndKeep(request: NewTunnel): Promise<CreatedTunnel> {
  const created = await createTunnel(request);
  await keepNewTunnel(created.tunnelId);
  return created;
}

/** Creates a tunnel that belongs to no server yet. Never throws: a failure is part of the answer. */
export const createAndPollForTunnelDetails = (request: NewTunnel): Promise<TunnelCreation> =>
  answerOf(createAndKeep(request));
