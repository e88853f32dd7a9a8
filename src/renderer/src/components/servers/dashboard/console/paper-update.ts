import { toast } from 'sonner';
import { create } from 'zustand';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { toastFailure } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { t } from '../../../../locales/i18n';

/** The servers whose Paper build is being updated. The update continues when the user leaves the tab. */
const useUpdatesStore = create<readonly string[]>()(() => []);

export const useIsPaperUpdating = (serverId: string): boolean =>
  useUpdatesStore((serverIds) => serverIds.includes(serverId));

/**
 * Updates a server to the newest Paper build. The host restarts a running server. Resolves with true when the
 * server has the newest build.
 */
export async function updatePaper(serverId: string): Promise<boolean> {
  if (useUpdatesStore.getState().includes(serverId)) return false;
  useUpdatesStore.setState((serverIds) => [...serverIds, serverId], true);
  let isNewest = false;
  try {
    const updated = await host().ipc.invoke(IPC_CHANNELS.UPDATE_PAPER_BUILD_TO_LATEST, serverId);
    if (!updated.success) throw updated;
    isNewest = true;
    toast.success(t('dashboard:logs.updatePaper.upToDate'), {
      description: t('dashboard:logs.updatePaper.upToDateDesc', { build: updated.newBuild }),
    });
  } catch (problem) {
    toastFailure(t('dashboard:logs.updatePaper.failed'), problem);
  } finally {
    useUpdatesStore.setState((serverIds) => serverIds.filter((id) => id !== serverId), true);
  }
  return isNewest;
}
