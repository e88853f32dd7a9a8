import { RotateCw } from 'lucide-react';
import type { Failure } from '#shared/texts/failures';
import type { ServerRecord } from '#shared/types/server-record';
import { useBusy } from '../../../hooks/useBusy';
import { useHostTexts } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';
import { PlayitPingButton } from '../../network/latency/PlayitPingButton';
import { PlayitUpgradeButton } from '../../network/regions/PlayitUpgradeButton';
import { Button } from '../../ui/Button';
import { missingPlayerTunnels, missingTunnelText } from './tunnel-needs';
import { useTunnelChoice } from './useTunnelChoice';

interface Props {
  readonly server: ServerRecord;
  readonly failure: Failure;
}

/** Shown while a tunnel is missing that the new server needs for some of its players. */
export function TunnelFailure({ server, failure }: Props) {
  const { t } = useTranslation('setup');
  const { failureText } = useHostTexts();
  const { choose, question } = useTunnelChoice();
  const { isBusy: isTrying, during } = useBusy();
  const title = missingTunnelText(server);
  if (!title) return null;

  const tryAgain = async () => {
    await during(async () => {
      const choice = await choose(missingPlayerTunnels(server), { isRunning: true });
      if (choice) await useServerStartupStore.getState().retryTunnel(server.id, choice.selection);
    });
  };
  return (
    <section className="selectable flex animate-appear flex-col gap-2 border-t p-5">
      <h2 className="text-base font-semibold">{t(title)}</h2>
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
