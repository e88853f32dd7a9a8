import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { Avatar } from '../../ui/Avatar';
import type { PortraitProps } from '../../ui/Portrait';
import { nameOf, pictureOf, type UserIdentity } from './user-picture';

/** Stands for somebody of whom no name is known. */
const NOBODY = 'U';

type Props = UserIdentity & Pick<PortraitProps, 'size' | 'state' | 'className'>;

/** The picture of a user of the application, or a letter until there is one. */
export function UserAvatar({ userId, username, email, ...look }: Props) {
  const who = { userId, username, email };
  const picture = useSupabaseCacheStore(({ snapshot }) => pictureOf(who, snapshot));
  const name = useSupabaseCacheStore(({ snapshot }) => nameOf(who, snapshot.user));
  return <Avatar {...look} picture={picture} name={name ?? NOBODY} />;
}
