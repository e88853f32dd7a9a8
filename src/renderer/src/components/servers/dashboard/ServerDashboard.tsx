import { useEffect, useState, useSyncExternalStore } from 'react';
import { useNavigate } from 'react-router';
import type { ServerRecord } from '#shared/types/server-record';
import { useRegisterShortcut } from '../../../hooks/useRegisterShortcut';
import { readLocal, writeLocal } from '../../../lib/local-store';
import { ROUTES } from '../../../lib/routes';
import { useServerStatusStore } from '../../../stores/useServerStatusStore';
import { navigateWithDashboardLeaveGuard, useUIStateStore } from '../../../stores/useUIStateStore';
import { ScrollArea } from '../../ui/ScrollArea';
import { controlServer } from '../shared/server-controls';
import { AppSidebar } from './AppSidebar';
import { LogsManagement } from './console/LogsManagement';
import { PerformanceGraphs } from './performance/PerformanceGraphs';
import { ServerHeader } from './ServerHeader';
import { type ShownTab, tabOfRoute } from './tabs';
import { useServerFolder } from './useServerFolder';

const WIDTH_KEY = 'vezorivarive-ui-sidebar-expanded';

const narrow = matchMedia('(max-width: 640px)');
const onNarrowChange = (changed: () => void) => {
  narrow.addEventListener('change', changed);
  return () => narrow.removeEventListener('change', changed);
};

/** Whether the tab bar shows its labels: as the user likes it, where there is room for them. */
function useTabBarWidth() {
  const [isWanted, setIsWanted] = useState(() => readLocal(WIDTH_KEY) !== 'false');
  const isNarrow = useSyncExternalStore(onNarrowChange, () => narrow.matches);
  const toggle = () => {
    setIsWanted(!isWanted);
    writeLocal(WIDTH_KEY, String(!isWanted));
  };
  return { isWide: isWanted && !isNarrow, toggle };
}

function useControlShortcuts(serverId: string): void {
  const statusNow = () => useServerStatusStore.getState().statuses.get(serverId)?.status ?? 'offline';
  useRegisterShortcut(
    'dashboard.start',
    () => statusNow() === 'offline' && void controlServer(serverId, 'start'),
    'dashboard',
  );
  useRegisterShortcut(
    'dashboard.stop',
    () => ['online', 'starting'].includes(statusNow()) && void controlServer(serverId, 'stop'),
    'dashboard',
  );
  useRegisterShortcut('dashboard.restart', () => void controlServer(serverId, 'restart'), 'dashboard');
  useRegisterShortcut('dashboard.kill', () => void controlServer(serverId, 'kill'), 'dashboard');
}

interface Props {
  readonly server: ServerRecord;
  /** The tab that the way here named. */
  readonly askedTab: string | null;
}

/** The screen of one server. */
export function ServerDashboard({ server, askedTab }: Props) {
  const navigate = useNavigate();
  const tabBar = useTabBarWidth();
  const openServerFolder = useServerFolder(server.serverPath);
  const [tab, setTab] = useState<ShownTab>(tabOfRoute(askedTab) ?? 'performance');
  useEffect(() => {
    const asked = tabOfRoute(askedTab);
    if (asked) setTab(asked);
  }, [askedTab]);

  useEffect(() => useUIStateStore.getState().setActiveDashboardTab(tab), [tab]);
  useEffect(() => () => useUIStateStore.getState().setActiveDashboardTab(null), []);

  useControlShortcuts(server.id);
  useRegisterShortcut('dashboard.tab-1', () => setTab('performance'), 'dashboard');
  useRegisterShortcut('dashboard.tab-2', () => setTab('console'), 'dashboard');
  useRegisterShortcut('dashboard.jump-console', () => setTab('console'), 'dashboard');
  useRegisterShortcut('dashboard.tab-0', openServerFolder, 'dashboard');

  return (
    <div className="flex h-full flex-col gap-3 p-4">
      <ServerHeader
        server={server}
        onBack={() => void navigateWithDashboardLeaveGuard(() => navigate(ROUTES.home))}
      />
      <div className="flex min-h-0 flex-1 overflow-hidden rounded-xl border bg-surface">
        <AppSidebar
          shownTab={tab}
          onTabChange={setTab}
          openServerFolder={openServerFolder}
          isWide={tabBar.isWide}
          onToggleWidth={tabBar.toggle}
        />
        <div className="min-w-0 flex-1">
          {tab === 'console' ? (
            <LogsManagement serverId={server.id} openServerFolder={openServerFolder} />
          ) : (
            <ScrollArea className="h-full">
              <PerformanceGraphs server={server} />
            </ScrollArea>
          )}
        </div>
      </div>
    </div>
  );
}
