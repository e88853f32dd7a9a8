/*
 * Checks the friend list, the notification list and the toasts against hand-made rows. The toast
 * library and the translations are mocked: a translated text becomes an object with its key and
 * values, so a test can read the sender straight from the first argument of a toast. Tests of the
 * announcer pass several snapshots to the same instance, because its result depends on what
 * earlier calls contained. Fake timers replace the wait for a sender's name.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { CachedUserEntry, NotificationRow, PresenceStatus } from '#shared/types/backend-rows';
import { t } from '../../../locales/i18n';
import { notificationAnnouncer } from './announce-notifications';
import { friendEntries } from './friend-entries';
import { notificationItems } from './notification-items';

/**
 * Hoisted, because Vitest moves `vi.mock` above the imports, and the factory would otherwise reach
 * `info` before it is initialised.
 */
const info = vi.hoisted(() => vi.fn());
vi.mock('sonner', () => ({ toast: { info } }));
vi.mock('../../../locales/i18n', () => ({
  t: vi.fn((key: string, values?: object) => ({ key, ...values })),
}));

const UNKNOWN = { key: 'common:unknown' };

/**
 * The name defaults to the id in capitals, so 'ann' becomes 'ANN'. An explicit null stays null and
 * gives a profile without a name.
 */
const person = (id: string, status: PresenceStatus = 'offline', username: string | null = id.toUpperCase()) =>
  ({ id, username, status }) satisfies CachedUserEntry;
const user = { ...person('me'), email: null, profile_icon: null, equipped_variants: null };
const me = { ...user, mojang_uuid: null, mojang_xuid: null, pinned_servers: null };

it('lists each friend once, online friends first', () => {
  // Bob appears in both directions but must be listed once, and the empty id must disappear. Cleo
  // has no profile at all, while dan has one without a name.
  const pairs = [
    ['me', 'ann'],
    ['bob', 'me'],
    ['me', 'cleo'],
    ['me', 'bob'],
    ['me', ''],
    ['dan', 'me'],
  ] as const;
  const friends = pairs.map(([requester_user, receiver_user]) => ({ requester_user, receiver_user }));
  const users = [person('ann'), person('bob', 'online'), person('dan', 'online', null)];
  expect(friendEntries({ user: me, friends, users })).toEqual([
    { id: 'bob', username: 'BOB', status: 'online' },
    { id: 'dan', username: UNKNOWN, status: 'online' },
    { id: 'ann', username: 'ANN', status: 'offline' },
    { id: 'cleo', username: UNKNOWN, isLoading: true },
  ]);
  // The slice keeps only bob's pair. His cached profile says online, but out of reach the entry
  // must have no status.
  expect(friendEntries({ user: me, friends: friends.slice(1, 2), users, isOutOfReach: true })).toEqual([
    { id: 'bob', username: 'BOB' },
  ]);
  expect(friendEntries({ friends, users })).toEqual([]);
});

const notification = (id: string, fields: Partial<NotificationRow> = {}): NotificationRow => ({
  id,
  type: 'friends',
  sender_id: 'ann',
  receiver_id: 'me',
  created_at: new Date().toISOString(),
  ...fields,
});

it('shows an unknown type of notification without answers', () => {
  const rows = [' friends ', 'gift', ''].map((type, index) =>
    notification(String(index), { type: type as NotificationRow['type'] }),
  );
  const items = notificationItems({ notifications: rows, users: [] });
  expect(items.map(({ type, sender }) => [type, sender])).toEqual([
    ['friends', UNKNOWN],
    ['other', UNKNOWN],
    ['other', UNKNOWN],
  ]);
});

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  info.mockClear();
});
const announced = () => info.mock.calls.map(([text]) => text.sender);

it('announces a new notification once, with the name that arrives later', () => {
  const announce = notificationAnnouncer();
  // 31 seconds is just past the 30 seconds in which a notification counts as fresh.
  const old = notification('old', { created_at: new Date(Date.now() - 31_000).toISOString() });
  const fresh = notification('fresh');
  announce({ notifications: [old, fresh], users: [] });
  expect(announced()).toEqual([]);
  announce({ notifications: [old, fresh], users: [person('ann')] });
  announce({ notifications: [], users: [] }); // the user signs out
  // The empty snapshot made the announcer forget the ids, so 'fresh' looks new again. Only its
  // remembered content prevents a second toast.
  announce({ notifications: [old, fresh], users: [person('ann')] });
  vi.runAllTimers();
  expect(announced()).toEqual(['ANN']);
});

it('announces a request only once even if it is sent again, and shows one toast at a time', () => {
  const announce = notificationAnnouncer();
  const users = [person('ann'), person('bob')];
  // The ids differ, but type, sender and server are the same, so 19 of the 20 count as repeats.
  for (let id = 0; id < 20; id++) announce({ notifications: [notification(`${id}`)], users });
  announce({ notifications: [notification('b', { sender_id: 'bob' })], users });
  expect(announced()).toEqual(['ANN', 'BOB']);
  expect(new Set(info.mock.calls.map(([, options]) => options.id)).size).toBe(1);
});

it('announces a sender without a name after a while, but no withdrawn request', () => {
  const announce = notificationAnnouncer();
  announce({ notifications: [notification('a'), notification('b')], users: [] });
  // The missing 'b' has its timer cleared, while the timer of 'a' keeps running and leads to the
  // only toast.
  announce({ notifications: [notification('a')], users: [] });
  vi.runAllTimers();
  expect(announced()).toEqual([t('dashboard:friendsSidebar.someone')]);
});
