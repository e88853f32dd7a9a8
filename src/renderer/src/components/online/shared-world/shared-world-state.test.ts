/*
 * Each table row describes one situation as a partial state, which is laid over a synced world
 * that waits for nobody. The test then checks the status and, as one string, the actions for which
 * no obstacle is reported. This pins down how holder, owner and relation outrank one another
 * across the four functions.
 */
import { describe, expect, it } from 'vitest';
import {
  backupObstacle,
  downloadObstacle,
  type SharedWorldState,
  statusOf,
  uploadObstacle,
} from './shared-world-state';

/**
 * By default isCurrentUser follows isHere, so heldBy(false) is another member. The third argument
 * separates the two: heldBy(false, 'hosting', true) is the same user on another computer, who may
 * still back up.
 */
const heldBy = (isHere: boolean, action = 'hosting', isCurrentUser = isHere) => ({
  id: 'mara',
  isCurrentUser,
  isHere,
  action,
});
/**
 * Changes the status but blocks nothing: with cloud_ahead, download and backup stay possible.
 */
const missing = { code: 'sharedWorldLost', values: { folder: '/media/drive' } } as const;

describe('a shared world', () => {
  it.each<[string, Partial<SharedWorldState>, status: string, mayDo: string]>([
    ['is the same in both places', {}, 'synced', 'upload download backup'],
    ['is newer in the cloud', { relation: 'cloud_ahead' }, 'downloadAvailable', 'download backup'],
    ['is newer here', { relation: 'local_ahead' }, 'uploadAvailable', 'upload backup'],
    [
      'was played on here, and the upload waits',
      { relation: 'local_ahead', uploadWaits: true },
      'uploadAvailable',
      'upload backup',
    ],
    ['was never uploaded', { relation: 'no_cloud_upload' }, 'uploadRequired', 'upload'],
    [
      'was never uploaded by its owner',
      { relation: 'no_cloud_upload', waitsForOwner: true },
      'waitingForHost',
      '',
    ],
    ['is played on here', { holder: heldBy(true) }, 'claimed', 'upload backup'],
    ['is being uploaded from here', { holder: heldBy(true, 'uploading') }, 'claimed', 'backup'],
    [
      "is played on another of the user's computers",
      { holder: heldBy(false, 'hosting', true) },
      'claimed',
      'backup',
    ],
    ['is on a disconnected drive', { relation: 'cloud_ahead', missing }, 'missing', 'download backup'],
    ['is hosted by another member', { holder: heldBy(false) }, 'claimed', ''],
    [
      'is played on before its owner has uploaded it',
      { holder: heldBy(false), waitsForOwner: true },
      'claimed',
      '',
    ],
  ])('%s', (_case, change, status, mayDo) => {
    const worldState: SharedWorldState = { relation: 'synced', waitsForOwner: false, ...change };
    expect(statusOf(worldState)).toBe(status);
    // Obstacles are text keys containing a dot, while the fallback words have none, so the filter
    // keeps just the free actions. For cloud_ahead, the upload yields
    // 'multiHost.toast.downloadRequiredDesc' and is dropped, leaving 'download backup'.
    const free = [
      uploadObstacle(worldState) ?? 'upload',
      downloadObstacle(worldState) ?? 'download',
      backupObstacle(worldState) ?? 'backup',
    ].filter((text) => !text.includes('.'));
    expect(free.join(' ')).toBe(mayDo);
  });
});
