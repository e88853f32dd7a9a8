import { toast } from 'sonner';
import type { CacheSnapshot, NotificationRow } from '#shared/types/backend-rows';
import { t } from '../../../locales/i18n';
import { normalizeNotificationType } from './notification-items';

/**
 * Older notifications were sent before the window opened or while the computer was offline; they only appear
 * in the list.
 */
const FRESH_MS = 30_000;

/** A request that is withdrawn and sent again within this time is not announced twice. */
const REPEAT_INTERVAL_MS = 10 * 60_000;

/** The sender's name arrives a moment after the notification. */
const NAME_MS = 2000;

function showNotificationToast({ type }: NotificationRow, name: string | null | undefined): void {
  const sender = name || t('dashboard:friendsSidebar.someone');
  const texts = {
    friends: () => t('dashboard:friendsSidebar.friendRequestSentBy', { sender }),
    server_invites: () => t('dashboard:friendsSidebar.serverInviteSentBy', { sender }),
    whitelist_requests: () => t('dashboard:friendsSidebar.whitelistRequestSentBy', { sender }),
    other: () => `${sender}: ${t('dashboard:friendsSidebar.notification')}`,
  };
  toast.info(texts[normalizeNotificationType(type)](), {
    // Each toast replaces the previous one, because a large number of them would block the window.
    id: 'notifications',
    description: t('dashboard:friendsSidebar.checkNotifications'),
  });
}

const contentOf = ({ type, sender_id, server_id, meta_data }: NotificationRow): string =>
  [type, sender_id, server_id ?? meta_data?.server_id].join(' ');

/** Returns a function that shows a toast for each new notification, once. */
export function notificationAnnouncer(now = Date.now) {
  let earlierIds: ReadonlySet<string> = new Set();
  /**
   * The announced contents, with their time. The same notifications arrive again after signing out and in.
   */
  const announcedAt = new Map<string, number>();
  /** Notifications that wait for the name of their sender. */
  const waiting = new Map<string, ReturnType<typeof setTimeout>>();

  return ({ notifications, users }: Pick<CacheSnapshot, 'notifications' | 'users'>): void => {
    const ids = new Set(notifications.map(({ id }) => id));
    for (const [id, timer] of waiting) {
      if (ids.has(id)) continue;
      clearTimeout(timer);
      waiting.delete(id);
    }
    for (const [content, time] of announcedAt)
      if (now() - time > REPEAT_INTERVAL_MS) announcedAt.delete(content);
    for (const notification of notifications) {
      const { id, sender_id, created_at } = notification;
      const isNew = !earlierIds.has(id) && now() - Date.parse(created_at) <= FRESH_MS;
      if (!isNew && !waiting.has(id)) continue;
      const content = contentOf(notification);
      if (announcedAt.has(content)) continue;
      const name = users.find((user) => user.id === sender_id)?.username;
      const announceNow = () => {
        clearTimeout(waiting.get(id));
        waiting.delete(id);
        announcedAt.set(content, now());
        showNotificationToast(notification, name);
      };
      if (name) announceNow();
      else if (isNew) waiting.set(id, setTimeout(announceNow, NAME_MS));
    }
    earlierIds = ids;
  };
}
