import { expect, it, test } from 'vitest';
import { changeWizardConfig, getInitialServerConfig } from '#shared/rules/wizard-config';
import type { ServerType } from '#shared/types/server-record';
import type { WizardConfig } from '#shared/types/wizard-config';
import type { ContentToAdd } from '../../../content/search/needed-content';
import {
  addedTo,
  addingContent,
  proposedGameVersion,
  removingContent,
  stillNeeded,
  wizardSearchLoader,
} from './wizard-content';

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
const fromCurseForge = (id: number, slug: string) =>
  content(String(id), { source: 'curseforge', versionId: String(id * 10), slug });

const start = (serverType: ServerType): WizardConfig =>
  changeWizardConfig(getInitialServerConfig('/servers'), { serverType });
const add = (config: WizardConfig, chosen: ContentToAdd, needed: readonly ContentToAdd[] = []) =>
  changeWizardConfig(config, addingContent(config, chosen, needed));
const namesIn = (config: WizardConfig) =>
  addedTo(config).map(({ source, projectId, versionId }) => `${source} ${projectId} ${versionId}`);

it('adds a mod with what it needs, and leaves alone what the user has chosen already', () => {
  let config = add(start('fabric'), content('Gears', { versionId: 'old' }));
  config = add(config, content('Mill'), [content('Cogs'), content('Gears', { versionId: 'new' })]);
  expect(namesIn(config)).toEqual(['modrinth Gears old', 'modrinth Mill Mill-1', 'modrinth Cogs Cogs-1']);
  // A new choice replaces the project's earlier file.
  config = add(config, content('Gears', { versionId: 'new' }));
  expect(namesIn(config)).toEqual(['modrinth Mill Mill-1', 'modrinth Cogs Cogs-1', 'modrinth Gears new']);
});

it('never has the same mod from both catalogues', () => {
  let config = add(start('forge'), fromCurseForge(7, 'Deep-Caves'));
  config = add(config, content('Caves', { slug: 'deep-caves' }));
  expect(namesIn(config)).toEqual(['modrinth Caves Caves-1']);
  config = add(config, fromCurseForge(8, 'ships'), [fromCurseForge(7, 'deep-caves')]);
  expect(namesIn(config)).toEqual(['modrinth Caves Caves-1', 'curseforge 8 80']);
  config = changeWizardConfig(config, removingContent(config, { source: 'curseforge', projectId: '8' }));
  expect(namesIn(config)).toEqual(['modrinth Caves Caves-1']);
  // Without a slug, the two projects cannot be recognised as the same.
  config = add(add(config, fromCurseForge(9, '')), content('Other', { slug: '' }));
  expect(namesIn(config)).toHaveLength(3);
});

test.each([
  ['paper', ['Vault']],
  ['fabric', ['Vault', 'Floodgate']],
] as const)('for %s, %j are needed', (serverType, expected) => {
  const needed = stillNeeded(start(serverType), [content('Vault'), content('Floodgate')]);
  expect(needed.map(({ name }) => name)).toEqual(expected);
});

test.each<[Partial<WizardConfig>, string]>([
  [{ serverType: 'neoforge' }, 'neoforge'],
  [{ serverType: 'fabric', loaderType: 'quilt' }, 'quilt'],
  [{ serverType: 'paper' }, 'paper'],
  [{ serverType: 'vanilla' }, 'fabric'],
])('what is added for %j runs on %s', (change, loader) => {
  expect(wizardSearchLoader({ ...start('vanilla'), ...change })).toBe(loader);
});

it('proposes the newest version with which everything goes', () => {
  let config = start('fabric');
  expect(proposedGameVersion(config)).toBeUndefined();
  config = add(config, content('A', { gameVersions: ['1.20.1', '1.21.10', '1.21.8'] }));
  expect(proposedGameVersion(config)).toBe('1.21.10');
  config = add(config, content('B', { gameVersions: ['1.21.8', '1.20.1'] }));
  expect(proposedGameVersion(config)).toBe('1.21.8');
  // Only a version that the user has chosen is fixed.
  const settled = { ...config, selectedMinecraftVersion: '1.20.1' };
  expect(proposedGameVersion(settled)).toBe('1.21.8');
  expect(proposedGameVersion(settled, '1.20.1')).toBe('1.20.1');
  expect(proposedGameVersion(settled, '1.21.10')).toBe('1.21.8');
});
