/*
 * Draws the expanded panel: tabs on top, a scrolling list in the middle and the form for adding
 * friends below. The tab decides which notifications become cards and whether the friends follow
 * them. From the number of visible rows and the state of the list, the panel then picks
 * placeholders, an error with a retry, a note about old data or an empty state. Tab and data come
 * from the parent through props, so that the collapsed view can work on the same values. The
 * signed-out variant is separate and needs no data.
 */
import { Bell, CloudOff, UserPlus, Users } from 'lucide-react';
import { type ReactNode, useRef } from 'react';
import { useIncrementalRows } from '../../../hooks/useIncrementalRows';
import { useKeepRemovedRows } from '../../../hooks/useKeepRemovedRows';
import { cx } from '../../../lib/cx';
import { useTranslation } from '../../../locales/useTranslation';
import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { Button } from '../../ui/Button';
import { ScrollArea } from '../../ui/ScrollArea';
import { Skeleton } from '../../ui/Skeleton';
import { TabPanel, Tabs } from '../../ui/Tabs';
import { retryBackend } from '../shared/retry-backend';
import { AddFriendForm } from './AddFriendForm';
import { FriendList } from './FriendList';
import { type FriendEntry, useListState } from './friend-entries';
import { NotificationCard } from './NotificationCard';
import type { NotificationItem } from './notification-items';

export type FriendsTab = 'friends' | 'notifications';

/**
 * Tabs and tab panel must get the same id, because it connects the two.
 */
const PANEL = 'friends-panel';

/**
 * The expanded panel and the collapsed rail both take these props, so the parent can build them
 * once and swap the two views. A change here affects both.
 */
export interface FriendsViewProps {
  readonly tab: FriendsTab;
  readonly onTabChange: (tab: FriendsTab) => void;
  readonly friends: readonly FriendEntry[];
  readonly notifications: readonly NotificationItem[];
  readonly onOpenFriend: (friend: FriendEntry) => void;
  /** The panel is below the servers, in a small window. */
  readonly isBelowServers: boolean;
  /** The button that collapses or expands the panel. */
  readonly toggle: ReactNode;
}

/**
 * Friends and notifications. Friend requests appear in both tabs, because users look for them above their
 * friends.
 */
export function FriendsPanel(props: FriendsViewProps) {
  const { tab, onTabChange, friends, notifications, onOpenFriend, isBelowServers, toggle } = props;
  const { t } = useTranslation('dashboard');
  // Connects the empty state with the footer: the form attaches this ref to its name field, and
  // the "add friend" button in the empty state moves the focus there.
  const nameField = useRef<HTMLInputElement>(null);
  const isFriends = tab === 'friends';
  const listState = useListState(tab);
  // The comparison with `true` makes a missing flag count as reachable.
  const isOutOfReach = useSupabaseCacheStore(({ snapshot }) => snapshot.isOutOfReach === true);
  // The friends tab takes just the friend requests, while the other tab takes all notifications.
  // With one friend request and two server invites, that is one card in the first tab and three in
  // the second. The badge counts the unfiltered list, so it shows 3 in both.
  const items = isFriends ? notifications.filter(({ type }) => type === 'friends') : notifications;
  // The cards are not the same as `items`: an entry can come back with `isGone` set, and is then
  // still drawn to keep its place. Everything below therefore counts `cards`, not `items`. The
  // hook also gets the tab, since changing it replaces the whole list.
  const { shown: cards, placeOf } = useKeepRemovedRows(items, ({ id }) => id, tab);
  const { drawn, end } = useIncrementalRows(cards);

  // Decides between replacing the content and adding to it. Placeholders and the error need 0
  // visible rows, while the note about old data needs at least one. Two requests and three friends
  // give 5 in the friends tab, but the friends don't count in the other tab. The "no friends yet"
  // state checks `friends.length` instead, so it also appears below an open friend request.
  const shown = cards.length + (isFriends ? friends.length : 0);

  return (
    <>
      <header className={cx('flex items-center justify-between px-3 pb-2', isBelowServers ? 'pt-2' : 'pt-5')}>
        <Tabs
          panelId={PANEL}
          label={t('friendsSidebar.title')}
          value={tab}
          onValueChange={onTabChange}
          onlyChosenLabel
          tabs={[
            { id: 'friends', label: t('friendsSidebar.title'), icon: <Users aria-hidden /> },
            {
              id: 'notifications',
              label: t('friendsSidebar.notifications'),
              icon: <Bell aria-hidden />,
              count: notifications.length > 0 ? <Count>{notifications.length}</Count> : undefined,
            },
          ]}
        />
        {toggle}
      </header>
      <ScrollArea className="min-h-0 flex-1">
        <TabPanel id={PANEL} value={tab} className="px-3 pb-3">
          {cards.length > 0 && (
            <ul className="mb-2 flex flex-col gap-2">
              {drawn.map((card) => (
                <NotificationCard key={card.key} item={card.row} isGone={card.isGone} place={placeOf(card)} />
              ))}
              {end}
            </ul>
          )}
          {isFriends && <FriendList friends={friends} onOpen={onOpenFriend} />}
          {shown === 0 && listState === 'loading' && <LoadingRows />}
          {shown === 0 && listState === 'unreachable' && <Unreachable />}
          {shown > 0 && isOutOfReach && (
            <p role="status" className="px-2 py-3 text-xs text-muted">
              {t('friendsSidebar.asKnownLast')}
            </p>
          )}
          {isFriends && friends.length === 0 && listState === 'loaded' && (
            <NothingYet
              icon={<Users aria-hidden />}
              title={t('friendsSidebar.noFriendsYet')}
              description={t('friendsSidebar.noFriendsDesc')}
              action={
                <Button variant="soft" onClick={() => nameField.current?.focus()}>
                  <UserPlus aria-hidden />
                  {t('friendsSidebar.addFriend')}
                </Button>
              }
            />
          )}
          {!isFriends && cards.length === 0 && listState === 'loaded' && (
            <NothingYet
              icon={<Bell aria-hidden />}
              title={t('friendsSidebar.noNotifications')}
              description={t('friendsSidebar.notificationsDesc')}
            />
          )}
        </TabPanel>
      </ScrollArea>
      <footer className="border-t p-3">
        <AddFriendForm inputRef={nameField} />
      </footer>
    </>
  );
}

