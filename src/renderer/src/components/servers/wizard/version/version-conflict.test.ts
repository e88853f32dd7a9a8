/*
 * Runs findVersionConflict over a table of wizard configs and compares the whole result:
 * undefined, or the version with the names on both sides. Each row overrides parts of a Fabric
 * server's initial config, with mods built by two helpers because the two sources describe their
 * files differently.
 */
import { expect, test } from 'vitest';
import { getInitialServerConfig } from '#shared/rules/wizard-config';
import type { WizardConfig } from '#shared/types/wizard-config';
import { findVersionConflict } from './version-conflict';

/**
 * The first version also becomes mcVersion. Without versions, the list of supported ones is empty.
 */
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
/**
 * Has a single mcVersion and no list, and its name is in modName.
 */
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

// With A, B and C, 1.20.1 fits two mods, while 1.20.2 and 1.21.1 fit one each, so the older
// version wins. When A and B fit one version each, the tie goes to the newer 1.21.1.
test.each<[string, Partial<WizardConfig>, ReturnType<typeof findVersionConflict>]>([
  ['nothing was added', {}, undefined],
  [
    'two mods share a version',
    { additionalMods: [modrinth('A', '1.20.1', '1.21.1'), modrinth('B', '1.20.1')] },
    undefined,
  ],
  [
    'one mod names only "1.21", which includes 1.21.4',
    { additionalMods: [modrinth('A', '1.21'), modrinth('B', '1.21.4')] },
    undefined,
  ],
  ['one mod names no versions', { additionalMods: [modrinth('A'), modrinth('B', '1.21.4')] }, undefined],
  [
    'two mods share no version',
    { additionalMods: [modrinth('A', '1.20.1'), modrinth('B', '1.21.1')] },
    { version: '1.21.1', isOfWorld: false, fitting: ['B'], others: ['A'] },
  ],
  [
    'a mod from CurseForge is too new for the others',
    {
      additionalMods: [modrinth('A', '1.20.1'), modrinth('B', '1.20.1', '1.20.2')],
      curseForgeAdditionalMods: [curseForge('C', '1.21.1')],
    },
    { version: '1.20.1', isOfWorld: false, fitting: ['A', 'B'], others: ['C'] },
  ],
  [
    'one mod does not support the version of the imported world',
    {
      importedWorld: true,
      selectedMinecraftVersion: '1.21.4',
      additionalMods: [modrinth('A', '1.20.1'), modrinth('B', '1.20.1', '1.21.4')],
    },
    { version: '1.21.4', isOfWorld: true, fitting: ['B'], others: ['A'] },
  ],
])('knows whether there is a conflict when %s', (_case, change, conflict) => {
  expect(findVersionConflict({ ...getInitialServerConfig(), serverType: 'fabric', ...change })).toEqual(
    conflict,
  );
});
