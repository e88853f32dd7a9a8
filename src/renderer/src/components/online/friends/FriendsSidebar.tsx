/*
 * Chooses what the friends area shows from two facts: whether the user is signed in and whether
 * the area is expanded. It reads notifications, users and friends from the store and hooks, and
 * bundles them with the tab and the callbacks into one `view`, which the panel or the rail
 * receives. Tab and opened friend live here, above both views, so they survive collapsing and
 * expanding. The detail dialog is also rendered here, and thus stays open when the content is
 * swapped.
 */
import { LogIn, PanelBottomClose, PanelBottomOpen, PanelRightClose, PanelRightOpen } from 'lucide-react';
import { Suspense, useMemo, useState } from 'react';
import { cx } from '../../../lib/cx';
import { openDialog } from '../../../lib/dialog-events';
import { loadLater } from '../../../lib/load-later';
import { useTranslation } from '../../../locales/useTranslation';
import { selectAccount, useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { Button } from '../../ui/Button';
import { IconButton } from '../../ui/IconButton';
import { AdComponent } from '../promotion/AdComponent';
import { FriendsPanel, type FriendsTab, SignedOutPanel } from './FriendsPanel';
import { FriendsRail } from './FriendsRail';
import { type FriendEntry, useFriends } from './friend-entries';
import { notificationItems } from './notification-items';

/**
 * The component comes from a dynamic import and may not be ready at the first render, so it has to
 * stay inside `Suspense`.
 */
const FriendDetailDialog = loadLater(async () => (await import('./FriendDetailDialog')).FriendDetailDialog);

/**
 * Layout for each place: `beside` and `folded` are columns at the side, `below` and `bar` are
 * areas under the servers. The first of each pair is the expanded form.
 */
const POSITIONS = {
  beside: 'w-64 flex-col border-l',
  folded: 'w-12 flex-col items-center gap-1 border-l py-5',
  below: 'h-72 max-h-1/2 flex-col border-t',
  bar: 'h-11 items-center gap-1 border-t px-3',
} as const;

interface Props {
  readonly isExpanded: boolean;
  readonly onToggleExpand: () => void;
  /** The panel is below the servers, in a small window. */
  readonly isBelowServers: boolean;
}

/** Friends and notifications on the home screen. */
export function FriendsSidebar({ isExpanded, onToggleExpand, isBelowServers }: Props) {
  const { t } = useTranslation('dashboard');
  const isSignedIn = Boolean(useSupabaseCacheStore(selectAccount));
  const rows = useSupabaseCacheStore(({ snapshot }) => snapshot.notifications);
  const users = useSupabaseCacheStore(({ snapshot }) => snapshot.users);
  // The store keeps raw rows, and the names of senders are in `users`, so both are inputs. The
  // memo keeps the same array until one of them changes.
  const notifications = useMemo(() => notificationItems({ notifications: rows, users }), [rows, users]);
  const friends = useFriends();

  const [tab, setTab] = useState<FriendsTab>('friends');
  const [friend, setFriend] = useState<FriendEntry>();
  // Separate from `friend`, so that closing the dialog doesn't take away the friend that it still
  // shows. The dialog is first rendered when a friend has been chosen, and stays mounted after
  // that.
  const [isFriendOpen, setIsFriendOpen] = useState(false);
  const openFriend = (opened: FriendEntry) => {
    setFriend(opened);
    setIsFriendOpen(true);
  };
  const signIn = () => openDialog('login');

  // The icons show the direction in which the panel moves, so they depend on its place.
  const [Open, Close] = isBelowServers
    ? [PanelBottomOpen, PanelBottomClose]
    : [PanelRightOpen, PanelRightClose];
  const tooltipSide = isBelowServers ? 'top' : 'left';
  const toggle = (
    <IconButton
      label={t(isExpanded ? 'common.sidebar.collapse' : 'common.sidebar.expand')}
      tooltipSide={tooltipSide}
      aria-expanded={isExpanded}
      onClick={onToggleExpand}
    >
      {isExpanded ? <Close aria-hidden /> : <Open aria-hidden />}
    </IconButton>
  );
  const view = {
    tab,
    onTabChange: setTab,
    friends,
    notifications,
    onOpenFriend: openFriend,
    isBelowServers,
    toggle,
  };

  const openPosition = isBelowServers ? 'below' : 'beside';
  // Example: collapsed in a small window gives `bar`, collapsed in a large one `folded`. The
  // advertisement is tied to `beside`, so it is absent in the other three.
  const position = isExpanded ? openPosition : isBelowServers ? 'bar' : 'folded';

  // The default is for signed in and expanded, and the branches below replace it in the other
  // cases. In the last one, `onToggleExpand` can serve as `onExpand`, because the rail is rendered
  // only while collapsed.
  let content = <FriendsPanel {...view} />;
  if (!isSignedIn && isExpanded) content = <SignedOutPanel onSignIn={signIn} toggle={toggle} />;
  else if (!isSignedIn) {
    content = (
      <>
        {toggle}
        {isBelowServers ? (
          <Button variant="quiet" onClick={signIn}>
            <LogIn aria-hidden />
            {t('friendsSidebar.signInToSeeFriends')}
          </Button>
        ) : (
          <IconButton
            label={t('friendsSidebar.signInToSeeFriends')}
            tooltipSide={tooltipSide}
            onClick={signIn}
          >
            <LogIn aria-hidden />
          </IconButton>
        )}
      </>
    );
  } else if (!isExpanded) content = <FriendsRail {...view} onExpand={onToggleExpand} />;

  return (
    <aside
      aria-label={t('friendsSidebar.title')}
      className={cx('flex shrink-0 bg-surface', POSITIONS[position])}
    >
      {content}
      {position === 'beside' && <AdComponent placement="home" className="m-3 mt-auto" />}
      {friend && (
        <Suspense>
          <FriendDetailDialog friend={friend} open={isFriendOpen} onOpenChange={setIsFriendOpen} />
        </Suspense>
      )}
    </aside>
  );
}
