import { create } from 'zustand';
import type { ServerDashboardTab } from '../lib/dashboard-tabs';

/**
 * Asked before the dashboard is left. It answers true when it keeps the user there for now, and then runs the
 * navigation itself once the user has decided about the changes that are not saved.
 */
export type DashboardLeaveGuard = (proceed: () => void) => Promise<boolean>;

interface UIState {
  /** The server that the dashboard, its tabs and the hooks without a server id work on. */
  readonly selectedServerId: string | null;
  /** Null while no dashboard is shown. */
  readonly activeDashboardTab: ServerDashboardTab | null;
  /** Stands here while a dashboard is shown. */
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

/** Leaves for another screen, unless the dashboard still has something to ask. */
export async function navigateWithDashboardLeaveGuard(proceed: () => void): Promise<void> {
  const { dashboardLeaveGuard } = useUIStateStore.getState();
  if (!(await dashboardLeaveGuard?.(proceed))) proceed();
}
