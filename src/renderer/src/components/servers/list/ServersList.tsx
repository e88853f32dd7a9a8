/*
 * Builds the home screen and decides what fills it. Servers of this computer, servers in creation
 * and shared worlds become cards in one grid; with none of them, the screen offers to create a
 * server or waits for the host's list. Search, filters and order apply to the local servers alone,
 * which stand between those in creation and the shared worlds. The cards then pass through a hook
 * that marks removed ones as gone, and its result is what the grid draws and the keyboard
 * shortcuts step through.
 */
import { Box, Globe, Plus, RotateCcw, SlidersHorizontal } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import type { ServerRecord } from '#shared/types/server-record';
import { useAnnouncedCount } from '../../../hooks/useAnnouncedCount';
import { useKeepRemovedRows } from '../../../hooks/useKeepRemovedRows';
import { useNow } from '../../../hooks/useNow';
import { useRegisterShortcut } from '../../../hooks/useRegisterShortcut';
import { cx } from '../../../lib/cx';
import { host } from '../../../lib/host';
import { ROUTES } from '../../../lib/routes';
import { extractUniqueServerVersions } from '../../../lib/versions';
import { useTranslation } from '../../../locales/useTranslation';
import { selectIsListKnown, useServerListStore } from '../../../stores/useServerListStore';
import { useServerListUIStore } from '../../../stores/useServerListUIStore';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';
import { useUIStateStore } from '../../../stores/useUIStateStore';
import { FriendsSidebar } from '../../online/friends/FriendsSidebar';
import { QuickplayBar } from '../../online/friends/QuickplayBar';
import type { PhantomServerRecord } from '../../online/shared-world/phantom-servers';
import { usePhantomServers } from '../../online/shared-world/usePhantomServers';
import { Button } from '../../ui/Button';
import { EmptyState } from '../../ui/EmptyState';
import { FailedState } from '../../ui/FailedState';
import { LoadingState } from '../../ui/LoadingState';
import { Menu } from '../../ui/Menu';
import { useOpenWizard } from '../wizard/useOpenWizard';
import { CardGrid, type GridHandle, type GridItem } from './CardGrid';
import { EmptyServerState } from './EmptyServerState';
import { InstallingServerCard } from './InstallingServerCard';
import { PhantomServer } from './PhantomServer';
import { SearchField } from './SearchField';
import { ServerCard } from './ServerCard';
import { ServerFiltersPopover } from './ServerFiltersPopover';
import { useFriendsPanel } from './useFriendsPanel';
import { type QuickCreate, useQuickCreate } from './useQuickCreate';
import { useServerView } from './useServerView';

/** The home screen: all servers of this computer, those in creation, and the user's friends. */
export function ServersList() {
  const servers = useServerListStore((state) => state.servers);
  const isListKnown = useServerListStore(selectIsListKnown);
  const installations = useServerStartupStore((state) => state.installations);
  const creation = useQuickCreate();
  const friendsPanel = useFriendsPanel();
  // Opening the home screen deselects the server that was selected before. The empty list of
  // dependencies keeps this to the mount, so later renders do not touch the selection.
  useEffect(() => useUIStateStore.getState().setSelectedServerId(null), []);

  // A server in creation has a card of its own until the host lists it. Without the check against
  // `listed` it would appear twice for a while, with the same id. A completed installation is
  // dropped even if the list does not have it yet.
  const installing = useMemo(() => {
    const listed = new Set(servers.map(({ id }) => id));
    return [...installations.values()]
      .filter(({ serverId, phase }) => phase !== 'complete' && !listed.has(serverId))
      .map(({ serverId }) => serverId);
  }, [installations, servers]);

  const phantoms = usePhantomServers();

  // The order of the conditions matters. A server in creation or a shared world is shown even
  // before the host's list is known. The waiting view is for the case that there is nothing to
  // show and the list may still come; a known, empty list leaves the invitation to create a
  // server.
  let view = <EmptyServerState creation={creation} />;
  if (servers.length > 0 || installing.length > 0 || phantoms.length > 0) {
    view = <LocalServers servers={servers} installing={installing} phantoms={phantoms} creation={creation} />;
  } else if (!isListKnown) view = <AwaitedList />;
  return (
    <div className="flex h-full flex-col">
      <div className={cx('flex min-h-0 flex-1', friendsPanel.isBelowServers && 'flex-col')}>
        <div className="min-h-0 min-w-0 flex-1 [container-type:size]">{view}</div>
        <FriendsSidebar {...friendsPanel} />
      </div>
      <QuickplayBar />
      {creation.question}
    </div>
  );
}

/** The host sends the list by itself. If that takes this long, the host could not read it. */
const LOAD_TIMEOUT_MS = 5000;

/**
 * Alternates between waiting and a failure with a retry. The effect depends on `isLate`, so a
 * retry, which sets it back to false, starts a new wait of 5 seconds. Once the list is known the
 * parent shows another view, and the cleanup stops the timer.
 */
