/*
 * Shows public servers in a list that can be searched and filtered and that grows while the user
 * scrolls. The search text, the filters and the pinned ids go into one hook, which returns the
 * servers with their loading, paging and failure state. From these, the component chooses between
 * a state that replaces the list, placeholders for the first load, and rows followed by a spinner,
 * an end marker or an error notice. Rows report back through callbacks, and opening one shows its
 * server in a dialog.
 */
import { Circle, Pin, RotateCw, SlidersHorizontal, Users } from 'lucide-react';
import { type ReactNode, Suspense, useCallback, useRef, useState } from 'react';
import type { PublicServer } from '#shared/types/contract/online/social';
import { useAnnouncedCount } from '../../../hooks/useAnnouncedCount';
import { useStableCallback } from '../../../hooks/useStableCallback';
import { failureText } from '../../../lib/failure-text';
import { loadLater } from '../../../lib/load-later';
import type { TextKey } from '../../../locales/keys';
import { failureIn } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { EmptyState } from '../../ui/EmptyState';
import { FailedState } from '../../ui/FailedState';
import { IconButton } from '../../ui/IconButton';
import { Menu } from '../../ui/Menu';
import { Notice } from '../../ui/Notice';
import { OfflineState } from '../../ui/OfflineState';
import { ScrollArea } from '../../ui/ScrollArea';
import { Spinner } from '../../ui/Spinner';
import { useQuickplayPins } from '../shared/useQuickplayPins';
import { PublicServerSearch } from './PublicServerSearch';
import { ServerRow, ServerRowPlaceholder } from './ServerRow';
import { type PublicServersFilter, usePublicServers } from './usePublicServers';

/**
 * The dynamic import keeps the dialog's code out of this module. It is rendered only once a server
 * has been opened, inside a `Suspense` without a fallback.
 */
const ExternalServerDetailDialog = loadLater(
  async () => (await import('../shared/ExternalServerDetailDialog')).ExternalServerDetailDialog,
);

/**
 * `as const` keeps the literal ids and text keys, and `satisfies` checks them, so a misspelt
 * filter or label does not compile.
 */
const FILTER_OPTIONS = [
  { id: 'favorited', label: 'publicServers.pinned', icon: <Pin aria-hidden /> },
  { id: 'friends', label: 'publicServers.friends', icon: <Users aria-hidden /> },
  {
    id: 'online',
    label: 'publicServers.online',
    icon: <Circle className="fill-online stroke-none p-0.5" aria-hidden />,
  },
  { id: 'offline', label: 'publicServers.offline', icon: <Circle className="p-0.5" aria-hidden /> },
] as const satisfies readonly {
  readonly id: PublicServersFilter;
  readonly label: TextKey<'dashboard'>;
  readonly icon: ReactNode;
}[];

/** More servers load when the user is this close to the end of the list. */
const THRESHOLD_PX = 150;
/** As many as fit in a window. */
const PLACEHOLDERS = Array.from({ length: 12 }, (_, index) => index);

