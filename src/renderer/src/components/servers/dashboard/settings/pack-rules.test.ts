/*
 * Checks the rules for resource packs at their limits.
 */
import { expect, it } from 'vitest';
import { formatBytes, packFileProblem, percentOf } from './pack-rules';

// 262,144,000 bytes are exactly 250 MiB and still allowed. One byte below 1 GiB is shown as "1024
// MiB", because the unit is chosen before rounding.
it('refuses files that cannot be a resource pack, and formats their size', () => {
  const problemOf = (name: string, size: number) => packFileProblem({ name, size });
  expect(problemOf('Pack.ZIP', 262_144_000)).toBeUndefined();
  expect(problemOf('pack.zip', 262_144_001)).toBe('resourcePackDialog.fileTooLarge');
  expect(problemOf('pack.rar', 1)).toBe('resourcePackDialog.onlyZip');
  expect([0, 1024, 262_144_000, 1_073_741_823, 1.5 * 1024 ** 3].map(formatBytes)).toEqual([
    '0 B',
    '1.0 KiB',
    '250 MiB',
    '1024 MiB',
    '1.5 GiB',
  ]);
  // 12.5 rounds to 13, and 112.5 is capped at 100.
  expect(
    [
      [0, 0],
      [1, 8],
      [9, 8],
    ].map(([loaded = 0, total = 0]) => percentOf({ loaded, total })),
  ).toEqual([0, 13, 100]);
});
