/*
 * Checks the rules for a new server's content by applying configuration changes one after another
 * and comparing what is then listed. The helpers build catalogue entries with predictable ids, run
 * each change through changeWizardConfig, and reduce the result to short "source project version"
 * texts. Several tests reassign one configuration, so the order of their steps matters: each
 * expectation depends on the additions before it.
 */
import { expect, it, test } from 'vitest';
import { changeWizardConfig, getInitialServerConfig } from '#shared/rules/wizard-config';
import type { ServerType } from '#shared/types/server-record';
import type { WizardConfig } from '#shared/types/wizard-config';
import type { ContentToAdd } from '../../../content/search/dependencies';
import {
  addedTo,
  addingContent,
  missingDependencies,
  proposedGameVersion,
  removingChoice,
  removingContent,
  wizardSearchLoader,
} from './wizard-content';

/**
 * Derives the fields from the project id, so 'Gears' gets version 'Gears-1', slug 'gears' and file
 * 'Gears.jar'. Different ids therefore never clash by accident, and a test overrides just the
 * field it is about.
 */
const content = (projectId: string, more: Partial<ContentToAdd> = {}): ContentToAdd => ({
  source: 'modrinth',
  projectId,
  versionId: `${projectId}-1`,
  name: projectId,
  slug: projectId.toLowerCase(),
  fileName: `${projectId}.jar`,
  gameVersion: '1.21.1',
  gameVersions: ['1.21.1'],
  loader: 'fabric',
  ...more,
});
/**
 * The version is ten times the id, so project 8 is listed as "curseforge 8 80". Both ids must be
 * numeric text, because the rows store them as numbers.
 */
const fromCurseForge = (id: number, slug: string) =>
  content(String(id), { source: 'curseforge', versionId: String(id * 10), slug });

const start = (serverType: ServerType): WizardConfig =>
  changeWizardConfig(getInitialServerConfig('/servers'), { serverType });
/**
 * The change is computed from the same configuration it is applied to, as addingContent returns
 * whole lists and not single rows.
 */
const add = (config: WizardConfig, chosen: ContentToAdd, needed: readonly ContentToAdd[] = []) =>
  changeWizardConfig(config, addingContent(config, chosen, needed));
/**
 * Modrinth entries come first, whatever the order of addition, because addedTo joins the two lists
 * in that order.
 */
const namesIn = (config: WizardConfig) =>
  addedTo(config).map(({ source, projectId, versionId }) => `${source} ${projectId} ${versionId}`);

it('adds a mod with its dependencies, but keeps the versions that the user chose', () => {
  let config = add(start('fabric'), content('Gears', { versionId: 'old' }));
  // Gears is now only a dependency and is already listed, so its 'new' version is ignored and
  // 'old' stays. Cogs is not listed and is added after Mill.
  config = add(config, content('Mill'), [content('Cogs'), content('Gears', { versionId: 'new' })]);
  expect(namesIn(config)).toEqual(['modrinth Gears old', 'modrinth Mill Mill-1', 'modrinth Cogs Cogs-1']);
  // A new choice replaces the project's earlier file.
  config = add(config, content('Gears', { versionId: 'new' }));
  // Gears moves to the end: the old row is removed before the new one is appended.
  expect(namesIn(config)).toEqual(['modrinth Mill Mill-1', 'modrinth Cogs Cogs-1', 'modrinth Gears new']);
});

it('refuses a file with the name of a file from another project', () => {
  const config = add(start('fabric'), content('Gears', { fileName: 'mod.jar' }));
  // The message keeps the spelling of the file being added, 'Mod.jar', although the comparison
  // ignores case and the listed file is 'mod.jar'.
  const clash = (name: string) => ({
    failure: { code: 'fileNameTaken', values: { name, file: 'Mod.jar', other: 'Gears' } },
  });
  const mill = content('Mill', { fileName: 'Mod.jar' });
  expect(() => add(config, mill)).toThrow(expect.objectContaining(clash('Mill')));
  // The same clash is found when the file comes in as a dependency, and the failure then names
  // Mill, not the chosen Cogs.
  expect(() => add(config, content('Cogs'), [mill])).toThrow(expect.objectContaining(clash('Mill')));
  // The same file name is allowed within one project, since its earlier row is gone before the
  // names are compared.
  expect(namesIn(add(config, content('Gears', { fileName: 'mod.jar', versionId: 'new' })))).toHaveLength(1);
});

