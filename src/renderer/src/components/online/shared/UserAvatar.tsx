import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { Avatar } from '../../ui/Avatar';
import type { PortraitProps } from '../../ui/Portrait';
import { nameOf, pictureOf, type UserIdentity } from './user-picture';

/** The letter for a user without a known name. */
const UNKNOWN_NAME = 'U';

type Props = UserIdentity & Pick<PortraitProps, 'size' | 'state' | 'className'>;

/** The picture of a user, or a letter until it has loaded. */
export function UserAvatar({ userId, username, email, ...look }: Props) {
  const identity = { userId, username, email };
  const picture = useSupabaseCacheStore(({ snapshot }) => pictureOf(identity, snapshot));
  const name = useSupabaseCacheStore(({ snapshot }) => nameOf(identity, snapshot.user));
  return <Avatar {...look} picture={picture} name={name ?? UNKNOWN_NAME} />;
}
