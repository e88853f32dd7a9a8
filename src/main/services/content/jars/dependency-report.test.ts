/*
 * Checks the dependency report of a jar against real zip files in a temporary server folder. One
 * folder serves all tests, and the jars they add or overwrite stay there for the later ones, so
 * the order of the tests matters. The reports cover both directions: which enabled jars need the
 * given one, and which mods it needs itself.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { zipOf } from '../../../../../sandbox/zip';
import { checkServerModDependencies } from '.';

const server = mkdtempSync(join(tmpdir(), 'vezorivarive-jars-'));
afterAll(() => rmSync(server, { recursive: true, force: true }));

const put = async (path: string, files: Parameters<typeof zipOf>[0]) =>
  writeFileSync(join(server, path), await zipOf(files));
/**
 * Returns the entries of a jar, not the jar itself, so a test can spread them next to nested jars
 * or other metadata. Each id in `needs` becomes a dependency on any version.
 */
const fabric = (id: string, name: string, ...needs: string[]) => ({
  'fabric.mod.json': JSON.stringify({
    id,
    name,
    depends: Object.fromEntries(needs.map((need) => [need, '*'])),
  }),
});

beforeAll(async () => {
  for (const folder of ['mods', 'mods-disabled', 'plugins']) mkdirSync(join(server, folder));
  // The report must leave out these three needs, since they are the loader, the game and Java, not
  // mods: the first test expects no dependencies.
  await put(
    'mods/fabric-api-0.9.jar',
    fabric('fabric-api', 'Fabric API', 'fabricloader', 'minecraft', 'java'),
  );
  await put('mods/lamp.jar', fabric('lamp', 'Lamp', 'Fabric_API', 'ore'));
  // This jar needs `fabric-api` too, but the first test does not expect it as a dependent because
  // it is disabled.
  await put('mods-disabled/torch.jar', fabric('torch', 'Torch', 'lamp', 'fabric-api'));
  // This is not a zip file, so every report on the mods folder also has to get past an unreadable
  // jar.
  writeFileSync(join(server, 'mods/broken.jar'), 'text');
  await put('plugins/Vault.jar', { 'plugin.yml': 'name: Vault' });
  await put('plugins/Shop.jar', { 'plugin.yml': 'name: Shop\ndepend: Vault' });
});

test('finds the enabled mods that depend on a library, with any spelling of its id', async () => {
  // Only the last part of the path counts, so `../x/` does not lead out of the mods folder.
  // `Fabric_API` in the lamp jar still matches `fabric-api`.
  expect(await checkServerModDependencies(server, '../x/fabric-api-0.9.jar')).toEqual({
    targetMod: { id: 'fabric-api', name: 'Fabric API', fileName: 'fabric-api-0.9.jar' },
    dependents: [{ id: 'lamp', name: 'Lamp', fileName: 'lamp.jar' }],
    dependencies: [],
  });
});

test('finds the dependencies of a mod, also a disabled one, and which are missing', async () => {
  const { dependencies } = await checkServerModDependencies(server, 'torch.jar');
  expect(dependencies).toEqual([
    { id: 'lamp', name: 'Lamp', isInstalled: true },
    { id: 'fabric-api', name: 'Fabric API', isInstalled: true },
  ]);
  // The file is still called `lamp.jar` but now holds `lantern`, so `lamp` counts as missing and
  // its id stands in for the unknown name.
  await put('mods/lamp.jar', fabric('lantern', 'Lantern'));
  const changed = await checkServerModDependencies(server, 'torch.jar');
  expect(changed.dependencies[0]).toEqual({ id: 'lamp', name: 'lamp', isInstalled: false });
});

