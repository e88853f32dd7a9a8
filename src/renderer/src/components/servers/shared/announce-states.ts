import { announce } from '../../../lib/announce';
import { t } from '../../../locales/i18n';
import { useServerListStore } from '../../../stores/useServerListStore';
import { type ServerStatusEntry, useServerStatusStore } from '../../../stores/useServerStatusStore';
import { unexpectedEndLabel } from './useLastFailure';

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
      const server = useServerListStore.getState().servers.find(({ id }) => id === serverId);
      if (server) announce(`${server.name}: ${stateText(live).toLocaleLowerCase()}`);
    }
  });
