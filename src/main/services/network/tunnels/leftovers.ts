import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { messageOf } from '#node/errors';
import { JsonFile } from '#node/json-file';
import type { TunnelType } from '#shared/types/tunnels';
import { application } from '../../../application';
import { getServerListSnapshot } from '../../servers/list';
import { type ListedTunnel, type PlayitAnswer, playitApiService, playitQueue } from '../tunnel-service';
import { getAgentId } from './cache';
import { deleteTunnelNow } from './changes';
import { retryUntilSuccess } from './retry-until-success';
import { resolveSharedTunnelType } from './service-records';

/** The request for a new tunnel. */
interface TunnelRequest {
  readonly tunnelType: TunnelType;
  readonly localPort: number;
  /** Null when the service chooses the name. */
  readonly name: string | null;
}

interface Entry {
  readonly id: string;
  /** Null when the service has not answered since the application started. */
  readonly agentId: string | null;
}

/** A creation whose answer is missing, so that the tunnel's id is unknown. */
interface UnansweredCreation extends Entry, TunnelRequest {
  /** The ids of the tunnels that existed before the creation. */
  readonly before: readonly string[];
  readonly tunnelId?: undefined;
}

interface LeftoverTunnel extends Entry {
  readonly tunnelId: string;
}

/**
 * Tunnels that must be deleted unless a server gets them, because they count against the account's limit.
 * Stored on disk, so that a later run can delete them.
 */
const file = new JsonFile<readonly (UnansweredCreation | LeftoverTunnel)[]>(
  join(application.userDataDir, 'tunnel-creations.json'),
  {
    parse: (read) => (Array.isArray(read) ? read : undefined),
    initial: () => [],
  },
);

/** New tunnels of this run that are in use or still needed. */
const neededTunnels = new Set<string>();

const change = (
  next: (
    entries: readonly (UnansweredCreation | LeftoverTunnel)[],
  ) => readonly (UnansweredCreation | LeftoverTunnel)[],
): Promise<unknown> =>
  file
    .update(next)
    .catch((error) => console.warn('[Tunnels] Could not store the unfinished creations:', messageOf(error)));

/**
 * Creates a tunnel at the service and returns its id. The tunnel is stored as a leftover first, and is
 * deleted again unless `keepNewTunnel` is called. Call only from a task of the tunnel queue.
 */
export async function createRecorded(
  request: TunnelRequest,
  present: readonly ListedTunnel[],
  create: () => Promise<PlayitAnswer<{ readonly id: string }>>,
): Promise<string> {
  const id = randomUUID();
  const agentId = getAgentId();
  const creation: UnansweredCreation = { ...request, id, agentId, before: present.map((one) => one.id) };
  await change((creations) => [...creations, creation]);
  const answer = await create();
  const tunnelId = answer.status === 'success' ? answer.data?.id : undefined;
  if (tunnelId) neededTunnels.add(tunnelId);
  await change((creations) =>
    creations.flatMap((one) => (one.id !== id ? one : tunnelId ? { id, agentId, tunnelId } : [])),
  );
  if (!tunnelId) throw new Error(`The tunnel was not created: ${JSON.stringify(answer)}`);
  return tunnelId;
}

/** Call when a new tunnel belongs to a server, so that it is not deleted. */
export const keepNewTunnel = (tunnelId: string): Promise<unknown> =>
  change((creations) => creations.filter((one) => one.tunnelId !== tunnelId));

/** Deletes tunnels as soon as the service can be reached, except those that a server in the list uses. */
export async function deleteWhenPossible(tunnelIds: readonly string[]): Promise<void> {
  for (const tunnelId of tunnelIds) neededTunnels.delete(tunnelId);
  const agentId = getAgentId();
  const entries = tunnelIds.map((tunnelId) => ({ id: randomUUID(), agentId, tunnelId }));
  await change((others) => [...others, ...entries]);
  await clearLeftovers();
}

/** Call when a new tunnel is no longer needed. */
export function markNewTunnelUnneeded(tunnelId: string): void {
  neededTunnels.delete(tunnelId);
}

export const listTunnels = async (): Promise<readonly ListedTunnel[]> =>
  (await playitApiService.ask('tunnels_list', { tunnel_id: null, agent_id: null })).tunnels ?? [];

/**
 * Whether a tunnel was created by a request whose answer was lost. Another computer of the account may have
 * created a similar one.
 */
function isFrom(
  { before, agentId, tunnelType, localPort, name }: UnansweredCreation,
  tunnel: ListedTunnel,
): boolean {
  const origin = tunnel.origin?.data;
  return (
    !before.includes(tunnel.id) &&
    (origin?.agent_id ?? agentId) === agentId &&
    resolveSharedTunnelType(tunnel.tunnel_type, tunnel.port_type) === tunnelType &&
    // Raw tunnels get their local port only after their creation.
    (origin?.local_port === localPort || (tunnelType.startsWith('raw-') && !origin?.local_port)) &&
    (name === null || tunnel.name === name)
  );
}

/** Deletes the leftovers of interrupted creations among these tunnels. Call only from a task of the tunnel queue. */
export async function removeLeftovers(present: readonly ListedTunnel[]): Promise<void> {
  const linked = new Set(
    getServerListSnapshot().flatMap(({ tunnels = [] }) => tunnels.map(({ tunnelId }) => tunnelId)),
  );
  for (const creation of await readInterruptedCreations()) {
    const left = present.filter((tunnel) =>
      creation.tunnelId === undefined ? isFrom(creation, tunnel) : tunnel.id === creation.tunnelId,
    );
    const [lost, ...others] = left.filter(({ id }) => !linked.has(id) && !neededTunnels.has(id));
    if (lost && others.length === 0) await deleteTunnelNow(lost.id);
    await change((creations) => creations.filter(({ id }) => id !== creation.id));
  }
}

const readInterruptedCreations = async (): Promise<readonly (UnansweredCreation | LeftoverTunnel)[]> =>
  (await file.read()).filter(
    ({ agentId, tunnelId }) =>
      (agentId === null || agentId === getAgentId()) && !(tunnelId && neededTunnels.has(tunnelId)),
  );

const clear = async (): Promise<void> => {
  if ((await readInterruptedCreations()).length === 0) return;
  await playitQueue.add(async () => removeLeftovers(await listTunnels()), { retry: false });
};

/** Deletes the leftovers of interrupted creations as soon as the service can be reached. Never fails. */
export const clearLeftovers = (): Promise<void> =>
  clear().catch(() => void retryUntilSuccess('deletion of unused tunnels', clear));
