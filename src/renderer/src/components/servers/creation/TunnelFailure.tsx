/*
 * Explains on the startup screen which tunnel is missing and why, and offers a retry and one more
 * button that fits the reason. It uses the same hook as the notice for missing tunnels.
 */
import type { ServerRecord } from '#shared/types/server-record';
import { useHostTexts } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import { PlayitPingButton } from '../../network/latency/PlayitPingButton';
import { PlayitUpgradeButton } from '../../network/regions/PlayitUpgradeButton';
import { useMissingTunnels } from './useMissingTunnels';

/** Shown while a tunnel is missing that the new server needs for some of its players. */
export function TunnelFailure({ server }: { readonly server: ServerRecord }) {
  const { t } = useTranslation('setup');
  const { failureText } = useHostTexts();
  const missing = useMissingTunnels(server);
  // The hooks have to run before this return, because React needs the same order of hooks in each
  // rendering.
  if (!missing) return null;
  // The code of the reason selects the second button: 'tunnelsNeedPremium' leads to the upgrade,
  // and any other reason to the ping button.
  return (
    <section className="selectable flex animate-appear flex-col gap-2 border-t p-5">
      <h2 className="text-base font-semibold">{missing.title}</h2>
      <p className="break-words text-muted">{failureText(missing.reason)}</p>
      <p className="text-xs text-muted">{t('setup.review.startingWithoutTunnelDesc')}</p>
      <div className="flex flex-wrap items-center gap-2 pt-1">
        {missing.retryButton}
        {missing.reason.code === 'tunnelsNeedPremium' ? <PlayitUpgradeButton /> : <PlayitPingButton />}
      </div>
      {missing.question}
    </section>
  );
}
