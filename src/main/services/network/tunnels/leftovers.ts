import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { messageOf } from '#node/errors';
import { JsonFile } from '#node/json-file';
import type { TunnelType } from '#shared/types/tunnels';
import { application } from '../../../application';
import { getServerListSnapshot } from '../../servers/list';
import { type ListedTunnel, type PlayitAnswer, playitApiService, playitQueue } from '../tunnel-service';
import { getAgentId } from './cache';
import { deleteAtOnce } from './changes';
import { keepTrying } from './keep-trying';
import { resolveSharedTunnelType } from './service-records';

/** What the service was asked to create. */
interface Request {
  readonly tunnelType: TunnelType;
  readonly localPort: number;
  /** Null: the service has named it. */
  readonly name: string | null;
}

interface Entry {
  readonly id: string;
  /** Null: the service has not answered yet since the application started. */
  readonly agentId: string | null;
}

/** The service has not said which tunnel it has created, and may never do so. */
interface Creation extends Entry, Request {
  /** The tunnels that there were before. */
  readonly before: readonly string[];
  readonly tunnelId?: undefined;
}

interface KnownTunnel extends Entry {
  readonly tunnelId: string;
}

/**
 * Tunnels that are deleted unless somebody has them: they count against the account. They stay on record until then, also
 * beyond the end of the application.
 */
const file = new JsonFile<readonly (Creation | KnownTunnel)[]>(
  join(application.userDataDir, 'tunnel-creations.json'),
  {
    parse: (read) => (Array.isArray(read) ? read : undefined),
    initial: () => [],
  },
);

/** New tunnels of this run that somebody has, or waits for. */
const wanted = new Set<string>();

const change = (
  next: (entries: readonly (Creation | KnownTunnel)[]) => readonly (Creation | KnownTunnel)[],
): Promise<unknown> =>
  file.update(next).catch((error) => console.warn('[Tunnels] Creations on record:', messageOf(error)));

/**
 * Has the service create a tunnel, and returns its id. Whatever happens from here on, the tunnel is deleted again unless
 * `keepNewTunnel` is called for it. Only for whoever has their turn at the service.
 */
export async function createOnRecord(
  request: Request,
  present: readonly ListedTunnel[],
  create: () => Promise<PlayitAnswer<{ readonly id: string }>>,
): Promise<string> {
  const id = randomUUID();
  const agentId = getAgentId();
  const creation: Creation = { ...request, id, agentId, before: present.map((one) => one.id) };
  await change((creations) => [...creations, creation]);
  const answer = await create();
  const tunnelId = answer.status === 'success' ? answer.data?.id : undefined;
  if (tunnelId) wanted.add(tunnelId);
  await change((creations) =>
    creations.flatMap((one) => (one.id !== id ? one : tunnelId ? { id, agentId, tunnelId } : [])),
  );
  if (!tunnelId) throw new Error(`The tunnel was not created: ${JSON.stringify(answer)}`);
  return tunnelId;
}

/** Somebody has the tunnel. */
export const keepNewTunnel = (tunnelId: string): Promise<unknown> =>
  change((creations) => creations.filter((one) => one.tunnelId !== tunnelId));

/** A tunnel is deleted as soon as the service answers, unless a server on the list has it. Nothing is lost by waiting. */
export async function deleteWhenPossible(tunnelIds: readonly string[]): Promise<void> {
  for (const tunnelId of tunnelIds) wanted.delete(tunnelId);
  const agentId = getAgentId();
  const entries = tunnelIds.map((tunnelId) => ({ id: randomUUID(), agentId, tunnelId }));
  await change((others) => [...others, ...entries]);
  await clearLeftovers();
}

/** Nobody waits for it any more. */
export function giveUpNewTunnel(tunnelId: string): void {
  wanted.delete(tunnelId);
}

export const listTunnels = async (): Promise<readonly ListedTunnel[]> =>
  (await playitApiService.ask('tunnels_list', { tunnel_id: null, agent_id: null })).tunnels ?? [];

/** Whether a tunnel came from a creation whose answer was lost. Another computer of the account may have made its like. */
function isFrom({ before, agentId, tunnelType, localPort, name }: Creation, tunnel: ListedTunnel): boolean {
  const origin = tunnel.origin?.data;
  return (
    !before.includes(tunnel.id) &&
    (origin?.agent_id ?? agentId) === agentId &&
    resolveSharedTunnelType(tunnel.tunnel_type, tunnel.port_type) === tunnelType &&
    // Raw ports learn where they lead only after their creation.
    (origin?.local_port === localPort || (tunnelType.startsWith('raw-') && !origin?.local_port)) &&
    (name === null || tunnel.name === name)
  );
}

/** Deletes what broken-off creations have left among these tunnels. Only for whoever has their turn at the service. */
export async function removeLeftovers(present: readonly ListedTunnel[]): Promise<void> {
  const linked = new Set(
    getServerListSnapshot().flatMap(({ tunnels = [] }) => tunnels.map(({ tunnelId }) => tunnelId)),
  );
  for (const creation of await brokenOff()) {
    const left = present.filter((tunnel) =>
      creation.tunnelId === undefined ? isFrom(creation, tunnel) : tunnel.id === creation.tunnelId,
    );
    const [lost, ...others] = left.filter(({ id }) => !linked.has(id) && !wanted.has(id));
    if (lost && others.length === 0) await deleteAtOnce(lost.id);
    await change((creations) => creations.filter(({ id }) => id !== creation.id));
  }
}

const brokenOff = async (): Promise<readonly (Creation | KnownTunnel)[]> =>
  (await file.read()).filter(
    ({ agentId, tunnelId }) =>
      (agentId === null || agentId === getAgentId()) && !(tunnelId && wanted.has(tunnelId)),
  );

const clear = async (): Promise<void> => {
  if ((await brokenOff()).length === 0) return;
  await playitQueue.add(async () => removeLeftovers(await listTunnels()), { retry: false });
};

/** Deletes what broken-off creations have left as soon as the service answers. Never fails. */
export const clearLeftovers = (): Promise<void> =>
  clear().catch(() => void keepTrying('removal of tunnels that nobody has', clear));
