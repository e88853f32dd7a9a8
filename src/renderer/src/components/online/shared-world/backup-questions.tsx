/*
 * Shows two dialogs that ask what a backup should contain when the local files and the cloud copy
 * do not match. Both are controlled by the parent: it owns `open`, and every choice is only
 * reported through a callback. Neither dialog starts a transfer, and only the cancel buttons ask
 * to be closed, so the parent decides what happens to the dialog after another choice. The body
 * explains the choices in the reverse order of the footer buttons.
 */
import { CloudUpload } from 'lucide-react';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { Choices } from './Choices';

/**
 * Shared by both dialogs, because each of them offers a backup of the state in the cloud.
 */
interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  /**
   * Called without closing the dialog; the parent has to set `open` to false itself.
   */
  readonly onBackupCloudState: () => void;
}

interface ConflictProps extends Props {
  /**
   * Disables the other two buttons and changes the upload button's text. The dialog still gets
   * `onOpenChange` unchanged, so this flag affects only the footer.
   */
  readonly isUploading: boolean;
  /**
   * Called by the button that offers to upload and create, so one callback stands for both steps.
   */
  readonly onUpload: () => void;
}

/** The local files differ from the last upload: asks which of them the backup should contain. */
export function BackupConflictDialog(props: ConflictProps) {
  const { open, onOpenChange, onBackupCloudState, isUploading, onUpload } = props;
  // The namespace is chosen here, which is why the keys below have no `dashboard:` prefix.
  const { t } = useTranslation('dashboard');
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      width="medium"
      title={t('multiHost.backupConflict.title')}
      description={t('multiHost.backupConflict.descChangesDetected')}
      footer={
        <>
          <Button variant="quiet" disabled={isUploading} onClick={() => onOpenChange(false)}>
            {t('multiHost.backupConflict.cancel')}
          </Button>
          <Button disabled={isUploading} onClick={onBackupCloudState}>
            {t('multiHost.backupConflict.backupCloudState')}
          </Button>
          <Button variant="main" loading={isUploading} onClick={onUpload}>
            <CloudUpload aria-hidden />
            {t(
              isUploading ? 'multiHost.backupConflict.uploading' : 'multiHost.backupConflict.uploadAndCreate',
            )}
          </Button>
        </>
      }
    >
      <Choices
        title={t('multiHost.backupConflict.youCan')}
        choices={[
          [t('multiHost.backupConflict.optionUploadStrong'), t('multiHost.backupConflict.optionUploadText')],
          [t('multiHost.backupConflict.optionAnywayStrong'), t('multiHost.backupConflict.optionAnywayText')],
          [t('multiHost.backupConflict.optionCancelStrong'), t('multiHost.backupConflict.optionCancelText')],
        ]}
      />
    </Dialog>
  );
}

/** The local world cannot be uploaded now: explains why, and offers a backup of the copy in the cloud. */
export function UnsyncedBackupDialog({ open, onOpenChange, onBackupCloudState }: Props) {
  // There is no busy state in this dialog, because it offers no upload that it would have to wait
  // for.
  const { t } = useTranslation('dashboard');
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      width="medium"
      title={t('multiHost.unsyncedBackup.title')}
      description={t('multiHost.unsyncedBackup.description')}
      footer={
        <>
          <Button variant="quiet" onClick={() => onOpenChange(false)}>
            {t('multiHost.unsyncedBackup.cancel')}
          </Button>
          <Button variant="main" onClick={onBackupCloudState}>
            {t('multiHost.unsyncedBackup.backupCloudState')}
          </Button>
        </>
      }
    >
      <Choices
        title={t('multiHost.unsyncedBackup.chooseAction')}
        choices={[
          [t('multiHost.unsyncedBackup.optionBackupStrong'), t('multiHost.unsyncedBackup.optionBackupText')],
          [t('multiHost.unsyncedBackup.optionCancelStrong'), t('multiHost.unsyncedBackup.optionCancelText')],
        ]}
      />
    </Dialog>
  );
}
