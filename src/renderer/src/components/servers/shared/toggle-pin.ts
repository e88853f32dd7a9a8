import { toast } from 'sonner';
import { t } from '../../../locales/i18n';
import { usePinnedServersStore } from '../../../stores/usePinnedServersStore';

/** Pins a server to the top of the list, or unpins it. The number of pins is limited. */
export function togglePin(serverId: string): void {
  const { isPinned, togglePin } = usePinnedServersStore.getState();
  if (!togglePin(serverId)) toast.warning(t('dashboard:localServers.maxPinsReached'));
  else if (isPinned(serverId)) toast.success(t('dashboard:localServers.serverPinned'));
  else toast(t('dashboard:localServers.serverUnpinned'));
}
