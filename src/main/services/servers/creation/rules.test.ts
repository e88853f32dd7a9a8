import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { normalizeDir } from '#node/folders/journal';
import type { SelectedPlugin } from '#shared/types/server-record';
import type { WizardConfig } from '#shared/types/wizard-config';
import { leftoverServicesIn } from './leftover-services';
import { buildMcCreateBody, nameProperties, newServerRecord, withContent } from './new-server';
import { isIntermediateProgress } from './progress';

it.each([
  ['Downloading server 37%', true],
  ['Downloading server 7% ', true],
  ['Downloading server 0%', false],
  ['Downloading server 25%', false],
  ['Downloading server 100%', false],
  ['Downloading server (12 mb)', true],
  ['Downloading server (1.5 MB)', true],
  ['Downloading server', false],
])('the progress text "%s" is shown only until the next one: %s', (text, isIntermediate) => {
  expect(isIntermediateProgress(text)).toBe(isIntermediate);
});

it.each([
  [' /servers/./a/ ', 'linux', '/servers/a'],
  [String.raw`\\?\C:\Servers\A`, 'win32', String.raw`C:\Servers\A`],
  [String.raw`\\?\unc\host\share\A`, 'win32', String.raw`\\host\share\A`],
  ['C:/Servers//A/', 'win32', String.raw`C:\Servers\A`],
] as const)('%s on %s is %s', (path, platform, folder) => {
  expect(normalizeDir(path, platform)).toBe(folder);
});

it.each([
  [
    '/servers/a',
    `    1     0 /sbin/init
  700     1 /usr/bin/node /app/mc_server.js --dir /servers/a --port 0 --java-path java --data-dir /data
  701   700 java -Xmx4096M -jar server.jar nogui
  800     1 /usr/bin/node /app/mc_server.js --dir /servers/ab --port 0 --java-path java --data-dir /data
  801   800 java -Xmx4096M -jar server.jar nogui
  900     1 ls --dir /servers/a`,
  ],
  [
    String.raw`C:\My Servers\a`,
    String.raw`4 0
700 1 "C:\app\node.exe" C:\app\mc_server.js --dir "C:\My Servers\a" --port 0 --java-path java
701 700 java -jar server.jar nogui
`.replaceAll('\n', '\r\n'),
  ],
])('finds the control service of %s and its game in a process list', (folder, listing) => {
  expect(leftoverServicesIn(listing, folder)).toEqual([700, 701]);
});

const PLAIN: WizardConfig = {
  serverType: 'vanilla',
  serverDirectory: '/servers/a',
  ram: 1024,
  javaPath: 'java',
};

it('builds a record from the choices, with defaults for the rest', async () => {
  const config: WizardConfig = {
    serverType: 'quilt',
    serverName: '  My   server ',
    serverDirectory: '/servers/mine/',
    selectedMinecraftVersion: '1.21.1',
    selectedQuiltLoaderVersion: '0.29.2',
    selectedQuiltInstallerVersion: '0.12.1',
    selectedFabricLoaderVersion: '0.17.3',
    ram: 4096,
    javaPath: ' /java/21/bin/java ',
    importedWorld: true,
    worldName: 'Old world',
  };
  const now = new Date('2025-01-02T03:04:05Z');
  expect(await newServerRecord('server-1', config, [], now)).toMatchObject({
    id: 'server-1',
    name: 'My-server',
    serverPath: '/servers/mine',
    backupPath: '/servers/mine-backups',
    serverType: 'quilt',
    version: '1.21.1',
    loaderVersion: '0.29.2',
    installerVersion: '0.12.1',
    javaPath: '/java/21/bin/java',
    isImportedWorld: true,
    worldName: 'Old world',
    autoBackupEnabled: true,
    backupFrequency: 'every6hours',
    maxBackupsToKeep: 3,
    vezorivariveContentEnabled: false,
    createdAt: '2025-01-02T03:04:05.000Z',
  });
  expect((await newServerRecord('server-2', { ...config, serverName: ' ' }, [])).name).toBe(
    'Quorl-Server-#00',
  );
});

it('gives a new server a separate backup folder', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vezorivarive-backups-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const a = join(folder, 'a');
  mkdirSync(`${a}-backups-2`);
  const config: WizardConfig = { serverType: 'vanilla', serverDirectory: a, ram: 1024, javaPath: 'java' };
  const moved = { ...(await newServerRecord('1', config, [])), serverPath: join(folder, 'elsewhere') };
  expect(moved.backupPath).toBe(`${a}-backups`);
  expect((await newServerRecord('2', config, [moved])).backupPath).toBe(`${a}-backups-3`);
});

