/*
 * Checks when release notes open by themselves, from the shown version, the last one read and the
 * manifest's own switch.
 */
import { expect, it } from 'vitest';
import { shouldShowReleaseModal } from './is-due';
import { releaseManifest } from './release-manifest';

/**
 * Replaces only the two fields that the decision reads.
 */
const manifest = (version: string, showOnFirstLaunch = true) => ({
  ...releaseManifest,
  metadata: { ...releaseManifest.metadata, version, showOnFirstLaunch },
});

// The pair 0.11.10 and 0.11.9 guards against comparing as text, which would put 0.11.10 first.
it.each([
  ['0.11.3', '0.11.2', true],
  ['0.11.3', '0.11.3', false],
  ['0.11.3', '0.12.0', false],
  ['0.11.10', '0.11.9', true],
  ['0.12.0', '0.12.0-beta.1', true],
  ['0.11.3', undefined, true],
  ['0.11.3', 'long ago', true],
])('shows the notes of %s to a user who last read those of %s: %s', (version, lastSeen, isDue) => {
  expect(shouldShowReleaseModal(manifest(version), lastSeen)).toBe(isDue);
});

// A user without a stored version would otherwise see them.
it('never shows notes that must not open automatically', () => {
  expect(shouldShowReleaseModal(manifest('0.11.3', false), undefined)).toBe(false);
});
