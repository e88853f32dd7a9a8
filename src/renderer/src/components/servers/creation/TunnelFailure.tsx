import { RotateCw } from 'lucide-react';
import type { Failure } from '#shared/texts/failures';
import type { ServerRecord } from '#shared/types/server-record';
import { useBusy } from '../../../hooks/useBusy';
import { useHostTexts } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import type { InstallState } from '../../../stores/install-state';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';
import { PlayitPingButton } from '../../network/latency/PlayitPingButton';
import { PlayitUpgradeButton } from '../../network/regions/PlayitUpgradeButton';
import { Button } from '../../ui/Button';
import { missingTunnelText, tunnelNeedsOf } from './tunnel-needs';
import { useTunnelChoice } from './useTunnelChoice';

interface Props {
  readonly server: ServerRecord;
  readonly install: InstallState;
  readonly failure: Failure;
}

/** Shown when the new server runs, but its tunnel failed and not all players can join. */
export function TunnelFailure({ server, install, failure }: Props) {
  const { t } = useTranslation('setup');
  const { failureText } = useHostTexts();
  const { choose, question } = useTunnelChoice();
  const { isBusy: isTrying, during } = useBusy();

  const tryAgain = async () => {
    await during(async () => {
      const choice = await choose(tunnelNeedsOf(install.savedConfigSnapshot));
      if (choice && choice.selection !== 'NONE') {
        await useServerStartupStore.getState().retryTunnel(server.id, choice.selection);
      }
    });
  };
  return (
    <section className="selectable flex animate-appear flex-col gap-2 border-t p-5">
      <h2 className="text-base font-semibold">{t(missingTunnelText(server))}</h2>
      <p className="break-words text-muted">{failureText(failure)}</p>
      <p className="text-xs text-muted">{t('setup.review.startingWithoutTunnelDesc')}</p>
      <div className="flex flex-wrap items-center gap-2 pt-1">
        <Button loading={isTrying} onClick={() => void tryAgain()}>
          <RotateCw aria-hidden />
          {t('serverStartup.retryTunnel')}
        </Button>
        {failure.code === 'tunnelsNeedPremium' ? <PlayitUpgradeButton /> : <PlayitPingButton />}
      </div>
      {question}
    </section>
  );
}
