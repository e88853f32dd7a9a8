import { expect, it } from 'vitest';
import type { WizardConfig } from '#shared/types/wizard-config';
import { leftoversIn } from './leftover-services';
import { newServerRecord } from './new-server';
import { isIntermediateProgress } from './progress';
import { normalizeDir } from './unfinished-folders';

it.each([
  ['Downloading server 37%', true],
  ['Downloading server 7% ', true],
  ['Downloading server 0%', false],
  ['Downloading server 25%', false],
  ['Downloading server 100%', false],
  ['Downloading server (12 mb)', true],
  ['Downloading server (1.5 MB)', true],
  ['Downloading server', false],
])('"%s" is news for a moment only: %s', (text, isIntermediate) => {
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
])('finds the service of %s and its game', (folder, listing) => {
  expect(leftoversIn(listing, folder)).toEqual([700, 701]);
});

it('makes a record of what was chosen, and chooses the rest', () => {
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
  expect(newServerRecord('server-1', config, [], now)).toMatchObject({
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
  expect(newServerRecord('server-2', { ...config, serverName: ' ' }, []).name).toBe('Quorl-Server-#00');
});
