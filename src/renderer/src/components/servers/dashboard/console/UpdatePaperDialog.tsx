/*
 * Asks the user to confirm an update of a Paper server, and runs it through `updatePaper`. The
 * dialog holds no state of its own: the parent decides whether it is open, and the hooks tell by
 * server id whether an update runs and whether the server is live. A successful update closes the
 * dialog and then reports to the parent, while the link at the bottom leads to the settings
 * instead.
 */
import { CircleArrowUp } from 'lucide-react';
import type { ServerRecord } from '#shared/types/server-record';
import { useLiveStatus } from '../../../../hooks/server-hooks';
import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { Dialog } from '../../../ui/Dialog';
import { Notice } from '../../../ui/Notice';
import { updatePaper, useIsPaperUpdating } from './paper-update';

interface Props {
  readonly server: ServerRecord;
  readonly open: boolean;
  readonly onClose: () => void;
  /** Called when the server has the newest build. */
  readonly onUpdated: () => void;
  readonly onOpenSettings: () => void;
}

/** Offers the newest Paper build for the server's version. */
export function UpdatePaperDialog({ server, open, onClose, onUpdated, onOpenSettings }: Props) {
  const { t } = useTranslation('dashboard');
  // While this is true, the dialog ignores requests to close, and the cancel button is disabled.
  const isUpdating = useIsPaperUpdating(server.id);
  // A starting server counts as running. Without a status yet, the dialog shows no warning and
  // offers a plain update.
  const isRunningOrStarting =
    useLiveStatus(server.id, ({ status }) => status === 'online' || status === 'starting') ?? false;
  const update = async () => {
    // After an update that did not succeed, the dialog stays open, so the user can try again or
    // cancel.
    if (!(await updatePaper(server.id))) return;
    onClose();
    onUpdated();
  };

  return (
    <Dialog
      open={open}
      onOpenChange={() => !isUpdating && onClose()}
      title={t('logs.updatePaper.title')}
      description={t('logs.updatePaper.description')}
      footer={
        <>
          <Button variant="quiet" disabled={isUpdating} onClick={onClose}>
            {t('logs.updatePaper.cancel')}
          </Button>
          <Button variant="main" loading={isUpdating} onClick={() => void update()}>
            <CircleArrowUp aria-hidden />
            {t(isRunningOrStarting ? 'logs.updatePaper.updateAndRestart' : 'logs.updatePaper.updateToLatest')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col items-start gap-3">
        {server.paperBuild && (
          <p>
            <span className="text-muted">{t('logs.updatePaper.currentBuild')}</span>{' '}
            <span className="font-medium">#{server.paperBuild}</span>
          </p>
        )}
        {isRunningOrStarting && <Notice tone="warning" title={t('logs.updatePaper.serverRunningWarning')} />}
        <button
          type="button"
          className="text-accent hover:underline"
          onClick={() => {
            onClose();
            onOpenSettings();
          }}
        >
          {t('logs.updatePaper.orChangeVersion')}
        </button>
      </div>
    </Dialog>
  );
}
