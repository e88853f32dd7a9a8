import { messageOf } from '#node/errors';
import { knownFailureOf } from '#node/failure';
import { LATE_DELETION_MS } from './note-rules';
import { claimRole, confirmGranted, releaseRole, type WorldMember } from './role-requests';

/** Worlds for which this computer holds the host role without a copy, to delete them. */
const worldsBeingDeleted = new Set<string>();
export const isBeingEnded = (cloudServerId: string): boolean => worldsBeingDeleted.has(cloudServerId);

/**
 * Ends a group whose world is not on this computer. Throws while a member hosts it, and keeps the host role so that
 * no member can start.
 */
export async function endWithoutCopy(
  world: WorldMember,
  end: (confirm: () => Promise<void>) => Promise<void>,
): Promise<void> {
  const { cloudServerId } = world;
  const takeRole = async () => confirmGranted(await claimRole(world, 'deleting'));
  const release = async () => {
    worldsBeingDeleted.delete(cloudServerId);
    await releaseRole(world).catch((error) =>
      console.error('[Shared worlds] The host role was not released:', messageOf(error)),
    );
  };
  worldsBeingDeleted.add(cloudServerId);
  try {
    await takeRole();
    await end(takeRole);
    worldsBeingDeleted.delete(cloudServerId);
  } catch (error) {
    if (knownFailureOf(error)?.code === 'unlinkUnanswered') setTimeout(release, LATE_DELETION_MS).unref();
    else await release();
    throw error;
  }
}
