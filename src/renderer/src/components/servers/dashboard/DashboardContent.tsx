import { type ComponentProps, useEffect, useState } from 'react';
import { Navigate, useNavigate, useSearchParams } from 'react-router';
import { useServerInfo } from '../../../hooks/server-hooks';
import { useIsLocked } from '../../../hooks/world-hosts';
import { ROUTES } from '../../../lib/routes';
import { useTranslation } from '../../../locales/useTranslation';
import { selectIsListKnown, useServerListStore } from '../../../stores/useServerListStore';
import { useUIStateStore } from '../../../stores/useUIStateStore';
import { Button } from '../../ui/Button';
import { EmptyState } from '../../ui/EmptyState';
import { LoadingState } from '../../ui/LoadingState';
import { ServerDashboard } from './ServerDashboard';

/** Leads home when the server belongs to an account that is not signed in, also if the user signs out here. */
function OwnDashboard(props: ComponentProps<typeof ServerDashboard>) {
  return useIsLocked(props.server) ? <Navigate to={ROUTES.home} replace /> : <ServerDashboard {...props} />;
}

/** The dashboard of the server named by the route. */
export function DashboardContent() {
  const { t } = useTranslation('dashboard');
  const navigate = useNavigate();
  const [route] = useSearchParams();
  const serverId = route.get('serverId');
  const server = useServerInfo(serverId);
  const isListKnown = useServerListStore(selectIsListKnown);
  useEffect(() => {
    if (serverId) useUIStateStore.getState().setSelectedServerId(serverId);
  }, [serverId]);

  const [lastShown, setLastShown] = useState(server?.id);
  if (server && server.id !== lastShown) setLastShown(server.id);

  // The key gives each server its own state, so that nothing carries over to another server.
  if (server) return <OwnDashboard key={server.id} server={server} askedTab={route.get('tab')} />;
  if (serverId && !isListKnown) return <LoadingState className="h-full" />;
  // The server was removed while its dashboard was open.
  if (serverId && serverId === lastShown) return <Navigate to={ROUTES.home} replace />;
  return (
    <EmptyState
      className="h-full"
      title={t('tunnels.noServerSelected')}
      action={
        <Button variant="soft" onClick={() => navigate(ROUTES.home)}>
          {t('aria.backToServerList')}
        </Button>
      }
    />
  );
}
