import { toast } from 'sonner';
import type { CacheSnapshot, NotificationRow } from '#shared/types/backend-rows';
import { t } from '../../../locales/i18n';
import { normalizeNotificationType } from './notification-items';

/** What is older was there before the window, or came while nobody was connected; it waits in its list. */
const FRESH_MS = 30_000;

/** One who takes a request back and sends it again says nothing new. */
const SAID_MS = 10 * 60_000;

/** A sender's name comes a moment after the notification. */
const NAME_MS = 2000;

function announce({ type }: NotificationRow, name: string | null | undefined): void {
  const sender = name || t('dashboard:friendsSidebar.someone');
  const texts = {
    friends: () => t('dashboard:friendsSidebar.friendRequestSentBy', { sender }),
    server_invites: () => t('dashboard:friendsSidebar.serverInviteSentBy', { sender }),
    whitelist_requests: () => t('dashboard:friendsSidebar.whitelistRequestSentBy', { sender }),
    other: () => `${sender}: ${t('dashboard:friendsSidebar.notification')}`,
  };
  toast.info(texts[normalizeNotificationType(type)](), {
    // The next one takes its place: a crowd of notices would choke the window.
    id: 'notifications',
    description: t('dashboard:friendsSidebar.checkNotifications'),
  });
}

const contentOf = ({ type, sender_id, server_id, meta_data }: NotificationRow): string =>
  [type, sender_id, server_id ?? meta_data?.server_id].join(' ');

/** Answers what tells the user of each notification that comes while the window is open, once. */
export function notificationAnnouncer(now = Date.now) {
  let known: ReadonlySet<string> = new Set();
  /** When which content was announced. The same notifications come again after a sign-out. */
  const said = new Map<string, number>();
  /** Those that wait for the name of their sender. */
  const waiting = new Map<string, ReturnType<typeof setTimeout>>();

  return ({ notifications, users }: Pick<CacheSnapshot, 'notifications' | 'users'>): void => {
    const ids = new Set(notifications.map(({ id }) => id));
    for (const [id, timer] of waiting) {
      if (ids.has(id)) continue;
      clearTimeout(timer);
      waiting.delete(id);
    }
    for (const [content, time] of said) if (now() - time > SAID_MS) said.delete(content);
    for (const notification of notifications) {
      const { id, sender_id, created_at } = notification;
      const isNew = !known.has(id) && now() - Date.parse(created_at) <= FRESH_MS;
      if (!isNew && !waiting.has(id)) continue;
      const content = contentOf(notification);
      if (said.has(content)) continue;
      const name = users.find((user) => user.id === sender_id)?.username;
      const tell = () => {
        clearTimeout(waiting.get(id));
        waiting.delete(id);
        said.set(content, now());
        announce(notification, name);
      };
      if (name) tell();
      else if (isNew) waiting.set(id, setTimeout(tell, NAME_MS));
    }
    known = ids;
  };
}