/**
 * The minimum width equals the height, so one digit gives a circle, and longer numbers stretch it
 * into a pill.
 */
const Count = ({ children }: { readonly children: number }) => (
  <span className="grid h-4 min-w-4 place-items-center rounded-full bg-accent px-1 text-[0.625rem]/4 font-semibold text-on-accent">
    {children}
  </span>
);

/** Placeholders for friends that are still loading. */
function LoadingRows() {
  const { t } = useTranslation('dashboard');
  // The sizes repeat those of a row in `FriendList` (height, gap, padding and name placeholder),
  // so that the list doesn't jump when the friends arrive. The label is needed because the
  // placeholders contain no text for a screen reader.
  return (
    <div role="status" aria-label={t('common.loading')} className="flex animate-appear-late flex-col">
      {[0, 1, 2].map((row) => (
        <span key={row} className="flex h-11 items-center gap-2.5 px-2">
          <Skeleton className="size-8 rounded-full" />
          <Skeleton className="h-3.5 w-24" />
        </span>
      ))}
    </div>
  );
}

/**
 * Stands in for the list when nothing is known and the backend can't be reached. With rows on the
 * screen, the panel keeps them and adds a note instead.
 */
function Unreachable() {
  const { t } = useTranslation('common');
  return (
    <NothingYet
      icon={<CloudOff aria-hidden />}
      title={t('common.offline.silentTitle')}
      description={t('common.offline.description')}
      action={
        <Button variant="soft" onClick={retryBackend}>
          {t('errorPanel.tryAgain')}
        </Button>
      }
    />
  );
}

interface SignedOutProps {
  readonly onSignIn: () => void;
  readonly toggle: ReactNode;
}

/**
 * Has its own header without tabs, because there is nothing to switch between before the sign-in.
 * It still takes `toggle`, so that the panel can be collapsed while signed out.
 */
export function SignedOutPanel({ onSignIn, toggle }: SignedOutProps) {
  const { t } = useTranslation('dashboard');
  return (
    <>
      <header className="flex items-center pt-5 pr-3 pl-5">
        <h2 className="flex-1 font-semibold">{t('friendsSidebar.title')}</h2>
        {toggle}
      </header>
      <NothingYet
        icon={<Users aria-hidden />}
        title={t('friendsSidebar.notLoggedIn')}
        description={t('friendsSidebar.signInDesc')}
        action={
          <Button variant="soft" onClick={onSignIn}>
            {t('friendsSidebar.signIn')}
          </Button>
        }
      />
    </>
  );
}

interface NothingYetProps {
  readonly icon: ReactNode;
  readonly title: string;
  readonly description: string;
  /**
   * Without an action, the space for the button is left out too.
   */
  readonly action?: ReactNode;
}

/** A compact empty state, because the panel is too narrow for a picture. */
function NothingYet({ icon, title, description, action }: NothingYetProps) {
  return (
    <div className="flex flex-col items-center px-2 py-6 text-center text-balance">
      <span className="text-muted [&>svg]:size-6">{icon}</span>
      <h3 className="mt-2 font-semibold">{title}</h3>
      <p className="mt-1 text-xs text-muted">{description}</p>
      {action && <div className="mt-3">{action}</div>}
    </div>
  );
}
