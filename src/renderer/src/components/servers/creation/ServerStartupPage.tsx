import { Navigate, useNavigate, useSearchParams } from 'react-router';
import { ROUTES } from '../../../lib/routes';
import { openServerDashboard } from '../../../stores/server-dashboard';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';
import { ScreenBoundary } from '../../app/ScreenBoundary';
import { ServerStartupScreen } from './ServerStartupScreen';

/** Follows the creation that the address names. One that was cancelled, or is not known, leads home. */
export function ServerStartupPage() {
  const [params] = useSearchParams();
  const navigate = useNavigate();
  const serverId = params.get('serverId') ?? '';
  const install = useServerStartupStore(({ installations }) => installations.get(serverId));
  if (!install) return <Navigate to={ROUTES.home} replace />;
  return (
    <ScreenBoundary key={serverId}>
      <ServerStartupScreen install={install} onComplete={() => openServerDashboard({ serverId, navigate })} />
    </ScreenBoundary>
  );
}
