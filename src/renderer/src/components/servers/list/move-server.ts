/*
 * Lets the host show a folder picker, has the host move the server over IPC, and reports the
 * progress and the outcome in a single toast. Both host calls have their own catch, so a failure
 * ends as a toast and the caller gets no rejection from them.
 */
import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerRecord } from '#shared/types/server-record';
import { toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { t } from '../../../locales/i18n';

/** Lets the user choose a folder, and moves the server's folder into it. */
export async function moveServer({ id: serverId, name, serverPath = '' }: ServerRecord): Promise<void> {
  let chosen: string | null;
  try {
    // The pattern cuts off the last path segment, so that the picker opens beside the server's
    // folder: `/games/cove` gives `/games`. A path without any separator stays as it is.
    chosen = await host().pickDirectory({ directory: serverPath.replace(/[/\\][^/\\]*$/, '') });
  } catch (error) {
    return toastFailure(t('dashboard:serverCard.errorSelectingDirectory'), error);
  }
  if (!chosen) return;
  const id = toast.loading(t('dashboard:serverCard.movingFiles', { name }), {
    description: t('dashboard:serverCard.movingFilesDesc', { path: chosen }),
  });
  try {
    const servers = await host().ipc.invoke(IPC_CHANNELS.UPDATE_SERVER_PATH, { serverId, newPath: chosen });
    // The answer is a list of servers. The path in it is preferred, and the chosen folder is shown
    // only if the server or its path is absent there.
    const { serverPath: path = chosen } = servers.find((server) => server.id === serverId) ?? {};
    toast.success(t('dashboard:serverCard.locationUpdated'), {
      id,
      description: t('dashboard:serverCard.locationUpdatedDesc', { path }),
    });
  } catch (error) {
    toastFailure(t('dashboard:serverCard.failedToMoveDirectory'), error, { id });
  }
}
