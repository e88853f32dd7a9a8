import { compareVersions, parseVersion } from '../../../lib/versions';
import type { ReleaseManifest } from './release-manifest';

const hasNumber = (version: string): boolean => parseVersion(version).numbers.length > 0;

/** Whether the notes open by themselves for somebody who has read those of another version, or none. */
export function shouldShowReleaseModal(
  { metadata: { showOnFirstLaunch, version } }: ReleaseManifest,
  lastSeenVersion: string | undefined,
): boolean {
  if (!showOnFirstLaunch || !version) return false;
  if (!lastSeenVersion) return true;
  if (!hasNumber(version) || !hasNumber(lastSeenVersion)) return version !== lastSeenVersion;
  return compareVersions(version, lastSeenVersion) > 0;
}
