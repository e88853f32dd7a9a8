import { RotateCw } from 'lucide-react';
import type { ReactNode } from 'react';
import type { Failure } from '#shared/texts/failures';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerRecord } from '#shared/types/server-record';
import { useBusy } from '../../../hooks/useBusy';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import { Button } from '../../ui/Button';
import { missingPlayerTunnels, missingTunnelsOf } from './tunnel-needs';
import { useTunnelChoice } from './useTunnelChoice';

interface MissingTunnels {
  /** What works in the local network only. */
  readonly title: string;
  readonly reason: Failure;
  readonly retryButton: ReactNode;
  /** The question that the button may ask. */
  readonly question: ReactNode;
}

/** The tunnels that a server should have but lacks, with a button that tries to create them again. */
export function useMissingTunnels(server: ServerRecord): MissingTunnels | undefined {
  const { t } = useTranslation('setup');
  const missing = missingTunnelsOf(
    server,
    useTunnelsStore(({ meta }) => meta),
  );
  const { choose, question } = useTunnelChoice();
  const { isBusy: isTrying, during } = useBusy();
  const isInCreation = useServerStartupStore(
    ({ installations }) => installations.get(server.id)?.phase === 'running',
  );
  if (!missing || isInCreation) return undefined;
  const retry = () =>
    during(async () => {
      const choice = await choose(missingPlayerTunnels(server), { isRunning: true });
      if (!choice) return;
      const answer = await host().ipc.invoke(IPC_CHANNELS.WIZARD_RETRY_TUNNEL_PROVISION, {
        serverId: server.id,
        config: useServerStartupStore.getState().installations.get(server.id)?.savedConfigSnapshot,
        tunnelSelection: choice.selection,
      });
      if (!answer.success) throw answer;
    });
  return {
    title: t(missing.title),
    reason: missing.reason,
    retryButton: (
      <Button loading={isTrying} onClick={() => void retry()}>
        <RotateCw aria-hidden />
        {t('serverStartup.retryTunnel')}
      </Button>
    ),
    question,
  };
}
