import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { Avatar } from '../../ui/Avatar';
import type { PortraitProps } from '../../ui/Portrait';
import { nameOf, pictureOf, type UserIdentity } from './user-picture';

/** The letter for a user without a known name. */
const NOBODY = 'U';

type Props = UserIdentity & Pick<PortraitProps, 'size' | 'state' | 'className'>;

/** The picture of a user, or a letter until it has loaded. */
export function UserAvatar({ userId, username, email, ...look }: Props) {
  const who = { userId, username, email };
  const picture = useSupabaseCacheStore(({ snapshot }) => pictureOf(who, snapshot));
  const name = useSupabaseCacheStore(({ snapshot }) => nameOf(who, snapshot.user));
  return <Avatar {...look} picture={picture} name={name ?? NOBODY} />;
}