/** The list of public servers. */
export function GeneralServersSection() {
  const { t } = useTranslation('dashboard');
  const [search, setSearch] = useState('');
  const [filters, setFilters] = useState<readonly PublicServersFilter[]>([]);
  // `changing` is compared with the id of each row, so the row whose pin is being changed can show
  // that.
  const { pinned, changing, toggle } = useQuickplayPins();
  const publicServers = usePublicServers({ search, filters, pinnedIds: pinned });
  const { servers, isLoading, hasMore, problem, refresh, loadMore, update } = publicServers;
  // While loading, the number of servers is not final, so no count is passed on.
  useAnnouncedCount(search, isLoading ? undefined : servers.length);

  const list = useRef<HTMLDivElement>(null);
  // Moves the focus from the search field to the list. A plain div cannot take the focus from a
  // script; a `tabIndex` of -1 allows that without adding a stop for the Tab key. If another state
  // replaces the list, there is no element and the focus stays where it is.
  const showList = () => {
    if (!list.current) return;
    list.current.tabIndex = -1;
    list.current.focus();
  };
  // Kept separately from `isOpen` and not cleared on closing, so the dialog stays mounted with its
  // server while it closes.
  const [opened, setOpened] = useState<PublicServer>();
  const [isOpen, setIsOpen] = useState(false);
  // This callback and `togglePin` keep their identity between renders, so they give the rows no
  // reason to render again.
  const open = useStableCallback((server: PublicServer) => {
    setOpened(server);
    setIsOpen(true);
  });
  const togglePin = useStableCallback((server: PublicServer) => void toggle(server));

  /** Replaces the list. */
  let state: ReactNode;
  // Only an empty list that is not loading is replaced. If servers are already shown, a failure
  // appears as a notice below them, so the user keeps what has loaded. An empty list that is
  // loading shows placeholders.
  if (servers.length === 0 && !isLoading) {
    const className = 'min-h-0 flex-1 pb-20';
    // Checked first, because the other branches read the failure. Without a problem, the list is
    // empty simply because there is nothing to show for this search and these filters.
    if (problem === undefined)
      state = <EmptyState title={t('publicServers.noServersFound')} className={className} />;
    else if (failureIn(problem).code === 'serviceSilent')
      state = <OfflineState onRetry={refresh} description={failureText(problem)} className={className} />;
    else {
      state = (
        <FailedState
          title={t('publicServers.failedToFetchServers')}
          description={failureText(problem)}
          onRetry={refresh}
          className={className}
        />
      );
    }
  }

  return (
    <div className="@container flex h-full flex-col">
      <header className="flex items-center gap-3 p-5 pb-3">
        <h1 className="mr-3 shrink-0 text-xl font-semibold">{t('publicServers.title')}</h1>
        <PublicServerSearch onSearch={setSearch} onLeave={showList} />
        <Menu
          align="start"
          entries={FILTER_OPTIONS.map(({ id, label, icon }) => ({
            kind: 'check',
            id,
            label: t(label),
            icon,
            checked: filters.includes(id),
            // Creates a new array, because React skips an update to the identical value. With
            // 'online' chosen, ticking 'friends' gives online and friends; unticking 'online' then
            // leaves friends.
            onCheckedChange: (isChosen) =>
              setFilters(isChosen ? [...filters, id] : filters.filter((other) => other !== id)),
          }))}
        >
          <Button variant={filters.length > 0 ? 'soft' : 'plain'}>
            <SlidersHorizontal aria-hidden />
            {t('publicServers.filter')}
            {filters.length > 0 && (
              <span className="grid size-4 place-items-center rounded-full bg-accent text-[0.625rem] text-on-accent">
                {filters.length}
              </span>
            )}
          </Button>
        </Menu>
        <span className="flex-1" />
        <IconButton label={t('publicServers.refresh')} loading={isLoading} onClick={refresh}>
          <RotateCw aria-hidden />
        </IconButton>
      </header>
      {state ?? (
        <ScrollArea fade viewportRef={list} className="min-h-0 flex-1">
          <div className="px-5 pb-5">
            <ul
              aria-label={t('publicServers.title')}
              aria-busy={isLoading}
              className="overflow-hidden rounded-xl border bg-surface"
            >
              {servers.map((server) => (
                <ServerRow
                  key={server.id}
                  server={server}
                  isPinned={pinned.includes(server.id)}
                  isPinning={changing === server.id}
                  onTogglePin={togglePin}
                  onOpen={open}
                  onRead={update}
                />
              ))}
              {servers.length === 0 && PLACEHOLDERS.map((index) => <ServerRowPlaceholder key={index} />)}
            </ul>
            {servers.length > 0 && isLoading && <Spinner className="mx-auto mt-6" />}
            {!isLoading && hasMore && <EndOfList key={servers.length} onSeen={loadMore} />}
            {problem !== undefined && (
              <Notice
                className="mt-3"
                tone="error"
                title={t('publicServers.failedToFetchServers')}
                action={<Button onClick={loadMore}>{t('errorPanel.tryAgain')}</Button>}
              >
                {failureText(problem)}
              </Notice>
            )}
          </div>
        </ScrollArea>
      )}
      {opened && (
        <Suspense>
          <ExternalServerDetailDialog
            serverId={opened.id}
            open={isOpen}
            onOpenChange={setIsOpen}
            hideRemoveButton
            ownerUsername={opened.owner_username ?? undefined}
          />
        </Suspense>
      )}
    </div>
  );
}

/** Calls `onSeen` when the user scrolls near it, or at once if it is already visible. A new key checks that again. */
function EndOfList({ onSeen }: { readonly onSeen: () => void }) {
  // The callback has to stay the same between renders. Otherwise React would detach and attach it
  // each time, and every new observer would report a visible end again and load more.
  const watch = useCallback(
    (end: HTMLElement | null) => {
      if (!end) return;
      // An observer reports once at the start and then only when the visibility changes. If the
      // end stays in view after more servers arrive, it would remain silent; the key, which is the
      // number of servers, mounts a new element and so a new observer. The scroll viewport has to
      // be the root, because the margin of 150 pixels does not reach beyond the clipping of a
      // scroll container inside the root.
      const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && onSeen(), {
        root: end.closest('[data-radix-scroll-area-viewport]'),
        rootMargin: `${THRESHOLD_PX}px`,
      });
      observer.observe(end);
      // Runs when the element is removed or `onSeen` changes, so an outdated observer cannot call
      // an old callback.
      return () => observer.disconnect();
    },
    [onSeen],
  );
  return <div ref={watch} className="h-px" />;
}
