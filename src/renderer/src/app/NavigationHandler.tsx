import { useEffect } from 'react';
import { useNavigate } from 'react-router';
import { useMissedTunnels } from '../components/servers/creation/useMissedTunnels';
import { host } from '../lib/host';
import { openServerDashboard } from '../stores/server-dashboard';
import { useDevelopmentScreens } from './development-screens';

/** Leads to other screens from outside of them, such as to the server that the user picked in the tray menu. */
export function NavigationHandler() {
  const navigate = useNavigate();
  useDevelopmentScreens();
  useMissedTunnels();
  useEffect(
    () => host().ipc.on('NAVIGATE_TO_SERVER', ({ serverId }) => openServerDashboard({ serverId, navigate })),
    [navigate],
  );
  return null;
}
