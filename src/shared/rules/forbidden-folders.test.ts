/*
 * Checks which reason, if any, is given for refusing a folder, with one set of protected folders
 * for Windows and one for Linux.
 */
import { expect, it } from 'vitest';
import { forbiddenFolderReason, type ProtectedFolders } from './forbidden-folders';

/**
 * `windowsFolder` ends with a separator on purpose: the comparison must ignore it.
 */
const WINDOWS: ProtectedFolders = {
  programFiles: 'C:\\Program Files',
  programData: 'C:\\ProgramData',
  windowsFolder: 'C:\\Windows\\',
  tempFolder: 'C:\\Users\\ana\\AppData\\Local\\Temp',
  documentsFolder: 'C:\\Users\\ana\\Documents',
  appInstallationFolder: 'D:\\Games\\VezorIvarive',
};
/**
 * The root as `programData` becomes empty once its slash is removed and then matches nothing;
 * otherwise every Linux path would be refused.
 */
const LINUX: ProtectedFolders = {
  tempFolder: '/tmp',
  documentsFolder: '/home/ana/Documents',
  programData: '/',
};

it.each([
  ['C:\\Users\\ana\\OneDrive\\Servers', WINDOWS, 'cloudSyncedFolder'],
  ['C:\\Users\\ana\\Google Drive\\Servers', WINDOWS, 'cloudSyncedFolder'],
  ['C:\\Program Files\\Servers', WINDOWS, 'pathWithSpaces'],
  ['c:\\programdata\\servers', WINDOWS, 'programData'],
  ['C:/Windows/Servers', WINDOWS, 'windowsFolder'],
  ['C:\\Users\\ana\\Documents', WINDOWS, 'documentsFolder'],
  ['C:\\Users\\ana\\Documents\\', WINDOWS, 'documentsFolder'],
  ['C:\\Users\\ana\\Documents2', WINDOWS, undefined],
  ['D:\\Games\\VezorIvarive\\servers', WINDOWS, 'appInstallationFolder'],
  ['D:\\Games\\Servers', WINDOWS, undefined],
  ['/tmp/servers', LINUX, 'tempFolder'],
  ['/home/ana/VezorIvarive', LINUX, undefined],
])('%s', (path, folders, reason) => {
  expect(forbiddenFolderReason(path, folders)).toBe(reason);
});
