import { toast } from 'sonner';
import { t } from '../../../locales/i18n';
import { usePinnedServersStore } from '../../../stores/usePinnedServersStore';

/** Keeps a server at the top of the list, or lets it go again. There is room for a few only. */
export function togglePin(serverId: string): void {
  const { isPinned, togglePin } = usePinnedServersStore.getState();
  if (!togglePin(serverId)) toast.warning(t('dashboard:localServers.maxPinsReached'));
  else if (isPinned(serverId)) toast.success(t('dashboard:localServers.serverPinned'));
  else toast(t('dashboard:localServers.serverUnpinned'));
}
