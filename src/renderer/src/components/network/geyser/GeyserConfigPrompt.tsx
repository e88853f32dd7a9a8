/*
 * Tells the user about a problem with Geyser's settings in two places: a dialog over the dashboard
 * and a line above the console. Each component calls `useGeyserConfigHealth` itself, so their
 * results and busy states are separate. Skipping the dialog saves a flag on the server that keeps
 * it closed, and a repair asks for the same flag. The line does not look at the flag and stays as
 * long as issues are reported.
 */
import type { ServerRecord } from '#shared/types/server-record';
import { useLiveStatus } from '../../../hooks/server-hooks';
import { useTranslation } from '../../../locales/useTranslation';
import { useUIStateStore } from '../../../stores/useUIStateStore';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { Notice } from '../../ui/Notice';
import { GEYSER_NEEDS_RESTART } from '../reachability/restart-reasons';
import {
  dismissGeyserPrompt,
  formatGeyserConfigIssuesSummary,
  useGeyserConfigHealth,
} from './useGeyserConfigHealth';

interface Props {
  readonly server: ServerRecord;
}

/** These tabs show the problem themselves, so the dialog does not interrupt the user there. */
const TABS_WITH_NOTICE: readonly unknown[] = ['tunnels', 'console'];

/** Asks once for each server whether to fix its Geyser settings. */
export function GeyserConfigPrompt({ server }: Props) {
  const { t } = useTranslation('dashboard');
  const { issues, promptDismissed, isRepatching, repatchConfig } = useGeyserConfigHealth(server);
  const isShownInTab = useUIStateStore(({ activeDashboardTab }) =>
    TABS_WITH_NOTICE.includes(activeDashboardTab),
  );
  // Holds the dialog back during a start or stop, and when the outside check already gives one of
  // the restart codes. The saved flag is not touched, so the dialog can still open afterwards if
  // the issues remain.
  const isSolvedByRestart = useLiveStatus(
    server.id,
    ({ status, outside }) =>
      status === 'starting' || status === 'stopping' || GEYSER_NEEDS_RESTART.includes(outside?.code),
  );
  // Does nothing while a repair runs, so closing the dialog cannot save a dismissal before the
  // outcome is known. There is no local open state: the dialog closes when the server record
  // arrives with the flag set.
  const dismiss = () => isRepatching || dismissGeyserPrompt(server.id);
  // The content is built even when there are no issues, hence the empty list as a fallback. An
  // empty summary is replaced by a general text.
  return (
    <Dialog
      open={issues !== undefined && !promptDismissed && !isShownInTab && !isSolvedByRestart}
      onOpenChange={dismiss}
      title={t('geyserConfig.modal.title')}
      footer={
        <>
          <Button variant="quiet" disabled={isRepatching} onClick={dismiss}>
            {t('geyserConfig.modal.skip')}
          </Button>
          <Button variant="main" loading={isRepatching} onClick={repatchConfig}>
            {t(isRepatching ? 'geyserConfig.actions.patching' : 'geyserConfig.modal.patchNow')}
          </Button>
        </>
      }
    >
      <p>
        {t('geyserConfig.modal.detectedDesc', {
          issues: formatGeyserConfigIssuesSummary(issues ?? []) || t('geyserConfig.modal.outdatedFallback'),
        })}
      </p>
      <p className="mt-2">{t('geyserConfig.modal.confirmDesc')}</p>
    </Dialog>
  );
}

/** The same message above the console, where users look for the reason when players cannot join. */
export function GeyserConfigLine({ server }: Props) {
  const { t } = useTranslation('dashboard');
  const { issues, isRepatching, repatchConfig } = useGeyserConfigHealth(server);
  // Neither the dismissal nor the status of the server counts here, since a line does not
  // interrupt the user.
  if (!issues) return null;
  return (
    <div className="border-b px-3 py-2">
      <Notice
        form="line"
        tone="warning"
        title={t('geyserConfig.logsWarning.badge')}
        action={
          <Button size="small" loading={isRepatching} onClick={repatchConfig}>
            {t(isRepatching ? 'geyserConfig.actions.patching' : 'geyserConfig.actions.resolveAndRepatch')}
          </Button>
        }
      >
        {t('geyserConfig.logsWarning.detected', { issues: formatGeyserConfigIssuesSummary(issues) })}
      </Notice>
    </div>
  );
}
