import { compareVersions, parseVersion } from '../../../lib/versions';
import type { ReleaseManifest } from './release-manifest';

const hasNumber = (version: string): boolean => parseVersion(version).numbers.length > 0;

/** Whether the release notes open automatically, given the version whose notes the user read last. */
export function shouldShowReleaseModal(
  { metadata: { showOnFirstLaunch, version } }: ReleaseManifest,
  lastSeenVersion: string | undefined,
): boolean {
  if (!showOnFirstLaunch || !version) return false;
  if (!lastSeenVersion) return true;
  if (!hasNumber(version) || !hasNumber(lastSeenVersion)) return version !== lastSeenVersion;
  return compareVersions(version, lastSeenVersion) > 0;
}
