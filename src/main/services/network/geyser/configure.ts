import { geyserTypeOf, isGeyserConfigManaged } from '#shared/rules/crossplay';
import { askService, type McServerConnection } from '../../servers/control-service';
import { updateServerInList } from '../../servers/list';
import { claimCompanionPort, type Run } from '../../servers/running';
import { setCompanion } from '../tunnels';
import { netherNetTunnelOf } from './tunnel';

/**
 * Updates Geyser's settings to the ports and the tunnel of a server that is about to start. Uses what is
 * known about the tunnel, without asking the tunnel service.
 */
export async function configureGeyser({ service, serverId, record, notes, reason }: Run): Promise<void> {
  const serverType = geyserTypeOf(record);
  setCompanion(serverId, 'mainBedrock', undefined);
  if (!service || !serverType) return;
  const isManaged = isGeyserConfigManaged(record);
  const tunnel = netherNetTunnelOf(record);
  const written = isManaged && (await writeSettings({ service, serverType, record, notes, reason }));
  const current = await askService(service, 'POST /geyser/connections', { body: { serverType } });
  const port = written || current.port;
  if (!port) return;
  // While the tunnel is not fully known, Geyser keeps the key of an earlier start.
  const access = tunnel === null ? null : (tunnel?.token ?? current.token ?? null);
  setCompanion(serverId, 'mainBedrock', { port, access: isManaged ? access : undefined });
  if (port !== record.bedrockPort) await updateServerInList(serverId, { bedrockPort: port });
}

async function writeSettings({
  service,
  serverType,
  record,
  notes,
  reason,
}: Pick<Run, 'record' | 'notes' | 'reason'> & {
  readonly service: McServerConnection;
  readonly serverType: string;
}): Promise<number | undefined> {
  const tunnel = netherNetTunnelOf(record);
  const writeWithPort = (port?: number) =>
    askService(service, 'POST /geyser/place', { body: { serverType, tunnel, port } });
  const { port: taken } = await writeWithPort();
  if (!taken) return undefined;
  const port = await claimCompanionPort('geyser', record, taken);
  if (port === taken) return port;
  await writeWithPort(port);
  // Players who join through a tunnel notice no change, and a new server has no players yet.
  if (tunnel === null && !record.isFreshCopy && reason !== 'creation')
    notes.push({ code: 'bedrockPortMoved', values: { server: record.name, taken, port } });
  return port;
}