const MOD = { id: 'M', name: 'Maps', versionId: 'v', fileName: 'maps.jar' };
const GEYSER = { ...MOD, id: 'wKkoqHrH', slug: 'geyser', name: 'Geyser' };
const FORGE_MOD = { source: 'curseforge', projectId: 7, fileID: 8, slug: 's', modName: 'Shops' } as const;
const PACK = {
  isModpack: true,
  serverType: 'fabric',
  modpackPath: '/caves.zip',
  modpackName: 'Caves',
} as const;

it.each<[config: Partial<WizardConfig>, request: object, record: object]>([
  [
    { serverType: 'vanilla', worldSeed: '1' },
    { serverType: 'vanilla', worldSeed: '1' },
    { isModpack: false },
  ],
  [
    { serverType: 'paper', selectedPaperBuild: 9 },
    { selectedPaperBuild: 9, selectedPlugins: [] },
    { paperBuild: 9 },
  ],
  [
    // On a Paper server, the chosen mods are plugins, and Geyser has a separate source.
    { serverType: 'paper', additionalMods: [GEYSER, MOD] },
    {
      selectedPlugins: [{ projectId: 'M' }, { slug: 'geyser' }, { slug: 'floodgate' }],
    },
    {
      selectedPlugins: [{ projectId: 'M' }, { slug: 'geyser' }, { slug: 'floodgate' }],
    },
  ],
  [
    {
      serverType: 'forge',
      selectedForgeLoaderVersion: '1.21.1-52.1.5',
      additionalMods: [MOD],
      curseForgeAdditionalMods: [{ ...FORGE_MOD, fileName: 'shops.jar' }],
    },
    { loaderType: 'forge', loaderVersion: '1.21.1-52.1.5', additionalMods: [MOD] },
    {
      required_mods: [
        { id: 'M', source: 'modrinth' },
        { id: '7', source: 'curseforge', fileID: '8' },
      ],
    },
  ],
  [
    {
      ...PACK,
      loaderType: 'neoforge',
      selectedNeoForgeLoaderVersion: '21.1.5',
      selectedFabricLoaderVersion: '1',
    },
    { serverType: 'neoforge', loaderType: 'neoforge', loaderVersion: '21.1.5', modpackPath: '/caves.zip' },
    { serverType: 'neoforge', isModpack: true, required_mods: [{ type: 'modpack', source: 'local' }] },
  ],
  [
    {
      ...PACK,
      modpackPath: '',
      isModrinth: false,
      modpackProjectId: '5',
      modpackVersionId: '6',
      modpackClientFileId: '7',
    },
    { modpackPath: undefined, isModrinth: false, modpackVersionId: '6' },
    {
      required_mods: [
        { fileID: '6', modScope: 'server' },
        { fileID: '7', modScope: 'client' },
      ],
    },
  ],
  [
    { serverType: 'fabric', importedWorld: true, worldPath: '/w', worldName: 'Old', ram: 0 },
    { isImportedWorld: true, worldPath: '/w', worldName: 'Old' },
    { isImportedWorld: true, worldName: 'Old', ram: undefined },
  ],
])('builds the request and the record for the choices %j', async (config, request, record) => {
  const whole = { ...PLAIN, selectedMinecraftVersion: '1.21.1', ...config };
  const server = await newServerRecord('1', whole, []);
  const body = buildMcCreateBody(server, whole);
  expect(body).toMatchObject({ minecraftVersion: '1.21.1', ...request });
  expect(withContent(server, body)).toMatchObject(record);
});

it.each<[code: string, config: Partial<WizardConfig>]>([
  ['newServerTakesNoMods', { additionalMods: [MOD] }],
  ['newServerTakesNoMods', { customJarFiles: [{ name: 'x.jar', filePath: '/x.jar' }] }],
  ['newServerTakesNoMods', { serverType: 'paper', modpackPath: '/caves.zip' }],
  ['newServerTakesNoPlugins', { serverType: 'fabric', selectedPlugins: [{} as SelectedPlugin] }],
  ['newServerWithoutPack', { serverType: 'fabric', isModpack: true }],
])('refuses with %s choices that the server type does not support: %j', async (code, config) => {
  await expect(newServerRecord('1', { ...PLAIN, ...config }, [])).rejects.toMatchObject({
    failure: { code },
  });
});

it.each([
  ['1.19.4', false],
  ['1.20', true],
  ['26.1', true],
])('the description of a new server with version %s has colour codes: %s', async (version, hasColours) => {
  const server = await newServerRecord(
    '1',
    { ...PLAIN, selectedMinecraftVersion: version, serverName: 'Cove' },
    [],
  );
  const { motd } = nameProperties(server);
  expect(motd).toMatch(/^ +Cove\n +SelfHosted with /);
  expect(motd.includes('§9')).toBe(hasColours);
});
