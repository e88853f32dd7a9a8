/*
 * Opens a server's dashboard once two checks allow it: pending terms come first, then the guard of
 * a dashboard that is already open. Selection and navigation share one callback, so staying leaves
 * both unchanged.
 */
import type { ServerDashboardTab } from '../lib/dashboard-tabs';
import { ROUTES } from '../lib/routes';
import { requiresAgreement } from './useNoticeStore';
import { navigateWithDashboardLeaveGuard, useUIStateStore } from './useUIStateStore';

function buildServerDashboardPath(serverId: string, tab?: ServerDashboardTab): string {
  // Without a tab the spread adds nothing; passing undefined would put "tab=undefined" into the
  // address.
  return `${ROUTES.dashboard}?${new URLSearchParams({ serverId, ...(tab && { tab }) })}`;
}

interface Target {
  readonly serverId: string;
  readonly tab?: ServerDashboardTab;
  readonly navigate: (path: string) => void;
}

/** The only way to open a server's dashboard: the open one may first ask about unsaved changes. */
export function openServerDashboard({ serverId, tab, navigate }: Target): void {
  if (requiresAgreement(() => openServerDashboard({ serverId, tab, navigate }))) return;
  void navigateWithDashboardLeaveGuard(() => {
    useUIStateStore.getState().setSelectedServerId(serverId);
    navigate(buildServerDashboardPath(serverId, tab));
  });
}
