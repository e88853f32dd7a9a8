import type { CacheUser } from '#shared/types/backend-rows';

/** Whoever has chosen no name yet goes by their mail address. */
export const displayName = ({ username, email }: CacheUser): string | undefined =>
  username || email?.split('@')[0] || undefined;
