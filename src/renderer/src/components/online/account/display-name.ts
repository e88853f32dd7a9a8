import type { CacheUser } from '#shared/types/backend-rows';

/** A user without a name is shown with their e-mail address. */
export const displayName = ({ username, email }: CacheUser): string | undefined =>
  username || email?.split('@')[0] || undefined;