function AwaitedList() {
  const { t } = useTranslation('dashboard');
  const [isLate, setIsLate] = useState(false);
  useEffect(() => {
    if (isLate) return;
    const timer = setTimeout(() => setIsLate(true), LOAD_TIMEOUT_MS);
    return () => clearTimeout(timer);
  }, [isLate]);
  const askAgain = () => {
    host().ipc.send('GLOBAL_LISTENERS_READY'); // makes the host send the list again
    setIsLate(false);
  };
  if (!isLate) return <LoadingState className="h-full" />;
  return (
    <FailedState
      className="h-full"
      title={t('localServers.listUnreadable')}
      description={t('localServers.listUnreadableDescription')}
      onRetry={askAgain}
    />
  );
}

interface LocalServersProps {
  readonly servers: readonly ServerRecord[];
  /** The ids of servers in creation. */
  readonly installing: readonly string[];
  /** Shared worlds that are not on this computer yet. */
  readonly phantoms: readonly PhantomServerRecord[];
  readonly creation: QuickCreate;
}

function LocalServers({ servers, installing, phantoms, creation }: LocalServersProps) {
  const { t } = useTranslation('dashboard');
  // One time for all server cards, so they do not differ within a render.
  const now = useNow();
  // Taken from all servers, not from the shown ones. Otherwise a chosen range would remove the
  // versions outside it from the slider, and the user could not widen it again.
  const versions = useMemo(() => extractUniqueServerVersions(servers), [servers]);
  const { shown, hold, release } = useServerView(servers);
  // Announces the number of local servers that pass the filters, without the cards in creation and
  // the shared worlds.
  useAnnouncedCount(
    useServerListUIStore(({ searchQuery }) => searchQuery),
    shown.length,
  );
  const grid = useRef<GridHandle>(null);
  const openWizard = useOpenWizard();

  // The id identifies a card across renders, so the three groups must not share one.
  const items: readonly GridItem[] = [
    ...installing.map((id) => ({ id, card: <InstallingServerCard serverId={id} /> })),
    ...shown.map((server) => ({ id: server.id, card: <ServerCard server={server} now={now} /> })),
    ...phantoms.map((server) => ({ id: server.id, card: <PhantomServer server={server} /> })),
  ];

  // `cards` can be longer than `items`, because removed cards may remain with `isGone` set. The
  // empty state below depends on `cards`, so it does not replace the grid while such a card is
  // still in it.
  const { shown: cards, placeOf } = useKeepRemovedRows(items, ({ id }) => id);

  // Moves the focus in a circle. With 5 cards, down from 4 gives (4 + 1 + 5) % 5 = 0, and up from
  // 0 gives 4. If no card has the focus, `place` is -1: down gives 0, but up would give 3, so that
  // case goes to the last card directly. Without cards there is no grid, and the optional call
  // skips the calculation.
  const step = (by: 1 | -1) => {
    const { length } = cards;
    const place = grid.current?.focusedIndex() ?? -1;
    grid.current?.focus(place < 0 && by < 0 ? length - 1 : (place + by + length) % length);
  };
  useRegisterShortcut('server-list.navigate-down', () => step(1));
  useRegisterShortcut('server-list.navigate-up', () => step(-1));

  // A search can empty the list just like a filter, so both are cleared. The setters are read at
  // the click, which spares this component a subscription to them.
  const resetEverything = () => {
    const { setSearchQuery, resetFilters } = useServerListUIStore.getState();
    setSearchQuery('');
    resetFilters();
  };

  // The count, the search and the filters concern local servers, so they are hidden if there are
  // just shared worlds or servers in creation. `|| null` keeps a 0 from being shown.
  return (
    <div className="flex h-full flex-col">
      <header className="flex items-center gap-3 p-5 pb-3">
        <h1 className="text-xl font-semibold">{t('common.sidebar.servers')}</h1>
        <span className="flex-1 text-muted">{servers.length || null}</span>
        {servers.length > 0 && (
          <>
            <SearchField onLeave={() => grid.current?.focus(0)} />
            <ServerFiltersPopover versions={versions} />
          </>
        )}
        <Menu
          entries={[
            {
              kind: 'action',
              id: 'vanilla',
              label: t('localServers.latestVanillaRelease'),
              icon: <Box aria-hidden />,
              onSelect: () => creation.create('vanilla'),
            },
            {
              kind: 'action',
              id: 'crossplay',
              label: t('localServers.javaBedrockCrossplay'),
              icon: <Globe aria-hidden />,
              onSelect: () => creation.create('crossplay'),
            },
            {
              kind: 'action',
              id: 'custom',
              label: t('localServers.customServerSetup'),
              icon: <SlidersHorizontal aria-hidden />,
              onSelect: openWizard,
            },
          ]}
        >
          <Button variant="main" loading={creation.isPreparing}>
            <Plus aria-hidden />
            {t('common.sidebar.createServer')}
          </Button>
        </Menu>
      </header>
      {cards.length > 0 ? (
        <CardGrid
          ref={grid}
          screen={ROUTES.home}
          items={cards.map((card) => ({ ...card.row, isGone: card.isGone, place: placeOf(card) }))}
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
