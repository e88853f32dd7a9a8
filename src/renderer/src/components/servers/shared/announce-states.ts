import { isAskedToStop } from '../../../hooks/server-controls';
import { isFailureOnScreen, unexpectedEndLabel } from '../../../hooks/useLastFailure';
import { announce } from '../../../lib/announce';
import { t } from '../../../locales/i18n';
import { useServerListStore } from '../../../stores/useServerListStore';
import { type ServerStatusEntry, useServerStatusStore } from '../../../stores/useServerStatusStore';
import { isRestoringServer } from '../dashboard/backups/backup-work';

function stateText({ status, lastEnd }: ServerStatusEntry): string {
  const end = status === 'offline' ? unexpectedEndLabel(lastEnd) : undefined;
  return end ? t(`dashboard:${end}`) : t(`common:status.${status}`);
}

/**
 * Announces each change of a server's status to screen readers: "Lantern Cove: online". The returned function
 * stops that.
 */
export const announceServerStates = (): (() => void) =>
  useServerStatusStore.subscribe(({ statuses }, { statuses: before }) => {
    for (const [serverId, live] of statuses) {
      if (live.status === (before.get(serverId)?.status ?? 'offline')) continue;
      // A crashing server also reports that it is stopping, but only the crash matters to the user.
      if (live.status === 'stopping' && !isAskedToStop(serverId)) continue;
      // The dashboard's alert and the toasts of a restore are read out themselves.
      if (isFailureOnScreen(serverId) || isRestoringServer(serverId)) continue;
      const server = useServerListStore.getState().servers.find(({ id }) => id === serverId);
      if (server) announce(`${server.name}: ${stateText(live).toLocaleLowerCase()}`);
    }
  });