it('never adds the same mod from both catalogues', () => {
  let config = add(start('forge'), fromCurseForge(7, 'Deep-Caves'));
  // The ids 7 and 'Caves' have nothing in common. The slugs match apart from case, so the Modrinth
  // choice replaces the CurseForge row.
  config = add(config, content('Caves', { slug: 'deep-caves' }));
  expect(namesIn(config)).toEqual(['modrinth Caves Caves-1']);
  // As a dependency, project 7 gives way to the listed Caves with the same slug, so just project 8
  // is added.
  config = add(config, fromCurseForge(8, 'ships'), [fromCurseForge(7, 'deep-caves')]);
  expect(namesIn(config)).toEqual(['modrinth Caves Caves-1', 'curseforge 8 80']);
  config = changeWizardConfig(config, removingContent(config, { source: 'curseforge', projectId: '8' }));
  expect(namesIn(config)).toEqual(['modrinth Caves Caves-1']);
  // Without a slug, the two projects cannot be recognised as the same.
  config = add(add(config, fromCurseForge(9, '')), content('Other', { slug: '' }));
  // Caves, project 9 and Other: two empty slugs do not count as a match.
  expect(namesIn(config)).toHaveLength(3);
});

it('removes Floodgate together with Geyser, but not the reverse', () => {
  const config = add(start('fabric'), content('Geyser'), [content('Floodgate'), content('Lamps')]);
  // Each call starts from the same full configuration, so the two removals do not affect each
  // other.
  const without = (projectId: string) =>
    namesIn(changeWizardConfig(config, removingChoice(config, { source: 'modrinth', projectId })));
  expect(without('Geyser')).toEqual(['modrinth Lamps Lamps-1']);
  expect(without('Floodgate')).toEqual(['modrinth Geyser Geyser-1', 'modrinth Lamps Lamps-1']);
});

// Floodgate is left out on Paper, where it is installed separately, but is an ordinary dependency
// on Fabric.
test.each([
  ['paper', ['Vault']],
  ['fabric', ['Vault', 'Floodgate']],
] as const)('a new %s server still needs the dependencies %j', (serverType, expected) => {
  const needed = missingDependencies(start(serverType), [content('Vault'), content('Floodgate')]);
  expect(needed.map(({ name }) => name)).toEqual(expected);
});

test.each<[Partial<WizardConfig>, string]>([
  [{ serverType: 'neoforge' }, 'neoforge'],
  [{ serverType: 'fabric', loaderType: 'quilt' }, 'quilt'],
  [{ serverType: 'paper' }, 'paper'],
  [{ serverType: 'vanilla' }, 'fabric'],
])('content for %j must support %s', (change, loader) => {
  // The change is spread over the configuration directly, so that the loader depends on exactly
  // these fields and not on what changeWizardConfig would adjust.
  expect(wizardSearchLoader({ ...start('vanilla'), ...change })).toBe(loader);
});

it('proposes the newest version that all content supports', () => {
  let config = start('fabric');
  expect(proposedGameVersion(config)).toBeUndefined();
  config = add(config, content('A', { gameVersions: ['1.20.1', '1.21.10', '1.21.8'] }));
  // Versions are compared by number: as text, '1.21.8' would sort after '1.21.10'.
  expect(proposedGameVersion(config)).toBe('1.21.10');
  config = add(config, content('B', { gameVersions: ['1.21.8', '1.20.1'] }));
  // B does not support 1.21.10, so the newest version common to A and B is 1.21.8.
  expect(proposedGameVersion(config)).toBe('1.21.8');
  // Only a version that the user has chosen is fixed.
  const settled = { ...config, selectedMinecraftVersion: '1.20.1' };
  expect(proposedGameVersion(settled)).toBe('1.21.8');
  expect(proposedGameVersion(settled, '1.20.1')).toBe('1.20.1');
  // The version chosen by hand counts only while it is still the selected one. Here 1.21.10
  // differs from the selected 1.20.1, so the proposal falls back to the content.
  expect(proposedGameVersion(settled, '1.21.10')).toBe('1.21.8');
});
