import type { ServerRecord } from '#shared/types/server-record';
import type { ServerDashboardTab } from '../../../lib/dashboard-tabs';

/** What the screen of every tab is given. */
export interface TabProps {
  readonly server: ServerRecord;
  /** The tabs that this server has, and the way from one to another. */
  readonly tabs: readonly ServerDashboardTab[];
  readonly openTab: (tab: ServerDashboardTab) => void;
}
