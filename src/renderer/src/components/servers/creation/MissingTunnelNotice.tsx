import { useNavigate } from 'react-router';
import type { ServerRecord } from '#shared/types/server-record';
import { ROUTES } from '../../../lib/routes';
import { useHostTexts } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';
import { Button } from '../../ui/Button';
import { Notice } from '../../ui/Notice';
import { missingTunnelText } from './tunnel-needs';

/** Links to the creation screen, where the user can retry the failed tunnel. */
export function MissingTunnelNotice({ server }: { readonly server: ServerRecord }) {
  const { t } = useTranslation('setup');
  const { failureText } = useHostTexts();
  const navigate = useNavigate();
  const install = useServerStartupStore(({ installations }) => installations.get(server.id));
  const title = missingTunnelText(server);
  if (!install?.tunnelFailure || !title) return null;
  const open = () => navigate(`${ROUTES.serverStartup}?${new URLSearchParams({ serverId: server.id })}`);
  return (
    <Notice
      tone="warning"
      title={t(title)}
      className="py-3!"
      onDismiss={() => useServerStartupStore.getState().dismissTunnelFailure(server.id)}
      action={<Button onClick={open}>{t('serverStartup.retryTunnel')}</Button>}
    >
      {failureText(install.tunnelFailure)}
    </Notice>
  );
}
