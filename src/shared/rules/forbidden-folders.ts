/** Folders that belong to somebody else; a system that has no such folder leaves it out. */
export interface ProtectedFolders {
  readonly programFiles?: string;
  readonly programFilesX86?: string;
  readonly programData?: string;
  readonly windowsFolder?: string;
  readonly tempFolder?: string;
  readonly documentsFolder?: string;
  readonly appInstallationFolder?: string;
}

export type ForbiddenFolderReason = 'cloudSyncedFolder' | 'pathWithSpaces' | keyof ProtectedFolders;

const CLOUD_FOLDER_NAMES = ['onedrive', 'dropbox', 'google drive', 'googledrive', 'icloud'];

/** In this order: a folder that several of them hold is explained by the first. */
const PROTECTED = [
  'programFiles',
  'programFilesX86',
  'programData',
  'windowsFolder',
  'tempFolder',
  'documentsFolder',
  'appInstallationFolder',
] as const satisfies readonly (keyof ProtectedFolders)[];

const comparable = (path: string): string => path.replaceAll('\\', '/').toLowerCase();

function isInside(path: string, folder: string | undefined): boolean {
  const parent = comparable(folder ?? '').replace(/\/+$/, '');
  return parent !== '' && `${comparable(path)}/`.startsWith(`${parent}/`);
}

/** Why a server must not live in a folder, if it must not. The path is absolute and normalised. */
export function forbiddenFolderReason(
  path: string,
  folders: ProtectedFolders,
): ForbiddenFolderReason | undefined {
  if (CLOUD_FOLDER_NAMES.some((name) => comparable(path).includes(name))) return 'cloudSyncedFolder';
  if (/\s/.test(path)) return 'pathWithSpaces';
  return PROTECTED.find((name) => isInside(path, folders[name]));
}
