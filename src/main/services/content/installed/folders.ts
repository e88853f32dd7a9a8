import { readdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { codeOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { withFolderTimeout } from '#node/folders/folder-timeout';
import { exists, makeFolder } from '#node/paths';
import { renameWhenFree, replaceWithCopy } from '#node/safe-file';
import { isJar } from '#shared/rules/file-names';
import type { ContentRecord } from '#shared/types/content-record';

export type ContentKind = 'mods' | 'plugins';

/** The jar names of a server. Disabled jars are in a separate folder. */
export interface PresentJars {
  readonly active: readonly string[];
  readonly disabled: readonly string[];
}

const folderOf = (serverPath: string, kind: ContentKind, isActive: boolean): string =>
  join(serverPath, isActive ? kind : `${kind}-disabled`);

/** The file name of a jar without its path, so that no file outside the jar folders is changed. */
export function jarName(path: string): string {
  const name = basename(path.replaceAll('\\', '/'));
  if (!isJar(name)) throw new FailureError('notAJar', { file: name });
  return name;
}

async function jarsIn(folder: string): Promise<readonly string[]> {
  try {
    return (await readdir(folder)).filter(isJar);
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return [];
    throw error;
  }
}

/** Lists the jars. Throws for a missing server folder, so that its jars do not count as deleted. */
export const readJars = (serverPath: string, kind: ContentKind): Promise<PresentJars> =>
  withFolderTimeout(serverPath, async () => {
    await readdir(serverPath);
    return {
      active: await jarsIn(folderOf(serverPath, kind, true)),
      disabled: await jarsIn(folderOf(serverPath, kind, false)),
    };
  });

/**
 * Leaves out jars that belong to a running or interrupted change of the control service. They are not files of the
 * user, and may still be deleted.
 */
export function settledJars(
  { active, disabled }: PresentJars,
  kind: ContentKind,
  { jars, changing = [] }: Omit<ContentRecord, 'version'>,
): PresentJars {
  const paths = changing.flatMap(({ path, jar, leaving = [] }) => {
    // If the new jar is complete, only the replaced ones are still pending.
    const isNewInstalled = jars.some((one) => one.path === path && one.sha512 === jar?.sha512);
    return [...(isNewInstalled ? [] : [path]), ...leaving.map((left) => left.path)];
  });
  const names = new Set(
    paths.flatMap((path) => {
      const [folder, name = ''] = path.split('/');
      return folder === kind || folder === `${kind}-disabled` ? [name] : [];
    }),
  );
  const isSettled = (name: string) => !names.has(name);
  return { active: active.filter(isSettled), disabled: disabled.filter(isSettled) };
}

export async function hasJar(serverPath: string, kind: ContentKind, name: string): Promise<boolean> {
  const places = [true, false].map((isActive) => exists(join(folderOf(serverPath, kind, isActive), name)));
  return (await Promise.all(places)).includes(true);
}

/** Enables or disables a jar, and replaces one of the same name. Does nothing if the state is already correct. */
export async function moveJar(
  serverPath: string,
  kind: ContentKind,
  name: string,
  toActive: boolean,
): Promise<void> {
  const from = join(folderOf(serverPath, kind, !toActive), name);
  const to = join(folderOf(serverPath, kind, toActive), name);
  if (!(await exists(from))) {
    if (await exists(to)) return;
    throw new FailureError('jarNotThere', { file: name });
  }
  await makeFolder(folderOf(serverPath, kind, toActive));
  try {
    await renameWhenFree(from, to);
  } catch (error) {
    if (codeOf(error) !== 'EXDEV') throw error;
    await copyJar(from, to);
    await rm(from);
  }
}

export const renameJar = (serverPath: string, kind: ContentKind, from: string, to: string): Promise<void> =>
  renameWhenFree(join(serverPath, kind, from), join(serverPath, kind, to));

const copyJar = (from: string, to: string): Promise<void> => replaceWithCopy(to, from, { isOftenBusy: true });

export const addJar = (path: string, serverPath: string, kind: ContentKind, name: string): Promise<void> =>
  copyJar(path, join(folderOf(serverPath, kind, true), name));
