/*
 * Turns cached notification rows into items for display and words them as sentences. Raw types
 * pass through one normaliser, so the wording deals only with the known types and 'other'. Missing
 * or empty server and Minecraft names become undefined, which lets the wording choose its own
 * fallback.
 */
import type { CacheSnapshot, NotificationRow } from '#shared/types/backend-rows';
import type { Lookup } from '../../../locales/keys';
import { nameOrPlaceholder } from './friend-entries';

/** 'other' stands for types that newer versions of the backend may send, and that cannot be answered here. */
type NotificationType = NotificationRow['type'] | 'other';

export interface NotificationItem {
  readonly id: string;
  readonly type: NotificationType;
  readonly senderId: string;
  readonly sender: string;
  readonly serverName?: string;
  readonly minecraftName?: string;
}

/**
 * `satisfies` rejects a misspelt entry at compile time, but not a missing one: a type left out
 * here would be treated as 'other'.
 */
const TYPES: readonly string[] = [
  'friends',
  'server_invites',
  'whitelist_requests',
] satisfies NotificationRow['type'][];

export function normalizeNotificationType(type: string | null | undefined): NotificationType {
  // Trimmed first, so ' friends ' still matches. Null, undefined and an empty string end up as
  // 'other'.
  const plain = type?.trim() ?? '';
  return TYPES.includes(plain) ? (plain as NotificationType) : 'other';
}

export const notificationItems = ({
  notifications,
  users,
}: Pick<CacheSnapshot, 'notifications' | 'users'>): readonly NotificationItem[] =>
  notifications.map(({ id, type, sender_id, _server_name, meta_data }) => ({
    id,
    type: normalizeNotificationType(type),
    senderId: sender_id,
    sender: nameOrPlaceholder(users, sender_id),
    serverName: _server_name || undefined,
    minecraftName: meta_data?.minecraft_username || undefined,
  }));

/** The text of a notification, with the name of its sender. */
export function sentenceOf(
  { type, sender, serverName, minecraftName }: NotificationItem,
  t: Lookup<'dashboard'>,
): string {
  // There is no default case, so that with strict null checks the compiler reports a type that has
  // no sentence yet.
  switch (type) {
    case 'friends':
      return t('friendsSidebar.friendRequestSentBy', { sender });
    case 'server_invites':
      return serverName
        ? t('friendsSidebar.serverInvitedTo', { sender, server: serverName })
        : `${sender} ${t('friendsSidebar.serverInviteSent')}`;
    case 'whitelist_requests':
      return t('friendsSidebar.whitelistRequestDesc', {
        sender,
        mcName: minecraftName ?? t('friendsSidebar.theirMinecraftAccount'),
        serverName: serverName ?? t('friendsSidebar.theirServer'),
      });
    case 'other':
      return sender;
  }
}
