/*
 * Renders the card from which the user starts a backup by hand or moves the backups to another
 * folder. It keeps no state of its own: the running work of the server comes from the shared store
 * in backup-work, and the labels, loading marks and disabled buttons follow from it. A click
 * starts backUp or moveBackups, which mark the work in that store and report the outcome in
 * toasts. The card therefore shows the right state again when the user leaves the tab during a
 * backup and returns.
 */
import { Archive, Folder, Pencil } from 'lucide-react';
import type { ServerRecord } from '#shared/types/server-record';
import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { Card } from '../../../ui/Card';
import { Field } from '../../../ui/Field';
import { Input } from '../../../ui/Input';
import { Tooltip } from '../../../ui/Tooltip';
import { backUp, moveBackups, useBackupWork } from './backup-work';

interface Props {
  readonly server: ServerRecord;
  /** The folder of the server's backups. */
  readonly location: string;
}

export function CreateBackupCard({ server, location }: Props) {
  const { t } = useTranslation('dashboard');
  // Undefined means that no work runs. During 'backup' the backup button shows loading and the
  // location button is disabled. During 'restore' or 'choose' both flags below are false, so both
  // buttons are disabled and neither shows loading.
  const work = useBackupWork(server.id);
  const isBackingUp = work === 'backup';
  // This is still false while the folder picker is open, because moveBackups begins with 'choose'
  // and marks 'move' after a folder was picked.
  const isMoving = work === 'move';
  return (
    <Card className="flex min-w-0 flex-col gap-4 p-4">
      <div>
        <h3 className="font-semibold">{t('backups.createBackup')}</h3>
        <p className="text-xs text-muted">{t('backups.createBackupDesc')}</p>
      </div>
      {/* Between these widths the card fills the whole row, and the button fits beside the location. */}
      <div className="flex flex-1 flex-col gap-4 @min-[600px]:@max-[735px]:flex-row @min-[600px]:@max-[735px]:items-end @min-[600px]:@max-[735px]:gap-2">
        <div className="flex min-w-0 flex-1 items-end gap-2 self-stretch">
          <Field label={t('backups.backupLocation')} className="min-w-0 flex-1">
            <Input mono readOnly icon={<Folder aria-hidden />} value={location} title={location} />
          </Field>
          <Tooltip
            text={t(isBackingUp ? 'backups.cannotChangeWhileBackingUp' : 'backups.chooseFolderTooltip')}
          >
            {/* A disabled button receives no pointer events, so the tooltip needs this element. */}
            <span>
              <Button
                disabled={work !== undefined && !isMoving}
                loading={isMoving}
                onClick={() => void moveBackups(server.id, location)}
              >
                <Pencil aria-hidden />
                {t(isMoving ? 'backups.movingBackupsBtn' : 'backups.changeLocation')}
              </Button>
            </span>
          </Tooltip>
        </div>
        <Button
          variant={isBackingUp ? 'soft' : 'main'}
          disabled={work !== undefined && !isBackingUp}
          loading={isBackingUp}
          onClick={() => void backUp(server)}
        >
          <Archive aria-hidden />
          {t(isBackingUp ? 'backups.creatingBackup' : 'backups.backupNow')}
        </Button>
      </div>
    </Card>
  );
}
