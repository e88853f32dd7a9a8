import type { ServerRecord } from '#shared/types/server-record';
import type { ServerDashboardTab } from '../../../lib/dashboard-tabs';

/** The props of every tab's screen. */
export interface TabProps {
  readonly server: ServerRecord;
  /** The tabs that this server has. */
  readonly tabs: readonly ServerDashboardTab[];
  readonly openTab: (tab: ServerDashboardTab) => void;
}
