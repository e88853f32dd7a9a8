/*
 * Builds small jars with `zipOf`, writes them into one temporary folder and compares what
 * `readJarIdentity` makes of them with the expected identity. Tables of cases share a test body:
 * each row gives either the files of the jar or a change to its finished bytes. Most comparisons
 * use `toMatchObject`, so a row names just the fields it is about and further ones may be present.
 * The rows of a table overwrite the same jar, so they have to run one after another.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { zipOf } from '../../sandbox/zip';
import { checkJar, readJarIdentity } from './jar-identity';

const folder = mkdtempSync(join(tmpdir(), 'identity-test-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/**
 * The first `[[mods]]` gives the name `caves`, and the second ends up in `provides`. The
 * dependency on `forge` has neither `type` nor `mandatory`, which counts as required, so `forge`
 * comes first wherever `needs` is compared. The text ends with a line break so that rows can
 * append further tables.
 */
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
/**
 * Read as a fallback: a version such as `${file.jarVersion}` is dropped and 1.4.0 takes its place,
 * while with 3.0 name and version are complete and the manifest is not reached.
 */
const manifest = 'Manifest-Version: 1.0\r\nImplementation-Version: 1.4.0\r\n';

// All rows use the default kind `plugin`, which puts Quilt before Fabric. The first row repeats 43
// characters 5000 times, 215,000 in all and above the 65,536 of `LONG_YAML`, so the permissions
// are cut out before parsing and `version` after them must survive.
test.each<[string, Record<string, string>, object]>([
  [
    'of a plugin with thousands of permissions',
    {
      'plugin.yml': `name: Lamp\npermissions:\n${"  lamp.use:\n    description: 'It''s light'\n".repeat(5000)}version: 2\n`,
    },
    { name: 'Lamp', version: '2' },
  ],
  [
    'of Fabric with raw line breaks',
    {
      'fabric.mod.json':
        '{"id":"lamp","version":"2.1","description":"One\n\ttwo \\" three","provides":["light"]}',
    },
    { name: 'lamp', version: '2.1', provides: ['light'] },
  ],
  [
    'of Fabric with a quote after a backslash, control characters and more after its end',
    {
      'fabric.mod.json': `{"id":"lamp","description":"it\\'s \0\x1b[1m","depends":{"ore":"*"}} {"id":"other"}}\0`,
    },
    { name: 'lamp', needs: ['ore'] },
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
[[dependencies.caves]]
modId = "shaders"
type = "required"
side = "CLIENT"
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
    'of old Forge with several mods, comments, other quotes and commas at the end',
    {
      'mcmod.info': `{ "modListVersion": 2, "modList": [ // all "mods"
        { 'modid': 'lamp', 'description': 'it\\'s "bright"', "url": "http://a.example", },
        { "modid": "lamp|oil" /* "modid": "ore" */, "requiredMods": [ore, 'lamp',], # last
      }, ] }`,
    },
    { name: 'lamp', provides: ['lamp|oil'], needs: ['ore', 'lamp'] },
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
    'of a plugin whose texts and lists go on at the start of a line',
    {
      'plugin.yml': `name: Lamp
description: "It's: \\"one
two"
authors: ['One
Two', Three]
commands:
  lamp:
    usage: 'It''s
[on]'
depend: [Vault,
Ore
]
version: 1.10
`,
    },
    { name: 'Lamp', version: '1.10', needs: ['Vault', 'Ore'] },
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

// `readJarIdentity` turns the failure to open the archive into an empty identity instead of
// passing it on.
test('returns nothing for a file that is not an archive', async () => {
  writeFileSync(join(folder, 'b.jar'), 'text');
  expect(await readJarIdentity(join(folder, 'b.jar'))).toEqual({});
});

// Neither description has a version, so both are read for either kind. The first one with a name
// wins, and the order in `DESCRIPTIONS` decides which that is.
test('reads a jar for both platforms according to its use', async () => {
  const jar = join(folder, 'both.jar');
  writeFileSync(jar, await zipOf({ 'plugin.yml': 'name: Lamp', 'fabric.mod.json': '{"id":"lamp-mod"}' }));
  expect((await readJarIdentity(jar)).name).toBe('Lamp');
  expect((await readJarIdentity(jar, 'mod')).name).toBe('lamp-mod');
});

// The replaced names are as long as `--/x`, because the lengths and offsets stored in the archive
// have to stay right. Latin-1 maps each byte to one character and back, so the packed data
// survives the replacement. The 3000 bytes after the archive repeat the signature that marks the
// end of a zip directory, 600 times.
test.each<[string, (jar: Buffer) => Buffer]>([
  ['bytes before the archive', (jar) => Buffer.concat([Buffer.from('#!/bin/sh\nexec java -jar $0\n'), jar])],
  ['bytes after the archive', (jar) => Buffer.concat([jar, Buffer.alloc(3000, 'PK\x05\x06 ')])],
  ['bytes on both sides', (jar) => Buffer.concat([Buffer.alloc(9), jar, Buffer.alloc(70)])],
  ['the name /a/x in it', (jar) => Buffer.from(jar.toString('latin1').replaceAll('--/x', '/a/x'), 'latin1')],
  ['the name ../x in it', (jar) => Buffer.from(jar.toString('latin1').replaceAll('--/x', '../x'), 'latin1')],
])('accepts and reads a jar with %s', async (_, change) => {
  const jar = join(folder, 'odd.jar');
  writeFileSync(jar, change(await zipOf({ '--/x': 'x', 'plugin.yml': 'name: Lamp' })));
  // Rejects if the archive cannot be opened, which fails the test before the metadata is compared.
  await checkJar(jar);
  expect(await readJarIdentity(jar)).toMatchObject({ name: 'Lamp' });
});

test('finds the ids of mods in the jars inside a jar, within limits', async () => {
  const jar = join(folder, 'outer.jar');
  const mod = (id: string, more?: object) => ({ 'fabric.mod.json': JSON.stringify({ id, ...more }) });
  // Packed first, because an inner jar goes into the outer one as finished bytes.
  const deep = await zipOf(mod('deep'));
  const inner = await zipOf({ ...mod('inner-v0', { provides: ['alias'] }), 'META-INF/jars/x-1.jar': deep });
  writeFileSync(
    jar,
    await zipOf({
      ...mod('outer'),
      'META-INF/jars/inner-0.3.1.jar': inner,
      'META-INF/jars/huge-fabric-2.0.jar': Buffer.alloc(130 * 1024 * 1024),
      'META-INF/jarjar/caves-1.jar': await zipOf({ 'META-INF/mods.toml': forge('1') }),
    }),
  );
  // The order counts: a jar's own ids come first, then those of the jars inside it, so `deep`
  // follows `alias`. The 130 MiB jar exceeds the 128 MiB of `MOST_READ` and yields no ids, so its
  // file name stands in: `huge-fabric-2.0.jar` loses loader and version and becomes `huge`.
  expect(await readJarIdentity(jar, 'mod')).toMatchObject({
    name: 'outer',
    libraries: ['inner-v0', 'alias', 'deep', 'huge', 'caves', 'caves_extra'],
  });
});

// The time-out of 4 seconds belongs to the check. In the first row, the folder name of 6000
// characters is removed before the pattern for file names runs, and `lamp-1.2.jar` becomes `lamp`
// because its content is no archive.
test.each<[string, Record<string, string>, object]>([
  ['a long name inside it', { [`${'-1'.repeat(3000)}/lamp-1.2.jar`]: 'no jar' }, { libraries: ['lamp'] }],
  ['a thousand levels', { 'plugin.yml': '['.repeat(1000) }, { libraries: [] }],
  ['100,000 quotes', { 'plugin.yml': '"'.repeat(100_000) }, { libraries: [] }],
])('a jar with %s does not hold its reader up', { timeout: 4000 }, async (_what, files, identity) => {
  const jar = join(folder, 'hostile.jar');
  writeFileSync(jar, await zipOf(files));
  // Needs the kind `mod`, since `libraries` is left out for plugins. `plugin.yml` is still read
  // for it, after the descriptions of mods.
  expect(await readJarIdentity(jar, 'mod')).toMatchObject(identity);
});
