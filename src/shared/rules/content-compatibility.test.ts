/*
 * Checks version matching from the bottom up: first the comparison of two versions and the
 * filtering of tags, then the predicate for a new server's content and the lookup in a list, which
 * both build on that comparison.
 */
import { expect, test } from 'vitest';
import type { WizardConfig } from '../types/wizard-config';
import {
  filterSemverMcTags,
  mcVersionStringsCompatible,
  resolveMinecraftIdToProviderVersionList,
  versionsAllowedBy,
} from './content-compatibility';
import { getInitialServerConfig } from './wizard-config';

// Every number of the server's version must equal the one at its place in the candidate: 1.21 asks
// for 1 and 21 only, while 1.21.4 also asks for a 4 that 1.21 lacks. An empty string is accepted
// before any parsing; "latest" yields no numbers and fails.
test.each([
  ['1.21', '1.21.4', true],
  ['1.21.4', '1.21', false],
  ['1.21.4', '1.21.3', false],
  ['1.21.4', '1.21.04', true],
  ['1.26.1', '26.1.5', true],
  ['26.1.5', '1.26.1', false],
  ['1.20.1-pre1', '1.20.1', true],
  ['', '1.20', true],
  ['latest', '1.20', false],
  ['1.2', '1.20', false],
])('a server of %j accepts content for %j: %s', (locked, candidate, fits) => {
  expect(mcVersionStringsCompatible(locked, candidate)).toBe(fits);
});

test('finds the versions among other tags', () => {
  expect(filterSemverMcTags([' 1.21.1', 'Fabric', '24w14a', null, '1.21.1', '26.1'])).toEqual([
    '1.21.1',
    '26.1',
  ]);
});

const mod = (name: string, supportedMcVersions: readonly string[], mcVersion?: string) => ({
  id: name,
  name,
  fileName: `${name}.jar`,
  supportedMcVersions,
  mcVersion,
});

// Geyser's tag 1.21.4 would leave no version in common with 1.20.1, so the second row passes only
// because Geyser is skipped. 1.20 stays in the lists since a tag and a version may match in either
// direction.
test.each<[string, Partial<WizardConfig>, string[]]>([
  ['nothing was added', {}, ['1.21.4', '1.21', '1.20.4', '1.20.1', '1.20']],
  [
    'one mod is for 1.20.1, and Geyser is found anew',
    { additionalMods: [mod('a', [], '1.20.1'), mod('geyser', ['1.21.4'])] },
    ['1.20.1', '1.20'],
  ],
  [
    'two mods have one version in common',
    { additionalMods: [mod('a', ['1.20.1', '1.21.4']), mod('b', ['1.21.4', 'fabric'])] },
    ['1.21.4', '1.21'],
  ],
  [
    'the pack is for one version',
    { modpackProjectId: 'p', modpackSupportedMcVersions: ['1.20.4'] },
    ['1.20.4', '1.20'],
  ],
  [
    'the pack comes from a file that tells its version only',
    { modpackPath: '/p.zip', selectedMinecraftVersion: '1.20.1' },
    ['1.20.1', '1.20'],
  ],
])('where %s, these versions can be chosen', (_case, choices, versions) => {
  const allows = versionsAllowedBy({ ...getInitialServerConfig(), ...choices });
  expect(['1.21.4', '1.21', '1.20.4', '1.20.1', '1.20'].filter(allows)).toEqual(versions);
});

test.each([
  ['1.21.1', '1.21.1'],
  ['1.21', '1.21.4'],
  ['1.21.2', undefined],
  ['1.26.1', '26.1.1'],
])('finds %s in a list as %s', (wanted, found) => {
  // In ascending order, so the first match for 1.21 would be 1.21.1; only sorting gives 1.21.4.
  const listed = ['1.20.6', '1.21.1', '1.21.4', '26.1.1'];
  expect(resolveMinecraftIdToProviderVersionList(wanted, listed)).toBe(found);
});
