import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { Head } from '../../ui/Head';
import type { PortraitProps } from '../../ui/Portrait';
import { pictureOf } from '../shared/user-picture';

type Props = { readonly userId: string } & Omit<PortraitProps, 'picture'>;

/** Members of a shared world are players: without a picture they have a player's head. */
export function MemberFace({ userId, ...look }: Props) {
  const picture = useSupabaseCacheStore(({ snapshot }) => pictureOf({ userId }, snapshot));
  return <Head {...look} picture={picture} />;
}
