import type { CacheSnapshot } from '#shared/types/backend-rows';

/** Any known data of a user. If it is empty, the signed-in user is meant. */
export interface UserIdentity {
  readonly userId?: string;
  readonly username?: string;
  readonly email?: string;
}

const plain = (text: string | null | undefined): string => text?.trim().toLowerCase() ?? '';

/** Undefined until the picture has loaded; null if the user has none. */
export function pictureOf(
  { userId, username, email }: UserIdentity,
  { user, users }: Pick<CacheSnapshot, 'user' | 'users'>,
): string | null | undefined {
  if (userId) {
    return userId === user?.id ? user.profile_icon : users.find(({ id }) => id === userId)?.profile_icon;
  }
  const [name, mail] = [plain(username), plain(email)];
  if (!name && !mail) return user?.profile_icon;
  if ((name && name === plain(user?.username)) || (mail && mail === plain(user?.email)))
    return user?.profile_icon;
  return name ? users.find((other) => plain(other.username) === name)?.profile_icon : undefined;
}

/** The name whose first letter replaces a missing picture. */
export function nameOf(
  { userId, username, email }: UserIdentity,
  user: CacheSnapshot['user'],
): string | undefined {
  if (username?.trim()) return username;
  const isSignedInUser = userId ? userId === user?.id : !email || plain(email) === plain(user?.email);
  return (isSignedInUser ? user?.username || email || user?.email : email) || undefined;
}
