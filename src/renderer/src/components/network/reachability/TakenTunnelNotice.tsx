import type { ServerRecord } from '#shared/types/server-record';
import { useNow } from '../../../hooks/useNow';
import { useHostsWithoutTunnel } from '../../../hooks/world-hosts';
import { useHostTexts } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Notice } from '../../ui/Notice';
import { useTakenTunnel, useTunnelOutage } from './join-addresses';

interface Props {
  readonly server: ServerRecord;
  /** Undefined while the tunnels are already shown. */
  readonly openTunnels?: () => void;
}

/**
 * Explains why players outside cannot join a running server: a copy of it uses the tunnel, or the tunnel does
 * not connect. Links to the tunnels.
 */
export function TakenTunnelNotice({ server, openTunnels }: Props) {
  const { t } = useTranslation('dashboard');
  const { failureText } = useHostTexts();
  // Another notice names the reason, if it is known.
  const isHostWithoutTunnel = useHostsWithoutTunnel(server, useNow()) && !server.missingTunnels;
  const taken = useTakenTunnel(server);
  const outage = useTunnelOutage(server);
  const reason = isHostWithoutTunnel
    ? failureText({ code: 'hostWithoutTunnel', values: {} })
    : (taken ?? (openTunnels && outage)); // the tunnels tab shows the outage itself
  if (!reason) return null;
  return (
    <Notice
      tone="warning"
      title={t('publicStatus.notReachable')}
      className="py-3!"
      action={openTunnels && <Button onClick={openTunnels}>{t('sidebar.tunnels')}</Button>}
    >
      {reason}
    </Notice>
  );
}
