/*
 * Checks how choosing, correcting and removing a modpack changes the wizard's configuration, for
 * packs on this computer and from a catalogue. Most tests apply a change to a shared starting
 * configuration and compare only the fields that matter. The catalogue test replaces the host
 * bridge with a fake, while the last test works on the real configuration store.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { changeWizardConfig, choosingServerType, getInitialServerConfig } from '#shared/rules/wizard-config';
import type { ChosenPack } from '#shared/types/contract/content/packs';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { type PackVersion, readPackVersion } from '../../../content/modpacks/pack-versions';
import { changePack } from './change-pack';
import { choosingCataloguePack } from './choosing-catalogue-pack';
import {
  choosingOwnPack,
  correctingLoader,
  correctingVersion,
  hasPackRequirements,
  removingPack,
} from './choosing-pack';

// Removes the fake window, so that a later test does not reach its host bridge.
afterEach(() => vi.unstubAllGlobals());

const start = changeWizardConfig(getInitialServerConfig('/servers'), choosingServerType('modpack'));
/**
 * Names neither a loader nor a game version, so a test states exactly what the pack tells.
 */
const pack = (tells: Partial<ChosenPack>): ChosenPack => ({
  path: '/Caves.zip',
  name: 'Caves',
  duplicateDir: false,
  ...tells,
});

// A title wins over the file's name, and Forge's "47.2.0" becomes "1.20.1-47.2.0", while
// NeoForge's version stays as it is. A pack without a loader still gets the type Fabric, but its
// loaderType stays undefined, so its requirements count as unknown.
it.each<[tells: Partial<ChosenPack>, config: object, isWhole: boolean]>([
  [
    {
      path: '/a.zip',
      isModrinth: true,
      title: 'Deep Caves',
      loader: 'forge',
      loaderVersion: '47.2.0',
      minecraftVersion: '1.20.1',
    },
    {
      isModrinth: true,
      modpackName: 'Deep Caves',
      serverType: 'forge',
      selectedForgeLoaderVersion: '1.20.1-47.2.0',
      modpackSupportedMcVersions: ['1.20.1'],
    },
    true,
  ],
  [
    { loader: 'neoforge', loaderVersion: '21.1.77', minecraftVersion: '1.21.1' },
    { isModrinth: false, modpackName: 'Caves', selectedNeoForgeLoaderVersion: '21.1.77' },
    true,
  ],
  [{ loader: 'quilt' }, { serverType: 'quilt', selectedMinecraftVersion: undefined }, false],
  [{ minecraftVersion: '1.21.1' }, { serverType: 'fabric', loaderType: undefined }, false],
])('a modpack with %j selects that server', (tells, config, isWhole) => {
  const chosen = changeWizardConfig(start, choosingOwnPack(pack(tells)));
  expect(chosen).toMatchObject({ isModpack: true, baseServerDirectory: '/servers', ...config });
  expect(hasPackRequirements(chosen)).toBe(isWhole);
});

it('can be completed or removed by the user', () => {
  let config = changeWizardConfig({ ...start, worldSeed: '1' }, choosingOwnPack(pack({})));
  config = changeWizardConfig(config, correctingLoader('forge'));
  // Takes the configuration that already has Forge, because the change for a game version is
  // worked out from the current configuration.
  config = changeWizardConfig(config, correctingVersion(config, '1.20.1'));
  expect(config).toMatchObject({ serverType: 'forge', modpackPath: '/Caves.zip', worldSeed: '1' });
  expect(hasPackRequirements(config)).toBe(true);
  config = changeWizardConfig(config, removingPack());
  // Only the data of the pack is cleared: the server is still meant for a modpack, and the seed
  // stays.
  expect(config).toMatchObject({ isModpack: true, modpackPath: '', worldSeed: '1' });
  expect(hasPackRequirements(config)).toBe(false);
});

/**
 * Two game versions and two loaders make it visible whether a value came from the pack itself or
 * from the catalogue. The two file ids differ for the same reason.
 */
const found: PackVersion = {
  source: 'curseforge',
  projectId: '1',
  versionId: '9',
  clientFileId: '8',
  name: 'Caves',
  versionName: '1.0',
  fileName: 'Caves.zip',
  digests: {},
  stability: 'release',
  publishedAt: 0,
  downloads: 0,
  gameVersions: ['1.20.1', '1.20.4'],
  loaders: ['forge', 'fabric'],
  needs: [],
};
const project = {
  id: '1',
  slug: 'caves',
  name: 'Caves',
  summary: '',
  downloads: 0,
  gameVersions: [],
  loaders: [],
  isFlagged: false,
};

it('uses the version named in the modpack, not the newest in the catalogue', async () => {
  const processModpackSelection = vi.fn(async () => ({
    canceled: false,
    analysis: pack({ minecraftVersion: '1.20.1', loader: 'forge', loaderVersion: '47.2.0' }),
  }));
  vi.stubGlobal('window', { hostBridge: { processModpackSelection } });
  const choose = async (source: 'modrinth' | 'curseforge') =>
    changeWizardConfig(
      start,
      choosingCataloguePack({ ...project, source }, await readPackVersion(source, { ...found, source })),
    );
  expect(await choose('curseforge')).toMatchObject({
    modpackVersionId: '9',
    serverType: 'forge',
    selectedMinecraftVersion: '1.20.1',
    selectedForgeLoaderVersion: '1.20.1-47.2.0',
    modpackSupportedMcVersions: ['1.20.1'],
  });
  // The host is asked for client file "8", not for version "9".
  expect(processModpackSelection).toHaveBeenCalledWith({ source: 'curseforge', versionId: '8' });

  // Some packs of CurseForge can only be downloaded in a browser.
  processModpackSelection.mockResolvedValue({ canceled: false, error: 'refused' } as never);
  // Without an analysis, the catalogue's newest game version is used: 1.20.4 rather than 1.20.1.
  expect(await choose('curseforge')).toMatchObject({ selectedMinecraftVersion: '1.20.4' });
  // The same answer is an error for Modrinth, so the catalogue's data does not replace it.
  await expect(choose('modrinth')).rejects.toMatchObject({ error: 'refused' });
});

it('another modpack removes the mods of the former loader', () => {
  const store = useServerConfigStore.getState;
  const geyser = { id: 'geyser', name: 'Geyser', fileName: 'g.jar' };
  store().updateConfig({ ...start, additionalMods: [{ ...geyser, loader: 'fabric' }] });
  const choose = (loader: 'fabric' | 'quilt' | 'neoforge') => {
    changePack(choosingCataloguePack({ ...project, source: 'modrinth' }, { ...found, loaders: [loader] }));
    return store().config.additionalMods?.length;
  };
  // The order matters, since the calls share one store. The Fabric mod survives the change to
  // Quilt, and NeoForge then removes it.
  expect([choose('fabric'), choose('quilt'), choose('neoforge')]).toEqual([1, 1, 0]);
});
