import { toast } from 'sonner';
import { openDialog } from '../../../lib/dialog-events';
import { t } from '../../../locales/i18n';
import { isAccountLinked, useTunnelsStore } from '../../../stores/useTunnelsStore';

const ID = 'tunnel account is lost';

/**
 * The service has removed this computer's agent: players outside cannot join until the user links an account
 * again.
 */
export function showAccountLost(): void {
  toast.error(t('tunnels.playitAgentInvalidated'), {
    id: ID,
    description: t('tunnels.playitAgentInvalidatedDesc'),
    duration: Number.POSITIVE_INFINITY, // the user may be away when this happens
    action: { label: t('sidebar.settings'), onClick: () => openDialog('settings') },
  });
  const stop = useTunnelsStore.subscribe((now, before) => {
    if (!isAccountLinked(now) || isAccountLinked(before)) return;
    toast.dismiss(ID);
    stop();
  });
}
