import { create } from 'zustand';
import type { ServerDashboardTab } from '../lib/dashboard-tabs';

/**
 * Called before the user leaves the dashboard. It resolves with true to keep the user there, and then calls
 * `proceed` itself once the user has decided about the unsaved changes.
 */
export type DashboardLeaveGuard = (proceed: () => void) => Promise<boolean>;

interface UIState {
  /** The server used by the dashboard, its tabs and the hooks without a server id. */
  readonly selectedServerId: string | null;
  /** Null while no dashboard is open. */
  readonly activeDashboardTab: ServerDashboardTab | null;
  /** Set while a dashboard is open. */
  readonly dashboardLeaveGuard: DashboardLeaveGuard | null;
  readonly setSelectedServerId: (serverId: string | null) => void;
  readonly setActiveDashboardTab: (tab: ServerDashboardTab | null) => void;
  readonly setDashboardLeaveGuard: (guard: DashboardLeaveGuard | null) => void;
}

export const useUIStateStore = create<UIState>()((set) => ({
  selectedServerId: null,
  activeDashboardTab: null,
  dashboardLeaveGuard: null,
  setSelectedServerId: (selectedServerId) => set({ selectedServerId }),
  setActiveDashboardTab: (activeDashboardTab) => set({ activeDashboardTab }),
  setDashboardLeaveGuard: (dashboardLeaveGuard) => set({ dashboardLeaveGuard }),
}));

/** Opens another screen, unless the dashboard's guard keeps the user there. */
export async function navigateWithDashboardLeaveGuard(proceed: () => void): Promise<void> {
  const { dashboardLeaveGuard } = useUIStateStore.getState();
  if (!(await dashboardLeaveGuard?.(proceed))) proceed();
}
