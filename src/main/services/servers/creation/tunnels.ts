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
  noteMissingTunnels,
  provideTunnels,
  serverPortOf,
  type TunnelsWanted,
  tunnelFailureOf,
  tunnelsSnapshot,
  withRestartReportedLater,
} from '../../network/tunnels';
import { getServerRecord } from '../list';
import { refreshServerProperties } from '../properties';
import { isServerActive } from '../running';
import { connectCompanions } from './companions';
import type { Creation } from './creation-steps';

/** Whether the user wants a public address for the new server. */
export const wantsTunnels = (config: WizardConfig, selection: TunnelSelection | undefined): boolean =>
  wantsTunnel(config) &&
  selection !== 'NONE' &&
  !(typeof selection === 'object' && selection.startWithoutTunnel);

/** Creates the tunnels. Returns a failure if some players still cannot join. */
const provide = (
  serverId: string,
  request: TunnelsWanted,
  signal?: AbortSignal,
  onStage?: (stage: Stage) => void,
): Promise<Failure | undefined> =>
  withRestartReportedLater(serverId, async () => {
    const { missing } = await provideTunnels(serverId, request, signal);
    await connectCompanions(serverId, { signal, onStage });
    // The user may have stopped the server meanwhile.
    if (!isServerActive(serverId)) await closeTunnels(serverId);
    return missing === undefined ? undefined : tunnelFailureOf(missing);
  });

/** The account may have lost its plan with regions since the user chose one. */
const regionOf = (config: WizardConfig | undefined): string | undefined =>
  tunnelsSnapshot().meta.hasPremium === false ? undefined : config?.tunnelRegion || undefined;

/** Creates the tunnels of a new server. The server keeps running if that fails. */
export async function createTunnels(creation: Creation): Promise<void> {
  const { config, tunnelSelection: selection, server, port, progress, signal } = creation;
  if (!wantsTunnels(config, selection)) return;
  try {
    const request = { port, selection, region: regionOf(config) };
    // The application may end before the tunnels are created.
    await noteMissingTunnels(server.id, { code: 'tunnelsUnfinished', values: {} });
    creation.tunnelFailure = await provide(server.id, request, signal, (stage) => progress.say(stage));
    creation.port = serverPortOf(server); // a restart may have changed the port
    progress.finishStep();
  } catch (error) {
    console.error(`[Creation of ${server.name}] The tunnels were not created:`, error);
    creation.tunnelFailure = tunnelFailureOf(error);
    progress.finishFailedStep(creation.tunnelFailure);
  }
}

const retries = new SingleFlight<string, TunnelRetryAnswer>();

/** Tries again to create the tunnels of a server. */
export const retryTunnels = ({
  serverId,
  config,
  tunnelSelection,
}: TunnelRetry): Promise<TunnelRetryAnswer> =>
  retries.run(serverId, async () => {
    try {
      const { serverPath } = (await getServerRecord(serverId)) ?? {};
      if (serverPath) await refreshServerProperties({ id: serverId, serverPath });
      const request = { selection: tunnelSelection ?? undefined, region: regionOf(config) };
      return { success: true, tunnelFailure: await provide(serverId, request) };
    } catch (error) {
      return { ...refusalOf(error), failure: tunnelFailureOf(error) };
    }
  });
