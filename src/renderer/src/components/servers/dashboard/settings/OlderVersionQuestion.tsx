/*
 * Puts a question with three answers before a change of version: stop, go on without a backup, or
 * back up first and then go on. The answer leaves through `onAnswer`, where true means that the
 * change may go ahead, so the owner makes the change and closes the dialog through `open`. The one
 * piece of state kept here is whether a backup is running. While it is, the cancel and proceed
 * buttons are disabled and a request to close the dialog is ignored.
 */
import { useState } from 'react';
import { toast } from 'sonner';
import type { ServerRecord } from '#shared/types/server-record';
import { toastFailure } from '../../../../lib/failure-text';
import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { Dialog } from '../../../ui/Dialog';
import { Notice } from '../../../ui/Notice';
import { backUpBefore } from '../backups/backup-work';

interface Props {
  readonly server: ServerRecord;
  /** The version that last played the world. */
  readonly from: string;
  readonly to: string;
  readonly open: boolean;
  readonly onAnswer: (isWanted: boolean) => void;
}

/** Offers a backup before a server changes to an older version, which often damages worlds. */
export function OlderVersionQuestion({ server, from, to, open, onAnswer }: Props) {
  const { t } = useTranslation(['dashboard', 'common']);
  const [isBackingUp, setIsBackingUp] = useState(false);

  // The change is approved only after `backUpBefore` has resolved. If the backup fails, no answer
  // is given: the dialog stays open and the user can try again, go on without a backup or cancel.
  const backUp = async () => {
    setIsBackingUp(true);
    // The id is passed to the later toasts, so that the result replaces this loading message and
    // doesn't appear beside it.
    const id = toast.loading(t('dashboard.mods.modBackupWarningDialog.creatingBackup'));
    try {
      await backUpBefore(server);
      toast.success(t('dashboard.mods.modBackupWarningDialog.backupSuccessToast'), { id });
      onAnswer(true);
    } catch (problem) {
      toastFailure(t('dashboard.mods.modBackupWarningDialog.backupFailedToast'), problem, { id });
    } finally {
      setIsBackingUp(false);
    }
  };
  return (
    <Dialog
      open={open}
      onOpenChange={(next) => !next && !isBackingUp && onAnswer(false)}
      width="medium"
      title={t('version.olderTitle', { version: to })}
      description={t('version.olderDesc', { version: from })}
      footer={
        <>
          <Button variant="quiet" disabled={isBackingUp} onClick={() => onAnswer(false)}>
            {t('common.cancel')}
          </Button>
          <Button disabled={isBackingUp} onClick={() => onAnswer(true)}>
            {t('dashboard.mods.modBackupWarningDialog.proceedWithoutBackup')}
          </Button>
          <Button variant="main" loading={isBackingUp} onClick={() => void backUp()}>
            {t('dashboard.mods.modBackupWarningDialog.createBackupAndProceed')}
          </Button>
        </>
      }
    >
      <Notice tone="warning" title={t('version.olderWarning')}>
        <p>{t('version.olderWarningDesc', { version: from })}</p>
      </Notice>
    </Dialog>
  );
}
