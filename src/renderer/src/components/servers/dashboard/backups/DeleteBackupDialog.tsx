import { Trash2 } from 'lucide-react';
import { useState } from 'react';
import type { BackupInfo } from '#shared/types/control/backups';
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
  const [isDeleting, setIsDeleting] = useState(false);
  const confirm = async () => {
    setIsDeleting(true);
    const isGone = await deleteBackup(serverId, backup);
    setIsDeleting(false);
    if (isGone) onClose();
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
