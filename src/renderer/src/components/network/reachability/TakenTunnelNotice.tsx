import type { ServerRecord } from '#shared/types/server-record';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Notice } from '../../ui/Notice';
import { useTakenTunnel } from './join-addresses';

interface Props {
  readonly server: ServerRecord;
  /** Absent while the tunnels are shown. */
  readonly openTunnels?: () => void;
}

/** Says why players outside cannot join a server that runs beside its copy, and leads to its tunnels. */
export function TakenTunnelNotice({ server, openTunnels }: Props) {
  const { t } = useTranslation('dashboard');
  const reason = useTakenTunnel(server);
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