test('finds a library inside another jar, and ignores file names of mods with metadata', async () => {
  // The nested jars are empty and have no metadata, so their ids must come from the file names:
  // `flywheel-forge-1.20.1-0.6.11-13.jar` gives `flywheel`.
  await put('mods/sodium-fabric-0.6.jar', {
    ...fabric('sodium', 'Sodium', 'fabric-rendering-v1', 'flywheel'),
    'META-INF/jars/fabric-rendering-v1-3.2+1.21.jar': '',
    'META-INF/jarjar/flywheel-forge-1.20.1-0.6.11-13.jar': '',
  });
  const { dependents, dependencies } = await checkServerModDependencies(server, 'sodium-fabric-0.6.jar');
  expect(dependents).toEqual([]);
  expect(dependencies).toEqual([
    { id: 'fabric-rendering-v1', name: 'fabric-rendering-v1', isInstalled: true },
    { id: 'flywheel', name: 'flywheel', isInstalled: true },
  ]);
});

test('finds the mods that need a library inside a jar, unless another enabled jar contains it too', async () => {
  const library = (id: string) => zipOf(fabric(id, id));
  // These nested file names do not resemble the ids, so the libraries are found only through the
  // metadata inside them.
  await put('mods/api.jar', {
    ...fabric('api', 'Api'),
    'META-INF/jars/commands.jar': await library('api-commands-v2'),
    'META-INF/jars/rights.jar': await library('api-rights-v0'),
  });
  await put('mods/profiler.jar', fabric('profiler', 'Profiler', 'api-commands-v2'));
  // Ranks brings its own copy of `api-rights-v0` and would work without `api.jar`, so only
  // Profiler is a dependent.
  await put('mods/ranks.jar', {
    ...fabric('ranks', 'Ranks', 'api-rights-v0'),
    'META-INF/jars/permissions-0.3.1.jar': await library('api-rights-v0'),
  });
  const { dependents } = await checkServerModDependencies(server, 'api.jar');
  expect(dependents.map(({ name }) => name)).toEqual(['Profiler']);
  const { dependencies } = await checkServerModDependencies(server, 'ranks.jar');
  expect(dependencies).toEqual([{ id: 'api-rights-v0', name: 'api-rights-v0', isInstalled: true }]);
});

test('knows all mods of a jar', async () => {
  const needs = (id: string) => ({ modid: id, requiredMods: ['build|core'] });
  // `build|walls` needs `build|core` from the same jar. That makes it no dependent of its own jar,
  // but the need is still listed as installed.
  await put('mods/build.jar', {
    'mcmod.info': JSON.stringify([{ modid: 'build|lib' }, needs('build|walls'), { modid: 'build|core' }]),
  });
  await put('mods/pipes.jar', { 'mcmod.info': JSON.stringify([needs('pipes')]) });
  const { dependents, dependencies } = await checkServerModDependencies(server, 'build.jar');
  expect(dependents.map(({ id }) => id)).toEqual(['pipes']);
  expect(dependencies).toEqual([{ id: 'build|core', name: 'build|core', isInstalled: true }]);
});

test('reads the Fabric metadata of a mod for Fabric and Quilt', async () => {
  // The two metadata files name different dependencies, so the single expected entry shows that
  // the Quilt one is not used.
  await put('mods/both.jar', {
    ...fabric('both', 'Both', 'fabric-api'),
    'quilt.mod.json': '{"quilt_loader":{"id":"both","depends":["quilted_fabric_api"]}}',
  });
  const { dependencies } = await checkServerModDependencies(server, 'both.jar');
  expect(dependencies).toEqual([{ id: 'fabric-api', name: 'Fabric API', isInstalled: true }]);
});

test('reads plugin metadata, and returns an empty report for a missing jar', async () => {
  // The last argument makes the report look in the plugins folder instead of the mods folder.
  const { dependents } = await checkServerModDependencies(server, 'Vault.jar', true);
  expect(dependents.map(({ name }) => name)).toEqual(['Shop']);
  expect(await checkServerModDependencies(server, 'none.jar')).toEqual({
    targetMod: { id: 'none', name: 'none', fileName: 'none.jar' },
    dependents: [],
    dependencies: [],
  });
});
