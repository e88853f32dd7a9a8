/*
 * Checks the two decisions of the notice rules, whether a banner is shown and whether terms need
 * acceptance, along with the version matching that both use. The tables change one record that
 * passes every condition, so a result of false comes from the named change alone.
 */
import { expect, it } from 'vitest';
import {
  type AppBanner,
  isBannerTargeted,
  isInVersionRange,
  isPolicyUpdateTargeted,
  type PolicyUpdate,
} from './notice-rules';

// The version is coerced to 0.11.3 before it is compared, so the beta counts as its release. That
// is why "^0.11.1" matches, while "<0.11.3" and even the exact "0.11.3-beta.1" do not.
it.each([
  ['>=0.11.0', true],
  ['>0.11.3', false],
  ['<=0.11', true],
  ['<0.11.3', false],
  ['^0.11.1', true],
  ['^0.10.0', false],
  ['~0.11.0', true],
  ['0.x', true],
  ['*', true],
  ['0.11', true],
  ['0.10.0 - 0.11.3', true],
  ['>= 0.10 < 0.11.3 || 1.x', false],
  ['1.x || =0.11.3', true],
  ['>=0.11.3-beta.1', true],
  ['>0.11.3-rc', true],
  ['<0.12.0-0', true],
  ['<=0.11.3-rc.2', false],
  ['^0.11.0-alpha+build.7', true],
  ['0.10.0-alpha - 0.12.0-beta', true],
  ['0.11.3-beta.1', false],
  ['nonsense', false],
])('0.11.3-beta.1 is in %s: %s', (range, isIn) =>
  expect(isInVersionRange('0.11.3-beta.1', range)).toBe(isIn),
);

const NOW = new Date('2026-06-01T12:00:00Z');
const TARGET = { version: '0.11.3', platform: 'win32', arch: 'x64', now: NOW };
const BANNER: AppBanner = {
  ...{ id: 'b', title: 'Hi', message: null, type: null, action_label: null, action_url: null },
  ...{ is_active: true, starts_at: null, expires_at: null, non_dismissable: null },
  ...{ target_platforms: null, target_architectures: null, target_version_range: null },
};

// The start is inclusive and the end exclusive: a banner that starts at NOW is shown, one that
// expires at NOW is not. An unreadable date sets no limit, nor does an empty list or a blank
// range.
it.each<[Partial<AppBanner>, boolean]>([
  [{}, true],
  [{ is_active: false }, false],
  [{ starts_at: NOW.toISOString() }, true],
  [{ starts_at: '2026-06-02' }, false],
  [{ expires_at: NOW.toISOString() }, false],
  [{ expires_at: 'some day' }, true],
  [{ target_platforms: [] }, true],
  [{ target_platforms: ['macOS', 'Windows'] }, true],
  [{ target_platforms: ['mac'] }, false],
  [{ target_architectures: ['X64'] }, true],
  [{ target_architectures: ['arm64'] }, false],
  [{ target_version_range: '  ' }, true],
  [{ target_version_range: '>=1' }, false],
  [{ id: 'closed' }, false],
  [{ id: 'closed', non_dismissable: true }, true],
])('shows a banner with %j: %s', (change, isShown) => {
  expect(isBannerTargeted({ ...BANNER, ...change }, TARGET, ['closed'])).toBe(isShown);
});

const POLICY: PolicyUpdate = {
  ...{ id: 'p', title: 'Terms', description: '', items: null, is_active: true },
  ...{ published_at: null, created_at: '2026-05-01T00:00:00.000Z', target_version_range: null },
};

// Installing at the very moment of the terms counts as acceptance, one millisecond earlier does
// not. In the fourth row published_at decides; created_at, in May, would precede the installation.
it.each<[Partial<PolicyUpdate>, string | undefined, boolean]>([
  [{}, undefined, true],
  [{}, '2026-05-01T00:00:00.000Z', false],
  [{}, '2026-04-30T23:59:59.999Z', true],
  [{ published_at: '2026-07-01' }, '2026-06-01', true],
  [{ id: 'agreed' }, undefined, false],
  [{ target_version_range: 'what' }, undefined, false],
])(
  'asks for acceptance of the terms %j after an installation at %s: %s',
  (change, installedAt, isPending) => {
    expect(isPolicyUpdateTargeted({ ...POLICY, ...change }, '0.11.3', installedAt, ['agreed'])).toBe(
      isPending,
    );
  },
);
