import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { Head } from '../../ui/Head';
import type { PortraitProps } from '../../ui/Portrait';
import { pictureOf } from '../shared/user-picture';

type Props = { readonly userId: string } & Omit<PortraitProps, 'picture'>;

/**
 * The picture of a member. Without one, it is a Minecraft head, because members of a shared world are
 * players.
 */
export function MemberFace({ userId, ...look }: Props) {
  const picture = useSupabaseCacheStore(({ snapshot }) => pictureOf({ userId }, snapshot));
  return <Head {...look} picture={picture} />;
}
