import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { zipOf } from '../../sandbox/zip';
import { readJarIdentity } from './jar-identity';

const folder = mkdtempSync(join(tmpdir(), 'identity-test-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const forge = (version: string) => `modLoader = "javafml" # required
license = '''All
rights'''
[[mods]] #mandatory
modId = "caves" #mandatory
version = "${version}"
[[mods]]
modId = 'caves_extra'
[[dependencies.caves]]
modId = "forge"
`;
const manifest = 'Manifest-Version: 1.0\r\nImplementation-Version: 1.4.0\r\n';

test.each<[string, Record<string, string>, object]>([
  [
    'of Fabric with raw line breaks',
    {
      'fabric.mod.json':
        '{"id":"lamp","version":"2.1","description":"One\n\ttwo \\" three","provides":["light"]}',
    },
    { name: 'lamp', version: '2.1', provides: ['light'] },
  ],
  [
    'of Quilt, which counts before that of Fabric',
    {
      'fabric.mod.json': '{"id":"other"}',
      'quilt.mod.json': '{"quilt_loader":{"id":"qsl","version":"1","provides":[{"id":"fabric"},"api"]}}',
    },
    { name: 'qsl', version: '1', provides: ['fabric', 'api'] },
  ],
  [
    'of Forge with comments, whose version stands elsewhere',
    // biome-ignore lint/suspicious/noTemplateCurlyInString: mods use this placeholder
    { 'META-INF/mods.toml': forge('${file.jarVersion}'), 'META-INF/MANIFEST.MF': manifest },
    { name: 'caves', version: '1.4.0', provides: ['caves_extra'] },
  ],
  [
    'of NeoForge',
    { 'META-INF/neoforge.mods.toml': forge('3.0'), 'META-INF/MANIFEST.MF': manifest },
    { name: 'caves', version: '3.0', provides: ['caves_extra'] },
  ],
  [
    'of a plugin',
    { 'plugin.yml': 'name: "Lamp" # mine\nversion: 1.10\n' },
    { name: 'Lamp', version: '1.10' },
  ],
  [
    'of Forge with what it needs',
    {
      'META-INF/mods.toml': `${forge('1')}[[dependencies.caves]] # old
modId = "lamp"
mandatory = true
[[dependencies.caves]]
modId = "boats"
mandatory = false
[[dependencies.caves]]
modId = "rival"
type = "incompatible"
[[dependencies.caves]]
modId = "stone"
type = "required"
`,
    },
    { needs: ['forge', 'lamp', 'stone'] },
  ],
  [
    'of old Forge',
    {
      'mcmod.info': '[{"modid":"lamp","name":"Lamp","requiredMods":["Forge@[14,)"],"dependencies":["ore"]}]',
    },
    { name: 'lamp', title: 'Lamp', needs: ['Forge', 'ore'] },
  ],
  [
    'of a plugin with what it needs',
    {
      'paper-plugin.yml':
        'name: Lamp\ndepend: [Vault]\ndependencies:\n  server:\n    Maps: { required: false }\n    Ore: { load: BEFORE }\n',
    },
    { needs: ['Vault', 'Ore'] },
  ],
  [
    'of old Forge that leaves out quotes',
    { 'mcmod.info': '[{"modid": lamp, "version": 1.7.10, "url": "https://a.example/b", "x": true}]' },
    { name: 'lamp', version: '1.7.10' },
  ],
  [
    'of Forge with a line break inside of a text',
    { 'META-INF/mods.toml': `description = "One\ntwo" # isn't "three\n${forge('1')}` },
    { name: 'caves' },
  ],
  [
    'of a plugin that names a key twice',
    { 'plugin.yml': 'name: Lamp\nversion: 1\nsoftdepend: [A]\nsoftdepend: [B]\n' },
    { name: 'Lamp', version: '1' },
  ],
  ['that is broken', { 'fabric.mod.json': '{', 'META-INF/MANIFEST.MF': manifest }, { version: '1.4.0' }],
])('reads a description %s', async (_, files, identity) => {
  const jar = join(folder, 'a.jar');
  writeFileSync(jar, await zipOf(files));
  expect(await readJarIdentity(jar)).toMatchObject(identity);
});

test('returns nothing for a file that is not an archive', async () => {
  writeFileSync(join(folder, 'b.jar'), 'text');
  expect(await readJarIdentity(join(folder, 'b.jar'))).toEqual({});
});

test('reads a jar for both platforms according to its use', async () => {
  const jar = join(folder, 'both.jar');
  writeFileSync(jar, await zipOf({ 'plugin.yml': 'name: Lamp', 'fabric.mod.json': '{"id":"lamp-mod"}' }));
  expect((await readJarIdentity(jar)).name).toBe('Lamp');
  expect((await readJarIdentity(jar, 'mod')).name).toBe('lamp-mod');
});
