import { ChartLine, type LucideIcon, SquareTerminal } from 'lucide-react';
import type { ServerDashboardTab } from '../../../lib/dashboard-tabs';

interface TabEntry {
  readonly id: ServerDashboardTab;
  readonly icon: LucideIcon;
  readonly label: 'sidebar.performance' | 'sidebar.console';
}

/** The tabs that a dashboard has, in their order. */
export const DASHBOARD_TABS = [
  { id: 'performance', icon: ChartLine, label: 'sidebar.performance' },
  { id: 'console', icon: SquareTerminal, label: 'sidebar.console' },
] as const satisfies readonly TabEntry[];

export type ShownTab = (typeof DASHBOARD_TABS)[number]['id'];

/** The tab that a route asks for; nothing when there is no such tab. "logs" is what the console was called. */
export const tabOfRoute = (asked: string | null): ShownTab | undefined =>
  DASHBOARD_TABS.find(({ id }) => id === (asked === 'logs' ? 'console' : asked))?.id;
