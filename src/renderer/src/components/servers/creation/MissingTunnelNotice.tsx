/*
 * Warns that tunnels of a server are missing and offers to retry or to go on without them. The
 * hook supplies the title, reason, retry button and question, and the notice only arranges them.
 */
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerRecord } from '#shared/types/server-record';
import { toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { useHostTexts } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import { Notice } from '../../ui/Notice';
import { useMissingTunnels } from './useMissingTunnels';

/** Shown until the missing tunnels are created, or the user decides to do without them. */
export function MissingTunnelNotice({ server }: { readonly server: ServerRecord }) {
  const { t } = useTranslation('common');
  const { failureText } = useHostTexts();
  const missing = useMissingTunnels(server);
  if (!missing) return null;
  // Dismissing hides nothing by itself. It sends the decision to the host, and the notice stays
  // until the hook reports no missing tunnels. A failed request becomes a toast, so the notice
  // remains and the user can try again.
  const goOnWithout = () =>
    host()
      .ipc.invoke(IPC_CHANNELS.WIZARD_CONTINUE_WITHOUT_TUNNEL, { serverId: server.id })
      .catch((problem) => toastFailure(t('common.error'), problem));
  return (
    <Notice
      tone="warning"
      title={missing.title}
      className="py-3!"
      onDismiss={() => void goOnWithout()}
      action={missing.retryButton}
    >
      {failureText(missing.reason)}
      {missing.question}
    </Notice>
  );
}
