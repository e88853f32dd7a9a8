/*
 * Shows the servers of this computer as a searchable, filterable grid, or a waiting screen while
 * the list is empty. `ServersList` chooses between the two from the list store; `LocalServers`
 * passes the list through `useServerView` and draws what remains. Keyboard shortcuts and the
 * search field move the focus through the grid's handle, so the grid alone knows which card has
 * it.
 */
import { RotateCcw } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import type { ServerRecord } from '#shared/types/server-record';
import { useRegisterShortcut } from '../../hooks/useRegisterShortcut';
import { host } from '../../lib/host';
import { extractUniqueServerVersions } from '../../lib/versions';
import { useTranslation } from '../../locales/useTranslation';
import { useServerListStore } from '../global-stores/useServerListStore';
import { useServerListUIStore } from '../global-stores/useServerListUIStore';
import { useUIStateStore } from '../global-stores/useUIStateStore';
import { Button } from '../ui/Button';
import { EmptyState } from '../ui/EmptyState';
import { FailedState } from '../ui/FailedState';
import { LoadingState } from '../ui/LoadingState';
import { CardGrid, type GridHandle } from './CardGrid';
import { SearchField } from './SearchField';
import { ServerCard } from './ServerCard';
import { ServerFiltersPopover } from './ServerFiltersPopover';
import { useServerView } from './useServerView';

/** The home screen: every server of this computer. */
export function ServersList() {
  const { servers, serverListMarker } = useServerListStore();
  // Coming to this screen clears the selected server, once per mount.
  useEffect(() => useUIStateStore.getState().setSelectedServerId(null), []);
  if (servers.length > 0) return <LocalServers servers={servers} />;
  // An empty list has two meanings, told apart by the marker: with 'NONE' nothing is drawn,
  // otherwise the list is still awaited.
  return serverListMarker === 'NONE' ? null : <AwaitedList />;
}

/** The host sends the list by itself. One that takes this long has not been readable. */
const PATIENCE_MS = 5000;

/**
 * Shows loading for the first five seconds and then a failure with a retry. It needs no success
 * case: when servers arrive, `ServersList` replaces it.
 */
function AwaitedList() {
  const { t } = useTranslation('common');
  const [isLate, setIsLate] = useState(false);
  useEffect(() => {
    if (isLate) return;
    const patience = setTimeout(() => setIsLate(true), PATIENCE_MS);
    return () => clearTimeout(patience);
  }, [isLate]);
  // Resetting `isLate` brings back the loading state and, as the effect depends on it, starts
  // another full wait.
  const askAgain = () => {
    host().ipc.send('GLOBAL_LISTENERS_READY');
    setIsLate(false);
  };
  if (!isLate) return <LoadingState className="h-full" />;
  return (
    <FailedState
      className="h-full"
      title={t('common.screenFailed.title')}
      description={t('common.screenFailed.description')}
      onRetry={askAgain}
    />
  );
}

/** Turns with the minutes. */
function useNow(): number {
  // `Date.now` is passed uncalled, so React calls it for the first render only.
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const clock = setInterval(() => setNow(Date.now()), 60_000);
    return () => clearInterval(clock);
  }, []);
  return now;
}

function LocalServers({ servers }: { readonly servers: readonly ServerRecord[] }) {
  const { t } = useTranslation('dashboard');
  const now = useNow();
  // Taken from all servers rather than the shown ones, so that an active filter does not shrink
  // its own choices.
  const versions = useMemo(() => extractUniqueServerVersions(servers), [servers]);
  const { shown, hold, release } = useServerView(servers);
  const grid = useRef<GridHandle>(null);

  const step = (by: 1 | -1) => {
    const count = shown.length;
    if (!count) return;
    const place = grid.current?.focusedIndex() ?? -1;
    // Wraps around at both ends. With 5 cards, down from the last gives (4 + 1 + 5) % 5 = 0, and
    // up from the first gives (0 - 1 + 5) % 5 = 4. With no card focused, place is -1: down gives
    // 0, but up would give 3 and miss the last card, hence the separate case.
    grid.current?.focus(place < 0 && by < 0 ? count - 1 : (place + by + count) % count);
  };
  useRegisterShortcut('server-list.navigate-down', () => step(1));
  useRegisterShortcut('server-list.navigate-up', () => step(-1));

  // Clears the search as well as the filters, since either can leave the grid empty although
  // servers exist.
  const resetEverything = () => {
    const { setSearchQuery, resetFilters } = useServerListUIStore.getState();
    setSearchQuery('');
    resetFilters();
  };

  return (
    <div className="flex h-full flex-col">
      <header className="flex items-center gap-3 p-5 pb-3">
        <h1 className="text-xl font-semibold">{t('common.sidebar.servers')}</h1>
        <span className="flex-1 text-muted">{servers.length}</span>
        <SearchField onLeave={() => grid.current?.focus(0)} />
        <ServerFiltersPopover versions={versions} />
      </header>
      {shown.length > 0 ? (
        <CardGrid
          ref={grid}
          items={shown.map((server) => ({
            id: server.id,
            card: <ServerCard server={server} now={now} />,
          }))}
          onUse={hold}
          onLeave={release}
        />
      ) : (
        <EmptyState
          className="flex-1"
          title={t('localServers.noServersFound')}
          description={t('localServers.noServersMatchFilters')}
          action={
            <Button onClick={resetEverything}>
              <RotateCcw aria-hidden />
              {t('localServers.resetFilters')}
            </Button>
          }
        />
      )}
    </div>
  );
}
