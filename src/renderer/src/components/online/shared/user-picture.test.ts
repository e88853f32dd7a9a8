/*
 * Checks `pictureOf` and `nameOf` together on one table of identities, because the two can draw on
 * different sources for the same input.
 */
import { expect, it } from 'vitest';
import type { CachedUserEntry, CacheUser } from '#shared/types/backend-rows';
import { nameOf, pictureOf, type UserIdentity } from './user-picture';

const user = { id: 'me', username: 'Mara', email: 'mara@example.org', profile_icon: 'mine' } as CacheUser;
/**
 * The space after Ann matters: ' aNN' finds her only because both names are trimmed and
 * lower-cased. Bob is found, but has no picture.
 */
const users: readonly CachedUserEntry[] = [
  { id: 'ann', username: 'Ann ', profile_icon: 'hers', status: 'online' },
  { id: 'bob', username: 'Bob', status: 'online' },
];

// In the first row the id decides the picture ('mine'), while the given name 'Ann' still wins as
// the name.
it.each<[UserIdentity, picture: string | undefined, name: string | undefined]>([
  [{ userId: 'me', username: 'Ann' }, 'mine', 'Ann'],
  [{ userId: 'me' }, 'mine', 'Mara'],
  [{ userId: 'nobody', username: 'Ann' }, undefined, 'Ann'],
  [{ userId: 'bob' }, undefined, undefined],
  [{ username: ' aNN' }, 'hers', ' aNN'],
  [{ username: 'mara' }, 'mine', 'mara'],
  [{ email: 'MARA@example.org' }, 'mine', 'Mara'],
  [{ email: 'ann@example.org' }, undefined, 'ann@example.org'],
  [{}, 'mine', 'Mara'],
])('%j is shown by the picture %s and the name %s', (who, picture, name) => {
  expect([pictureOf(who, { user, users }), nameOf(who, user)]).toEqual([picture, name]);
});
