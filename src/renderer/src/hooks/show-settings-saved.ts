import { toast } from 'sonner';
import { t } from '../locales/i18n';
import { useServerStatusStore } from '../stores/useServerStatusStore';
import { controlServer } from './server-controls';

/**
 * Tells the user that the settings are saved. For a running server, it also offers the restart that applies
 * them.
 */
export function showSettingsSaved(serverId: string, title: string, description?: string): void {
  const isOnline = useServerStatusStore.getState().statuses.get(serverId)?.status === 'online';
  if (!isOnline) return void toast.success(title, { description });
  toast.success(title, {
    description: t('dashboard:serverSettings.restartRequired'),
    action: {
      label: t('common:serverControl.restart'),
      onClick: () => void controlServer(serverId, 'restart'),
    },
  });
}
