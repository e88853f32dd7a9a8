/*
 * Lets the user restore a backup, choose a full restore and cancel while it runs. The progress
 * comes from the shared store in backup-work, which onRestoreUpdated fills from the messages of
 * the host, so a dialog that opens during a restore also shows it as running. The promise of
 * restore serves just to decide whether the dialog closes.
 */
import { History } from 'lucide-react';
import { useState } from 'react';
import type { BackupInfo } from '#shared/types/control/backups';
import type { ServerRecord } from '#shared/types/server-record';
import { useLiveStatus } from '../../../../hooks/server-hooks';
import { useDialogWork } from '../../../../hooks/useDialogWork';
import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { Checkbox } from '../../../ui/Checkbox';
import { Dialog } from '../../../ui/Dialog';
import { Notice } from '../../../ui/Notice';
import { BackupFacts } from './BackupFacts';
import { cancelRestore, restore, useBackupWork, useIsRestoring } from './backup-work';

interface Props {
  readonly server: ServerRecord;
  readonly backup: BackupInfo;
  readonly open: boolean;
  readonly onClose: () => void;
}

export function RestoreBackupDialog({ server, backup, open, onClose }: Props) {
  const { t } = useTranslation('dashboard');
  const [isFull, setIsFull] = useState(false);
  const [isCancelling, setIsCancelling] = useState(false);
  const { close } = useDialogWork({ item: backup.path, open, onClose });
  const work = useBackupWork(server.id);
  const isRestoring = useIsRestoring(server.id, backup);
  // restore gives true when the files are restored or the user has cancelled. It gives false after
  // another failure, or at once when the server already has running work, and then the dialog
  // stays open.
  const begin = async () => {
    const isDone = await restore(server, backup, isFull);
    // This comes before the check because the dialog can stay open after a failure. A second
    // restore would otherwise start with its cancel button already loading.
    setIsCancelling(false);
    if (isDone) close();
  };
  // Every status except 'offline' counts as running. While there is no status, the server counts
  // as stopped.
  const isRunningNow = useLiveStatus(server.id, ({ status }) => status !== 'offline') ?? false;
  // The restore stops the server, but the text must stay as it was when the dialog opened.
  const [isRunning, setIsRunning] = useState(isRunningNow);
  // React allows a component to set its own state while it renders, and renders again at once. The
  // comparison ends this after one repeat, since both values are then equal.
  if (!work && isRunning !== isRunningNow) setIsRunning(isRunningNow);
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      width="medium"
      title={t('backups.restoreTitle')}
      description={t('backups.restoreConfirm')}
      footer={
        <>
          <Button
            variant="quiet"
            loading={isCancelling && isRestoring}
            onClick={() => {
              // One button has two roles. Without a restore of this backup it closes the dialog;
              // during one it asks the host to cancel, and begin closes the dialog when the
              // restore ends as cancelled.
              if (!isRestoring) return onClose();
              setIsCancelling(true);
              void cancelRestore(server.id);
            }}
          >
            {t('common.cancel')}
          </Button>
          <Button
            variant="main"
            disabled={work !== undefined && !isRestoring}
            loading={isRestoring}
            onClick={() => void begin()}
          >
            <History aria-hidden />
            {t(isRestoring ? 'backups.restoring' : 'backups.restoreAction')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <BackupFacts backup={backup} />
        <Notice tone="warning" title={t('backups.warningTitle')}>
          {backup.isMixed && <p>{t('backups.savedMeanwhile')}</p>}
          <p>{t(isRunning ? 'backups.restoreWarningOnline' : 'backups.restoreWarningOffline')}</p>
          <p className="text-muted">{t('backups.restoreWarningDuration')}</p>
        </Notice>
        <Checkbox checked={isFull} disabled={isRestoring} onCheckedChange={setIsFull}>
          {t('backups.fullRestoreLabel')}
        </Checkbox>
      </div>
    </Dialog>
  );
}
