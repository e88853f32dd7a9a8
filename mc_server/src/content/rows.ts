import type { JarRow } from '#shared/types/control/content';
/** The CurseForge file id of a row. */
export function curseForgeFileId({ fileID, versionId }: JarRow): number | undefined {
  const id = Number(String(fileID ?? '').trim() === '' ? versionId : fileID);
  return Number.isSafeInteger(id) && id > 0 ? id : undefined;
}

/** Whether a value is a plain file name without a path. */
export const isFileName = (name: unknown): name is string =>
  typeof name === 'string' && /^[^/\\]+$/.test(name) && name !== '.' && name !== '..';
