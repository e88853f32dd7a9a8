import { expect, test } from 'vitest';
import { getInitialServerConfig } from '#shared/rules/wizard-config';
import type { WizardConfig } from '#shared/types/wizard-config';
import { findVersionConflict } from './version-conflict';

const modrinth = (name: string, ...versions: readonly string[]) => ({
  id: name,
  projectId: name,
  name,
  versionId: name,
  fileName: `${name}.jar`,
  fileUrl: '',
  mcVersion: versions[0] ?? '',
  supportedMcVersions: versions,
  loader: 'fabric',
});
const curseForge = (modName: string, mcVersion: string) => ({
  source: 'curseforge' as const,
  projectId: 7,
  fileID: 70,
  slug: modName,
  modName,
  fileName: `${modName}.jar`,
  mcVersion,
  loader: 'fabric',
  projectType: 'mod' as const,
});

test.each<[string, Partial<WizardConfig>, ReturnType<typeof findVersionConflict>]>([
  ['nothing was added', {}, undefined],
  [
    'they share a version',
    { additionalMods: [modrinth('A', '1.20.1', '1.21.1'), modrinth('B', '1.20.1')] },
    undefined,
  ],
  [
    'one is for all of a line',
    { additionalMods: [modrinth('A', '1.21'), modrinth('B', '1.21.4')] },
    undefined,
  ],
  ['one says nothing of versions', { additionalMods: [modrinth('A'), modrinth('B', '1.21.4')] }, undefined],
  [
    'two exclude each other',
    { additionalMods: [modrinth('A', '1.20.1'), modrinth('B', '1.21.1')] },
    { version: '1.21.1', isOfWorld: false, fitting: ['B'], others: ['A'] },
  ],
  [
    'one of the other catalogue is too new for the rest',
    {
      additionalMods: [modrinth('A', '1.20.1'), modrinth('B', '1.20.1', '1.20.2')],
      curseForgeAdditionalMods: [curseForge('C', '1.21.1')],
    },
    { version: '1.20.1', isOfWorld: false, fitting: ['A', 'B'], others: ['C'] },
  ],
  [
    'a world comes from a version that one does not run',
    {
      importedWorld: true,
      selectedMinecraftVersion: '1.21.4',
      additionalMods: [modrinth('A', '1.20.1'), modrinth('B', '1.20.1', '1.21.4')],
    },
    { version: '1.21.4', isOfWorld: true, fitting: ['B'], others: ['A'] },
  ],
])('where %s', (_case, change, conflict) => {
  expect(findVersionConflict({ ...getInitialServerConfig(), serverType: 'fabric', ...change })).toEqual(
    conflict,
  );
});
