/*
 * Draws the friends as a list of buttons, each with avatar, name and online state. The rows pass
 * through `useIncrementalRows`, and a click hands the whole entry to `onOpen`. An entry that is
 * still loading keeps its avatar, but shows a placeholder for the name and can't be opened.
 */
import { useIncrementalRows } from '../../../hooks/useIncrementalRows';
import { cx } from '../../../lib/cx';
import { useTranslation } from '../../../locales/useTranslation';
import { Skeleton } from '../../ui/Skeleton';
import { UserAvatar } from '../shared/UserAvatar';
import type { FriendEntry } from './friend-entries';

interface Props {
  readonly friends: readonly FriendEntry[];
  readonly onOpen: (friend: FriendEntry) => void;
}

export function FriendList({ friends, onOpen }: Props) {
  const { t } = useTranslation('dashboard');
  // `drawn` holds the rows to render now, and `end` has to stay behind the last of them in the
  // same list.
  const { drawn, end } = useIncrementalRows(friends);
  return (
    <ul>
      {drawn.map((friend) => {
        const { id, username, status, isLoading } = friend;
        // A missing status counts as not online: the name is muted, and the line with the state is
        // left out instead of claiming "offline".
        const isOnline = status === 'online';
        return (
          <li key={id}>
            <button
              type="button"
              title={isLoading ? t('common.loading') : username}
              disabled={isLoading}
              onClick={() => onOpen(friend)}
              className="flex h-11 w-full items-center gap-2.5 rounded-lg px-2 text-left transition-colors hover:bg-raised"
            >
              <UserAvatar userId={id} username={username} state={status} />
              {isLoading ? (
                <Skeleton className="h-3.5 w-24" />
              ) : (
                <span className="min-w-0">
                  <span className={cx('block truncate font-medium', !isOnline && 'text-muted')}>
                    {username}
                  </span>
                  {status && (
                    <span className={cx('block text-xs', isOnline ? 'text-online' : 'text-muted')}>
                      {t(isOnline ? 'friendsSidebar.online' : 'friendsSidebar.offline')}
                    </span>
                  )}
                </span>
              )}
            </button>
          </li>
        );
      })}
      {end}
    </ul>
  );
}
