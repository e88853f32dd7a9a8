import { announce } from '../../../lib/announce';
import { isScreenCovered } from '../../../lib/open-layer';
import { t } from '../../../locales/i18n';
import { useServerListStore } from '../../../stores/useServerListStore';
import { type ServerStatusEntry, useServerStatusStore } from '../../../stores/useServerStatusStore';
import { useUIStateStore } from '../../../stores/useUIStateStore';
import { isAskedToStop } from './server-controls';
import { unexpectedEndLabel } from './useLastFailure';

/** The dashboard shows an unexpected end as an alert, which screen readers read out themselves. */
function isAnnouncedByDashboard(serverId: string, { status, lastEnd }: ServerStatusEntry): boolean {
  const { selectedServerId, activeDashboardTab } = useUIStateStore.getState();
  const isOpen = selectedServerId === serverId && activeDashboardTab !== null && !isScreenCovered();
  return isOpen && status === 'offline' && unexpectedEndLabel(lastEnd) !== undefined;
}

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
      if (isAnnouncedByDashboard(serverId, live)) continue;
      const server = useServerListStore.getState().servers.find(({ id }) => id === serverId);
      if (server) announce(`${server.name}: ${stateText(live).toLocaleLowerCase()}`);
    }
  });
