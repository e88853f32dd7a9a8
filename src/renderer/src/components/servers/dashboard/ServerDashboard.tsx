/*
 * Lays out the page of one server: header, notices, tab bar, the screen of the open tab and the
 * player list. The open tab is local state that starts from the route and is mirrored into the UI
 * store. Switches made on the page go through `setTab`, which puts the leave guard before the
 * change, while a new route visit sets the tab directly. The control shortcuts look up the
 * server's status at the moment a key is pressed.
 */
import { Suspense, useEffect, useMemo, useState } from 'react';
import { useLocation, useNavigate } from 'react-router';
import type { ServerRecord } from '#shared/types/server-record';
import { controlServer } from '../../../hooks/server-controls';
import { useMediaQuery } from '../../../hooks/useMediaQuery';
import { useRegisterShortcut } from '../../../hooks/useRegisterShortcut';
import { useStableCallback } from '../../../hooks/useStableCallback';
import type { ServerDashboardTab } from '../../../lib/dashboard-tabs';
import { readLocal, writeLocal } from '../../../lib/local-store';
import { ROUTES } from '../../../lib/routes';
import { useServerStatusStore } from '../../../stores/useServerStatusStore';
import { navigateWithDashboardLeaveGuard, useUIStateStore } from '../../../stores/useUIStateStore';
import { GeyserConfigPrompt } from '../../network/geyser/GeyserConfigPrompt';
import { RestartNotice } from '../../network/reachability/RestartNotice';
import { TakenTunnelNotice } from '../../network/reachability/TakenTunnelNotice';
import { LoadingState } from '../../ui/LoadingState';
import { MissingTunnelNotice } from '../creation/MissingTunnelNotice';
import { AppSidebar } from './AppSidebar';
import { tabOf, tabOfRoute, tabsOf } from './dashboard-tabs';
import { LastFailureNotice } from './LastFailureNotice';
import { PlayersList } from './PlayersList';
import { ServerHeader } from './ServerHeader';

const WIDTH_KEY = 'vezorivarive-ui-sidebar-expanded';

/**
 * Whether the tab bar shows its labels. A very small window has no room for them; a small one shows them only
 * if the user wants them.
 */
function useTabBarWidth() {
  // Null until the first toggle, and until then the labels follow the window: shown at 1000 px,
  // hidden at 800 px. A stored choice wins over that rule, and any text but 'false' counts as
  // wanting labels.
  const [stored, setStored] = useState(() => readLocal(WIDTH_KEY));
  const isNarrow = useMediaQuery('(max-width: 640px)');
  const isSmall = useMediaQuery('(max-width: 900px)');
  const isWanted = stored === null ? !isSmall : stored !== 'false';
  const toggle = () => {
    // Flips the wish, not what is on screen. At 600 px the bar stays narrow either way, but the
    // new wish is stored and takes effect once the window is wider than 640 px.
    const next = String(!isWanted);
    setStored(next);
    writeLocal(WIDTH_KEY, next);
  };
  return { isWide: isWanted && !isNarrow, toggle };
}

function useControlShortcuts(serverId: string): void {
  // Reads the store on each call instead of subscribing, so a shortcut sees the present status and
  // this hook causes no render when it changes. A server without an entry counts as offline.
  const statusNow = () => useServerStatusStore.getState().statuses.get(serverId)?.status ?? 'offline';
  useRegisterShortcut(
    'dashboard.start',
    () => statusNow() === 'offline' && void controlServer(serverId, 'start'),
    'dashboard',
  );
  // Stop also works during the start. In any other status the key does nothing.
  useRegisterShortcut(
    'dashboard.stop',
    () => ['online', 'starting'].includes(statusNow()) && void controlServer(serverId, 'stop'),
    'dashboard',
  );
  useRegisterShortcut('dashboard.restart', () => void controlServer(serverId, 'restart'), 'dashboard');
  useRegisterShortcut(
    'dashboard.kill',
    () => statusNow() !== 'offline' && void controlServer(serverId, 'kill'),
    'dashboard',
  );
}

/** The open tab. Each visit can name a tab, also the same one as before. */
function useOpenTab(server: ServerRecord, asked: ServerDashboardTab | undefined) {
  // The router gives each navigation a new key, even one to the same address, so a repeated
  // request for the same tab can be noticed.
  const { key: visit } = useLocation();
  const [lastVisit, setLastVisit] = useState(visit);
  const [tabId, setTabId] = useState(asked);
  // Setting state during the render replaces the tab before the old one is painted. If the route
  // asks for 'console', the user moves to 'tunnels' and the route asks for 'console' again, the
  // console comes back. `lastVisit` must be updated here, or the condition would stay true and the
  // render would repeat without end.
  if (visit !== lastVisit) {
    setLastVisit(visit);
    // A visit that names no tab leaves the open one as it is.
    if (asked) setTabId(asked);
  }
  const tab = tabOf(server, tabId);
  // Publishes the tab that `tabOf` settled on, since `tabId` can be undefined.
  useEffect(() => useUIStateStore.getState().setActiveDashboardTab(tab.id), [tab.id]);
  // A separate effect without dependencies, so that null is written when the page closes and not
  // between two tabs.
  useEffect(() => () => useUIStateStore.getState().setActiveDashboardTab(null), []);
  return [tab, setTabId] as const;
}

interface Props {
  readonly server: ServerRecord;
  /** The tab named by the route. */
  readonly askedTab: string | null;
}

export function ServerDashboard({ server, askedTab }: Props) {
  const navigate = useNavigate();
  const tabBar = useTabBarWidth();
  const [{ id, Screen }, showTab] = useOpenTab(server, tabOfRoute(askedTab));
  // The current tab may first ask about unsaved changes.
  const setTab = useStableCallback((tab: ServerDashboardTab) => {
    // Choosing the open tab again stops here and never reaches the guard. The change is passed as
    // a callback, because it may run only after the guard has agreed.
    if (tab !== id) void navigateWithDashboardLeaveGuard(() => showTab(tab));
  });
  // Gives the screen the same array until the server record changes.
  const tabIds = useMemo(() => tabsOf(server).map((tab) => tab.id), [server]);
  useControlShortcuts(server.id);
  useRegisterShortcut('dashboard.jump-console', () => setTab('console'), 'dashboard');

  return (
    <div className="flex h-full flex-col gap-3 p-4">
      <ServerHeader
        server={server}
        onBack={() => void navigateWithDashboardLeaveGuard(() => navigate(ROUTES.home))}
      />
      <LastFailureNotice
        server={server}
        openConsole={id === 'console' ? undefined : () => setTab('console')}
      />
      <MissingTunnelNotice server={server} />
      <RestartNotice serverId={server.id} />
      <TakenTunnelNotice
        server={server}
        openTunnels={id === 'tunnels' ? undefined : () => setTab('tunnels')}
      />
      <div className="flex min-h-0 flex-1 gap-3">
        <div className="flex min-w-0 flex-1 overflow-hidden rounded-xl border bg-surface">
          <AppSidebar
            server={server}
            shownTab={id}
            onTabChange={setTab}
            isWide={tabBar.isWide}
            onToggleWidth={tabBar.toggle}
          />
          <div className="min-w-0 flex-1">
            <Suspense fallback={<LoadingState className="h-full" />}>
              <Screen server={server} tabs={tabIds} openTab={setTab} />
            </Suspense>
          </div>
        </div>
        <PlayersList server={server} />
      </div>
      <GeyserConfigPrompt server={server} />
    </div>
  );
}
