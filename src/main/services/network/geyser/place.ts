import { geyserTypeOf, isGeyserConfigManaged } from '#shared/rules/crossplay';
import { askService, type McServerConnection } from '../../servers/control-service';
import { updateServerInList } from '../../servers/list';
import { claimPortBeside, type Run } from '../../servers/running';
import { notePortBeside } from '../tunnels';
import { netherNetTunnelOf } from './tunnel';

/**
 * Brings Geyser's settings in line with the ports and the tunnel of a server that is about to start, with what is known
 * of the tunnel: nobody waits for its service.
 */
export async function placeGeyser({ service, serverId, record, notes }: Run): Promise<void> {
  const serverType = geyserTypeOf(record);
  if (!service || !serverType) return;
  const port = isGeyserConfigManaged(record)
    ? await place({ service, serverType, record, notes })
    : (await askService(service, 'POST /geyser/port', { body: { serverType } })).port;
  if (!port) return;
  notePortBeside(serverId, 'mainBedrock', port);
  if (port !== record.bedrockPort) await updateServerInList(serverId, { bedrockPort: port });
}

async function place({
  service,
  serverType,
  record,
  notes,
}: Pick<Run, 'record' | 'notes'> & {
  readonly service: McServerConnection;
  readonly serverType: string;
}): Promise<number | undefined> {
  const tunnel = netherNetTunnelOf(record);
  const placeAt = (port?: number) =>
    askService(service, 'POST /geyser/place', { body: { serverType, tunnel, port } });
  const { port: taken } = await placeAt();
  if (!taken) return undefined;
  const port = await claimPortBeside('geyser', record, taken);
  if (port === taken) return port;
  await placeAt(port);
  // Through a tunnel players come as before.
  if (tunnel === null && !record.isFreshCopy)
    notes.push({ code: 'bedrockPortMoved', values: { server: record.name, taken, port } });
  return port;
}
