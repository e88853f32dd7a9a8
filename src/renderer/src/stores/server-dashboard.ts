import type { ServerDashboardTab } from '../lib/dashboard-tabs';
import { ROUTES } from '../lib/routes';
import { waitsForAgreement } from './useNoticeStore';
import { navigateWithDashboardLeaveGuard, useUIStateStore } from './useUIStateStore';

function buildServerDashboardPath(serverId: string, tab?: ServerDashboardTab): string {
  return `${ROUTES.dashboard}?${new URLSearchParams({ serverId, ...(tab && { tab }) })}`;
}

interface Target {
  readonly serverId: string;
  readonly tab?: ServerDashboardTab;
  readonly navigate: (path: string) => void;
}

/** The one way to a server's dashboard. Another one that is shown may still have something to ask. */
export function openServerDashboard({ serverId, tab, navigate }: Target): void {
  if (waitsForAgreement(() => openServerDashboard({ serverId, tab, navigate }))) return;
  void navigateWithDashboardLeaveGuard(() => {
    useUIStateStore.getState().setSelectedServerId(serverId);
    navigate(buildServerDashboardPath(serverId, tab));
  });
}
