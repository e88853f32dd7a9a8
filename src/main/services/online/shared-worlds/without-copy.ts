import { messageOf } from '#node/errors';
import { FailureError, knownFailureOf } from '#node/failure';
import { type Candidate, claimRole, releaseRole } from './role';

const CLAIM_MS = 15_000;
/** How late a deletion without an answer may still happen. Others would play in vain until then. */
export const LATE_MS = 10 * 60_000;

/** Worlds whose host this computer is without a copy, since it deletes them. */
const ending = new Set<string>();
export const isBeingEnded = (cloudServerId: string): boolean => ending.has(cloudServerId);

/** Ends a group whose world is not on this computer. Fails while a member hosts it, and no member can host it meanwhile. */
export async function endWithoutCopy(
  world: Candidate,
  end: (confirm: () => Promise<void>) => Promise<void>,
): Promise<void> {
  const { cloudServerId } = world;
  const hold = async () => {
    const claim = await claimRole(world, 'deleting', AbortSignal.timeout(CLAIM_MS));
    if (claim.is === 'refused') {
      throw new FailureError(claim.isGone ? 'notSharedWithYou' : 'hostedElsewhere');
    }
    if (claim.is === 'unknown') throw claim.error;
  };
  const release = async () => {
    ending.delete(cloudServerId);
    await releaseRole(world).catch((error) =>
      console.error('[Shared worlds] The role of the host is not given back:', messageOf(error)),
    );
  };
  ending.add(cloudServerId);
  try {
    await hold();
    await end(hold);
    ending.delete(cloudServerId);
  } catch (error) {
    if (knownFailureOf(error)?.code === 'unlinkUnanswered') setTimeout(release, LATE_MS).unref();
    else await release();
    throw error;
  }
}
