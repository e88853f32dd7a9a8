/*
 * Runs the Backups tab: it follows the server's backup list over IPC, passes it to the history,
 * and shows the question to restore or delete a backup. `useLiveList` drives the subscription with
 * the functions in `BACKUPS`. A button in the history calls `ask`, which sets the backup and the
 * question, and the dialogs end it with `close`.
 */
import { useState } from 'react';
import type { BackupInfo } from '#shared/types/control/backups';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { useLiveList } from '../../../../hooks/useLiveList';
import { useStableCallback } from '../../../../hooks/useStableCallback';
import type { TabProps } from '../../../../lib/dashboard-tabs';
import { host } from '../../../../lib/host';
import { useTranslation } from '../../../../locales/useTranslation';
import { TabPage } from '../../../ui/TabPage';
import { AutoBackupCard } from './AutoBackupCard';
import { BackupHistory } from './BackupHistory';
import { CreateBackupCard } from './CreateBackupCard';
import { DeleteBackupDialog } from './DeleteBackupDialog';
import { RestoreBackupDialog } from './RestoreBackupDialog';

const BACKUPS: Parameters<typeof useLiveList<BackupInfo>>[1] = {
  subscribe: (serverId, take) =>
    host().ipc.on(IPC_CHANNELS.BACKUPS_UPDATED, (update) => {
      // Updates name their server, and those of another one must be dropped, or its backups would
      // appear in this tab.
      if (update.serverId === serverId) take(update.backups);
    }),
  begin: (serverId) => host().ipc.invoke(IPC_CHANNELS.SUBSCRIBE_BACKUPS, serverId),
  // Nobody waits for this call, so a failure is swallowed here instead of becoming an unhandled
  // rejection.
  end: (serverId) =>
    void host()
      .ipc.invoke(IPC_CHANNELS.UNSUBSCRIBE_BACKUPS, serverId)
      .catch(() => {}),
};

/** The Backups tab. */
export function BackupManagement({ server }: TabProps) {
  const { t } = useTranslation('dashboard');
  const backups = useLiveList(server.id, BACKUPS);
  // Kept apart from `open`: closing clears only the question, so the dialog still has a backup to
  // show while it closes.
  const [chosen, setChosen] = useState<BackupInfo>();
  const [open, setOpen] = useState<'restore' | 'delete'>();
  // With `||`, an empty `backupPath` also leads to the `backups` folder inside the server's
  // folder, which `??` would not do.
  const location = server.backupPath || `${server.serverPath ?? ''}/backups`;
  const ask = useStableCallback((question: 'restore' | 'delete', backup: BackupInfo) => {
    setChosen(backup);
    setOpen(question);
  });
  const close = () => setOpen(undefined);

  return (
    <TabPage title={t('backups.title')} description={t('backups.subtitle')}>
      <div className="@container flex flex-col gap-3">
        <div className="grid gap-3 @min-[736px]:grid-cols-2">
          <CreateBackupCard server={server} location={location} />
          <AutoBackupCard server={server} />
        </div>
        <BackupHistory backups={backups} location={location} onAsk={ask} />
      </div>
      {chosen && (
        <>
          <RestoreBackupDialog server={server} backup={chosen} open={open === 'restore'} onClose={close} />
          <DeleteBackupDialog serverId={server.id} backup={chosen} open={open === 'delete'} onClose={close} />
        </>
      )}
    </TabPage>
  );
}
