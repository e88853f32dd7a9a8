/*
 * Asks for confirmation and then deletes one backup. The confirm button runs deleteBackup inside
 * the work of the dialog, which gives the busy state, and a successful deletion closes the dialog.
 */
import { Trash2 } from 'lucide-react';
import type { BackupInfo } from '#shared/types/control/backups';
import { useDialogWork } from '../../../../hooks/useDialogWork';
import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { Dialog } from '../../../ui/Dialog';
import { BackupFacts } from './BackupFacts';
import { deleteBackup } from './backup-work';

interface Props {
  readonly serverId: string;
  readonly backup: BackupInfo;
  readonly open: boolean;
  readonly onClose: () => void;
}

export function DeleteBackupDialog({ serverId, backup, open, onClose }: Props) {
  const { t } = useTranslation('dashboard');
  // The busy state comes from this hook and not from useBackupWork, because deleteBackup marks no
  // work in the shared store.
  const { isBusy: isDeleting, during, close } = useDialogWork({ item: backup.path, open, onClose });
  const confirm = async () => {
    // deleteBackup catches a failure of the host itself, shows it in a toast and resolves with
    // false. The dialog then stays open, so the user can try again or cancel.
    const isGone = await during(() => deleteBackup(serverId, backup));
    if (isGone) close();
  };
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      title={t('backups.deleteDialogTitle')}
      description={t('backups.deleteDialogConfirm')}
      footer={
        <>
          <Button variant="quiet" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button variant="danger" loading={isDeleting} onClick={() => void confirm()}>
            <Trash2 aria-hidden />
            {t(isDeleting ? 'backups.deleting' : 'backups.deleteAction')}
          </Button>
        </>
      }
    >
      <BackupFacts backup={backup} />
    </Dialog>
  );
}
