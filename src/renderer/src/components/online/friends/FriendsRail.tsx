/*
 * Draws the narrow form of the friends panel: the toggle, one button per tab, and below them a
 * picture for each drawn friend or notification. It takes the same props as the expanded panel, so
 * both show the same tab and data. Names appear as tooltips and labels, because there is no room
 * for text. Friends open directly, while notifications lead to the expanded panel, where they can
 * be answered.
 */
import { Bell, Users } from 'lucide-react';
import type { ReactNode } from 'react';
import { useIncrementalRows } from '../../../hooks/useIncrementalRows';
import { cx } from '../../../lib/cx';
import { useTranslation } from '../../../locales/useTranslation';
import { IconButton } from '../../ui/IconButton';
import { Tooltip } from '../../ui/Tooltip';
import { UserAvatar } from '../shared/UserAvatar';
import type { FriendsTab, FriendsViewProps } from './FriendsPanel';

interface Props extends FriendsViewProps {
  readonly onExpand: () => void;
}

/** The collapsed panel: the same friends and notifications as icons. */
export function FriendsRail(props: Props) {
  const { tab, onTabChange, friends, notifications, onOpenFriend, isBelowServers, toggle, onExpand } = props;
  const { t } = useTranslation('dashboard');
  // The tooltips open away from the window's edge: upwards from the bar at the bottom, to the left
  // from the column at the side.
  const side = isBelowServers ? 'top' : 'left';
  const { length: count } = notifications;
  // Both lists go through the hook, although one is drawn, because React needs the same hooks in
  // the same order on every render. Each list must also be closed with its own `end`.
  const friendRows = useIncrementalRows(friends);
  const notificationRows = useIncrementalRows(notifications);

  // These are toggle buttons with `aria-pressed`, not real tabs, as no tab panel belongs to them
  // here.
  const tabButton = (id: FriendsTab, label: string, icon: ReactNode) => (
    <IconButton
      label={label}
      tooltipSide={side}
      aria-pressed={tab === id}
      className={tab === id ? 'bg-raised text-text' : undefined}
      onClick={() => onTabChange(id)}
    >
      {icon}
    </IconButton>
  );
  // The picture alone says nothing to a screen reader, so the tooltip's text is also the button's
  // label.
  const person = (key: string, label: string, picture: ReactNode, onClick: () => void) => (
    <li key={key}>
      <Tooltip text={label} side={side}>
        <button type="button" aria-label={label} onClick={onClick} className="block rounded-full">
          {picture}
        </button>
      </Tooltip>
    </li>
  );

  return (
    <>
      {toggle}
      {tabButton('friends', t('friendsSidebar.title'), <Users aria-hidden />)}
      {tabButton(
        'notifications',
        `${t('friendsSidebar.notifications')}${count ? ` (${count})` : ''}`,
        <>
          <Bell aria-hidden />
          {count > 0 && <span className="absolute top-1 right-1 size-2 rounded-full bg-accent" />}
        </>,
      )}
      <ul
        className={cx(
          'flex min-h-0 min-w-0 flex-1 gap-2 overflow-auto p-1.5 [scrollbar-width:none]',
          !isBelowServers && 'flex-col',
        )}
      >
        {tab === 'friends'
          ? friendRows.drawn.map((friend) => {
              const { id, username, status } = friend;
              // Without a status this gives the offline text, but the label below then uses the
              // name alone.
              const state = t(status === 'online' ? 'friendsSidebar.online' : 'friendsSidebar.offline');
              const picture = <UserAvatar userId={id} username={username} state={status} />;
              const label = status ? `${username} · ${state}` : username;
              return person(id, label, picture, () => onOpenFriend(friend));
            })
          : notificationRows.drawn.map(({ id, senderId, sender }) => {
              const picture = <UserAvatar userId={senderId} username={sender} />;
              // The rail has no buttons for answers, so a click expands the panel.
              return person(id, `${sender} · ${t('friendsSidebar.notification')}`, picture, onExpand);
            })}
        {tab === 'friends' ? friendRows.end : notificationRows.end}
      </ul>
    </>
  );
}
