import { announce } from '../../../lib/announce';
import { t } from '../../../locales/i18n';
import { useServerListStore } from '../../../stores/useServerListStore';
import { type ServerStatusEntry, useServerStatusStore } from '../../../stores/useServerStatusStore';

function stateText({ status, lastEnd }: ServerStatusEntry): string {
  if (status !== 'offline' || !lastEnd || lastEnd.how === 'stopped') return t(`common:status.${status}`);
  return t(lastEnd.how === 'crashed' ? 'dashboard:lastEnd.crashed' : 'dashboard:lastEnd.failed');
}

/** Says "Lantern Cove: online" whenever the state of a server changes. The returned function ends it. */
export const announceServerStates = (): (() => void) =>
  useServerStatusStore.subscribe(({ statuses }, { statuses: before }) => {
    for (const [serverId, live] of statuses) {
      if (live.status === (before.get(serverId)?.status ?? 'offline')) continue;
      const server = useServerListStore.getState().servers.find(({ id }) => id === serverId);
      if (server) announce(`${server.name}: ${stateText(live).toLocaleLowerCase()}`);
    }
  });
