import { useEffect, useRef } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { toast } from 'sonner';
import { failureText } from '../../../lib/failure-text';
import { ROUTES } from '../../../lib/routes';
import { t } from '../../../locales/i18n';
import { useServerListStore } from '../../../stores/useServerListStore';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import { navigateWithDashboardLeaveGuard } from '../../../stores/useUIStateStore';
import { missingTunnelsOf } from './tunnel-needs';

const TOAST_MS = 20_000;

/** Tells users who have left the creation screen what could not be set up for the new server. */
export function useMissedTunnels(): void {
  const navigate = useNavigate();
  const { pathname, search } = useLocation();
  const place = useRef('');
  place.current = pathname + search;

  useEffect(() => {
    const showToast = (serverId: string) => {
      const install = useServerStartupStore.getState().installations.get(serverId);
      const screen = `${ROUTES.serverStartup}?${new URLSearchParams({ serverId })}`;
      if (!install || place.current === screen) return;
      const { warnings = [] } = install;
      const server = useServerListStore.getState().servers.find(({ id }) => id === serverId);
      const missing = missingTunnelsOf(server, useTunnelsStore.getState().meta);
      const failures = missing ? [...warnings, missing.reason] : warnings;
      if (failures.length === 0) return;
      toast.warning(install.savedConfigSnapshot.serverName, {
        id: serverId,
        description: failures.map((failure) => failureText({ failure })).join(' '),
        action: {
          label: t('common.open'),
          onClick: () => void navigateWithDashboardLeaveGuard(() => navigate(screen)),
        },
        duration: TOAST_MS,
      });
    };
    return useServerStartupStore.subscribe((now, before) => {
      for (const { serverId, phase } of now.installations.values()) {
        const wasRunning = before.installations.get(serverId)?.phase === 'running';
        // Waits a moment, because a user who is opening the screen needs no toast.
        if (phase === 'complete' && wasRunning) setTimeout(() => showToast(serverId), 100);
      }
    });
  }, [navigate]);
}
