import { refusalOf } from '#node/failure';
import { SingleFlight } from '#node/single-flight';
import { wantsTunnel } from '#shared/rules/wizard-config';
import type { Failure } from '#shared/texts/failures';
import type { Stage } from '#shared/texts/stages';
import type { TunnelRetry, TunnelRetryAnswer } from '#shared/types/contract/servers/creation';
import type { TunnelSelection } from '#shared/types/tunnels';
import type { WizardConfig } from '#shared/types/wizard-config';
import {
  closeTunnels,
  provideTunnels,
  serverPortOf,
  type TunnelsWanted,
  tunnelFailureOf,
} from '../../network/tunnels';
import { getServerRecord } from '../list';
import { refreshServerProperties } from '../properties';
import { isServerActive } from '../running';
import { connectCompanions } from './companions';
import type { Creation } from './creation-steps';

/** Whether a new server is to have a public address. */
export const wantsTunnels = (config: WizardConfig, selection: TunnelSelection | undefined): boolean =>
  wantsTunnel(config) &&
  selection !== 'NONE' &&
  !(typeof selection === 'object' && selection.startWithoutTunnel);

/** Answers what is missing for everybody to join. */
async function provide(
  serverId: string,
  wanted: TunnelsWanted,
  signal?: AbortSignal,
  onStage?: (stage: Stage) => void,
): Promise<Failure | undefined> {
  const provided = await provideTunnels(serverId, wanted, signal);
  const unconnected = await connectCompanions(serverId, { region: wanted.region, signal, onStage });
  const missing = provided.missing ?? unconnected;
  // It stands in the list, and may have been stopped meanwhile.
  if (!isServerActive(serverId)) await closeTunnels(serverId);
  return missing === undefined ? undefined : tunnelFailureOf(missing);
}

/** The server plays already, and goes on without tunnels when there are none to be had. */
export async function giveTunnels(creation: Creation): Promise<void> {
  const { config, tunnelSelection: selection, server, port, progress, signal } = creation;
  if (!wantsTunnels(config, selection)) return;
  try {
    const wanted = { port, selection, region: config.tunnelRegion || undefined };
    creation.tunnelFailure = await provide(server.id, wanted, signal, (stage) => progress.say(stage));
    creation.port = serverPortOf(server); // it may have started once more, elsewhere
    progress.finishStep();
  } catch (error) {
    console.error(`[Creation of ${server.name}] Tunnels:`, error);
    creation.tunnelFailure = tunnelFailureOf(error);
    progress.missStep(creation.tunnelFailure);
  }
}

const retries = new SingleFlight<string, TunnelRetryAnswer>();

/** Another attempt for a server that plays without its tunnels. */
export const retryTunnels = ({
  serverId,
  config,
  tunnelSelection,
}: TunnelRetry): Promise<TunnelRetryAnswer> =>
  retries.run(serverId, async () => {
    try {
      const { serverPath } = (await getServerRecord(serverId)) ?? {};
      if (serverPath) await refreshServerProperties({ id: serverId, serverPath });
      const wanted = { selection: tunnelSelection ?? undefined, region: config.tunnelRegion || undefined };
      return { success: true, tunnelFailure: await provide(serverId, wanted) };
    } catch (error) {
      return { ...refusalOf(error), failure: tunnelFailureOf(error) };
    }
  });
