import type { JarRow } from '#shared/types/control/content';
/** The number of a row's file on CurseForge. */
export function curseForgeFileId({ fileID, versionId }: JarRow): number | undefined {
  const id = Number(String(fileID ?? '').trim() === '' ? versionId : fileID);
  return Number.isSafeInteger(id) && id > 0 ? id : undefined;
}

/** Whether a text names a file in the folder where it is looked for, and nothing elsewhere. */
export const isFileName = (name: unknown): name is string =>
  typeof name === 'string' && /^[^/\\]+$/.test(name) && name !== '.' && name !== '..';
