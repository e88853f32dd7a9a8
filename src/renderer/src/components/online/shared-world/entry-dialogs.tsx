/*
 * Lets the user restore or delete one cloud backup. Both dialogs show the same facts about the
 * entry and pass the request from `backup-entries` to `during` of `useDialogWork`, whose `isBusy`
 * drives the button texts. They close themselves only when the request resolves with true;
 * otherwise they stay open for another try. The toasts come from `backup-entries`, so nothing here
 * reports a result. The quiet button stays enabled during the work and then reads "close" instead
 * of "cancel", because it hides the dialog without stopping the request.
 */
import { RotateCcw, Trash2 } from 'lucide-react';
import { useState } from 'react';
import type { CloudBackupEntry } from '#shared/types/backend-rows';
import { useDialogWork } from '../../../hooks/useDialogWork';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Checkbox } from '../../ui/Checkbox';
import { Dialog } from '../../ui/Dialog';
import { Notice } from '../../ui/Notice';
import { deleteBackupEntry, restoreBackupEntry, type SharedServerIds } from './backup-entries';

interface Props {
  /**
   * Its `id` also tells `useDialogWork` which backup the work belongs to.
   */
  readonly entry: CloudBackupEntry;
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

interface RestoreProps extends Props {
  /**
   * Needed only for a restore, which names the local server as well as the cloud one. A deletion
   * finds its `server_id` in the entry.
   */
  readonly serverIds: SharedServerIds;
}

/**
 * The time is written in the language of the app and in the computer's time zone. A missing or
 * zero size leaves its line out.
 */
function EntryFacts({ entry: { name, timestamp, size } }: Pick<Props, 'entry'>) {
  const { t, language } = useTranslation('dashboard');
  return (
    <div className="selectable rounded-lg bg-surface px-3 py-2">
      <p className="font-medium break-words">{name}</p>
      <p className="text-xs text-muted">
        {t('backups.createdWithTime', { timestamp: new Date(timestamp).toLocaleString(language) })}
      </p>
      {size ? <p className="text-xs text-muted">{t('backups.sizeWithSize', { size })}</p> : null}
    </div>
  );
}

/** Restores a backup for all members. The restore continues when the dialog is closed, and cannot be cancelled. */
export function RestoreBackupDialog({ entry, open, onOpenChange, serverIds }: RestoreProps) {
  const { t } = useTranslation('dashboard');
  /** Also restores the server's configuration and the players' data, not only the world. */
  const [isFull, setIsFull] = useState(false);
  // The hook gets the backup's id and the open state, since the work can outlast the dialog: the
  // user may close it before the answer arrives.
  const {
    isBusy: isRestoring,
    during,
    close,
  } = useDialogWork({ item: entry.id, open, onClose: () => onOpenChange(false) });
  // `isFull` is read at the click. The checkbox is disabled while the restore runs, so it keeps
  // showing what was really requested.
  const restore = async () => {
    const isDone = await during(() => restoreBackupEntry(serverIds, entry, isFull));
    // After a failure the dialog stays open with the checkbox as it was, so the user can try again
    // at once.
    if (isDone) close();
  };
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      width="medium"
      title={t('backups.restoreTitle')}
      description={t('backups.restoreConfirm')}
      footer={
        <>
          <Button variant="quiet" onClick={() => onOpenChange(false)}>
            {t(isRestoring ? 'common.close' : 'common.cancel')}
          </Button>
          <Button variant="main" loading={isRestoring} onClick={() => void restore()}>
            <RotateCcw aria-hidden />
            {t(isRestoring ? 'backups.restoring' : 'backups.restoreAction')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <EntryFacts entry={entry} />
        <Notice tone="warning" title={t('backups.warningTitle')}>
          <p>{t('multiHost.backups.restoreWarning')}</p>
          <p className="text-muted">{t('backups.restoreWarningDuration')}</p>
        </Notice>
        <Checkbox checked={isFull} disabled={isRestoring} onCheckedChange={setIsFull}>
          {t('multiHost.backups.fullRestore')}
        </Checkbox>
      </div>
    </Dialog>
  );
}

/** Asks before a backup is deleted in the cloud, for all members. */
export function DeleteBackupDialog({ entry, open, onOpenChange }: Props) {
  const { t } = useTranslation('dashboard');
  // The same arrangement as for a restore: closing by hand goes through `onOpenChange`, closing
  // after success through the hook's `close`.
  const {
    isBusy: isDeleting,
    during,
    close,
  } = useDialogWork({ item: entry.id, open, onClose: () => onOpenChange(false) });
  const remove = async () => {
    // The entry alone is enough, because the request is built from its `id`, `server_id` and
    // `timestamp`.
    const isGone = await during(() => deleteBackupEntry(entry));
    if (isGone) close();
  };
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title={t('backups.deleteDialogTitle')}
      description={t('backups.deleteDialogConfirm')}
      footer={
        <>
          <Button variant="quiet" onClick={() => onOpenChange(false)}>
            {t(isDeleting ? 'common.close' : 'common.cancel')}
          </Button>
          <Button variant="danger" loading={isDeleting} onClick={() => void remove()}>
            <Trash2 aria-hidden />
            {t(isDeleting ? 'backups.deleting' : 'backups.deleteAction')}
          </Button>
        </>
      }
    >
      <EntryFacts entry={entry} />
    </Dialog>
  );
}
