/*
 * Asks the host to open a server's folder and shows the outcome as a toast.
 */
import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerRecord } from '#shared/types/server-record';
import { toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { t } from '../../../locales/i18n';

export async function openServerFolder({ serverPath: path }: ServerRecord): Promise<void> {
  // Covers a missing and an empty path; the host is not called then.
  if (!path) {
    toast.error(t('common.error'), { description: t('dashboard:server.pathNotAvailable') });
    return;
  }
  try {
    // Awaited before the toast, so that a failed call shows only the error.
    await host().ipc.invoke(IPC_CHANNELS.OPEN_FOLDER, path);
    toast(t('dashboard:server.openingFolder'), {
      description: t('dashboard:server.openingFolderPath', { path }),
    });
  } catch (error) {
    toastFailure(t('dashboard:server.errorOpeningFolder'), error);
  }
}
