/*
 * Connects the route to the startup store: it takes the server id from the query, looks up the
 * creation and passes it to the screen, inside an error boundary.
 */
import { Navigate, useNavigate, useSearchParams } from 'react-router';
import { ROUTES } from '../../../lib/routes';
import { openServerDashboard } from '../../../stores/server-dashboard';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';
import { ScreenBoundary } from '../../ui/ScreenBoundary';
import { ServerStartupScreen } from './ServerStartupScreen';

/** Shows the creation named by the route. Cancelled and unknown ones lead to the home screen. */
export function ServerStartupPage() {
  const [params] = useSearchParams();
  const navigate = useNavigate();
  const serverId = params.get('serverId') ?? '';
  // The selector subscribes to this one creation, so its removal from the store renders the page
  // again and leads away from it.
  const install = useServerStartupStore(({ installations }) => installations.get(serverId));
  // Replacing the history entry keeps the back button from returning to a creation that is gone.
  if (!install) return <Navigate to={ROUTES.home} replace />;
  // The key gives each server its own boundary and screen, so local state or a caught error does
  // not carry over when the id in the route changes.
  return (
    <ScreenBoundary key={serverId}>
      <ServerStartupScreen install={install} onComplete={() => openServerDashboard({ serverId, navigate })} />
    </ScreenBoundary>
  );
}
