/*
 * Turns a resource pack change into one toast. The server list and the statuses are read once,
 * when the change arrives, so a later status change does not alter a toast that is already shown.
 * The reason decides between an error and a plain toast, and together with the status whether
 * there is a restart button.
 */
import { toast } from 'sonner';
import type { ResourcePackChange } from '#shared/types/contract/servers/resource-packs';
import { controlServer } from '../../../../hooks/server-controls';
import { failureText, longTextOptions } from '../../../../lib/failure-text';
import { t } from '../../../../locales/i18n';
import { useServerListStore } from '../../../../stores/useServerListStore';
import { useServerStatusStore } from '../../../../stores/useServerStatusStore';

const BAD_NEWS: readonly ResourcePackChange['reason'][] = [
  'removed-by-admin',
  'expired-cleared',
  'reupload-failed',
];

/** Tells the user about a pack that has changed by itself. A running server offers the old one until its restart. */
export function onResourcePackChanged(change: ResourcePackChange): void {
  const { serverId, reason } = change;
  const server = useServerListStore.getState().servers.find(({ id }) => id === serverId);
  const isOnline = useServerStatusStore.getState().statuses.get(serverId)?.status === 'online';
  const restart = {
    label: t('serverControl.restart'),
    onClick: () => void controlServer(serverId, 'restart'),
  };
  const showToast = BAD_NEWS.includes(reason) ? toast.error : toast;
  // A server that is no longer in the list has no name. The filter then drops it, and the title
  // stands without a colon.
  showToast([t('dashboard:resourcePack.title'), server?.name].filter(Boolean).join(': '), {
    ...longTextOptions(failureText(change)),
    action: isOnline && reason === 'reuploaded' ? restart : undefined,
  });
}
