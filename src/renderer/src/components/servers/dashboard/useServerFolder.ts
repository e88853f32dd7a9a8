/*
 * Provides a callback that asks the host to open a server's folder and reports the outcome as a
 * toast.
 */
import { useCallback } from 'react';
import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';

/** Shows the folder of a server in the file manager. */
export function useServerFolder(path: string | undefined): () => void {
  const { t } = useTranslation('dashboard');
  return useCallback(async () => {
    // Without a path there is nothing to open, so the host is not called.
    if (!path) return void toast.error(t('common.error'), { description: t('server.pathNotAvailable') });
    try {
      // Awaited, so that a rejected call reaches the catch block and the success toast is skipped.
      await host().ipc.invoke(IPC_CHANNELS.OPEN_FOLDER, path);
      toast(t('server.openingFolder'), { description: t('server.openingFolderPath', { path }) });
    } catch (error) {
      toast.error(t('server.errorOpeningFolder'), {
        description: error instanceof Error ? error.message : String(error),
      });
    }
  }, [path, t]);
}
