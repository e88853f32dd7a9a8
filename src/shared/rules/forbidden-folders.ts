/** Folders that servers must not use. Folders that do not exist on a system are omitted. */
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

/** In order of priority: the first matching folder determines the reason. */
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

/** The reason why a server must not use a folder, or undefined. The path must be absolute and normalised. */
export function forbiddenFolderReason(
  path: string,
  folders: ProtectedFolders,
): ForbiddenFolderReason | undefined {
  if (CLOUD_FOLDER_NAMES.some((name) => comparable(path).includes(name))) return 'cloudSyncedFolder';
  if (/\s/.test(path)) return 'pathWithSpaces';
  return PROTECTED.find((name) => isInside(path, folders[name]));
}
