/*
 * Shows how far one creation has come, or why it failed, from the record that the startup store
 * holds under the server's id. The newest record is also kept in local state, and everything drawn
 * comes from that one record. A failure replaces the spinner, the step text and the progress bar
 * with a warning icon and the reason.
 */
import { TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { cx } from '../../../lib/cx';
import { ROUTES } from '../../../lib/routes';
import { useHostTexts } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';
import { Button } from '../../ui/Button';
import { Progress } from '../../ui/Progress';
import { Spinner } from '../../ui/Spinner';
import { CancelSetupButton } from '../creation/CancelSetupButton';
import { useFailureTexts } from '../creation/useFailureTexts';

/** A server in creation, at the place of its future card. */
export function InstallingServerCard({ serverId }: { readonly serverId: string }) {
  const { t } = useTranslation('dashboard');
  const navigate = useNavigate();
  const { stageText, consoleText } = useHostTexts();
  const { causesOf, reasonOf } = useFailureTexts();
  // Undefined as soon as the store has no entry for this id. The card renders again when the entry
  // is replaced by another object, not when it is changed in place.
  const now = useServerStartupStore(({ installations }) => installations.get(serverId));
  // A cancelled creation stays visible for another moment.
  const [last, setLast] = useState(now);
  // Setting state during rendering makes React render again at once, before children. The
  // comparison ends that loop, and a missing entry never overwrites the last one.
  if (now && now !== last) setLast(now);
  const install = now ?? last;
  // Reached only if no entry has existed since mounting.
  if (!install) return null;

  const { phase, savedConfigSnapshot: config, startupSteps, currentStep, failure } = install;
  // The percentage may be missing, and the header then shows no number. A value of 0 still appears
  // as "0%", because the check is against undefined.
  const details = install.minecraftServerStatusDetails;
  const hasFailed = phase === 'failed';
  // The first cause's description wins. The general reason is used if there is no cause or it has
  // no description.
  const reason = failure && (causesOf(failure)[0]?.description ?? reasonOf(failure));
  const current = startupSteps[currentStep];
  // The index starts at zero: currentStep 2 of 5 steps reads as step 3 of 5. Console details take
  // precedence over the stage's name, and the message is empty without either.
  const step = t('localServers.step', {
    step: currentStep + 1,
    total: startupSteps.length,
    message: details ? consoleText(details) : current ? stageText(current) : '',
  });
  return (
    <article
      className={cx(
        'flex h-full animate-appear flex-col rounded-xl border border-dashed bg-surface p-3.5',
        hasFailed ? 'border-danger' : 'border-line-strong',
      )}
    >
      <header className="flex items-center gap-3">
        <span
          className={cx(
            'grid size-11 shrink-0 place-items-center rounded-lg bg-raised',
            hasFailed ? 'text-danger' : 'text-accent',
          )}
        >
          {hasFailed ? <TriangleAlert className="size-5" aria-hidden /> : <Spinner />}
        </span>
        <div className="min-w-0 flex-1">
          <h2 className="truncate text-base font-semibold" title={config.serverName}>
            {config.serverName}
          </h2>
          <p className={cx('text-xs', hasFailed ? 'text-danger' : 'text-muted')}>
            {t(hasFailed ? 'localServers.installationFailed' : 'localServers.installing')}
          </p>
        </div>
        {details?.percent !== undefined && (
          <span className="font-semibold tabular-nums">{details.percent}%</span>
        )}
      </header>
      <div className="flex flex-1 flex-col justify-center gap-2 text-xs text-muted">
        {hasFailed ? (
          <p role="alert" className="line-clamp-2" title={reason}>
            {reason}
          </p>
        ) : (
          <>
            <p className="truncate">{step}</p>
            <Progress label={step} value={details?.percent} />
          </>
        )}
      </div>
      <footer className="flex gap-2">
        <Button onClick={() => navigate(`${ROUTES.serverStartup}?${new URLSearchParams({ serverId })}`)}>
          {t('localServers.view')}
        </Button>
        <CancelSetupButton install={install} />
      </footer>
    </article>
  );
}
