import { readdir, readFile, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { codeOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { inAnsweringFolder } from '#node/folders/answering';
import { exists, makeFolder } from '#node/places';
import { renameWhenFree, replaceWithCopy } from '#node/safe-file';
import type { ContentRecord } from '#shared/types/content-record';

export type ContentKind = 'mods' | 'plugins';

/** The jars of a server, by their names. Those that are switched off lie in a folder beside. */
export interface PresentJars {
  readonly active: readonly string[];
  readonly disabled: readonly string[];
}

const folderOf = (serverPath: string, kind: ContentKind, isActive: boolean): string =>
  join(serverPath, isActive ? kind : `${kind}-disabled`);

export const isJar = (name: string): boolean => /.\.jar$/i.test(name);

/** The name of a jar out of whatever names it, so that nothing outside of its folders is touched. */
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

/** Fails when the server's folder is away: what cannot be seen has not been deleted. */
export const readJars = (serverPath: string, kind: ContentKind): Promise<PresentJars> =>
  inAnsweringFolder(serverPath, async () => {
    await readdir(serverPath);
    return {
      active: await jarsIn(folderOf(serverPath, kind, true)),
      disabled: await jarsIn(folderOf(serverPath, kind, false)),
    };
  });

/** What the control service has put there, by its own record. Without one, nothing is known. */
export async function readContentRecord(serverPath: string): Promise<Omit<ContentRecord, 'version'>> {
  try {
    const record = join(serverPath, '.vezorivarive', 'installed-content.json');
    const { jars, changing } = JSON.parse(await readFile(record, 'utf8')) as Partial<ContentRecord>;
    return {
      jars: Array.isArray(jars) ? jars.filter((jar) => typeof jar?.path === 'string') : [],
      changing: Array.isArray(changing) ? changing.filter((change) => typeof change?.path === 'string') : [],
    };
  } catch {
    return { jars: [] };
  }
}

/**
 * Leaves out what the control service is just changing, or was when it was killed: which of these jars stay shows when
 * that has ended, and none of them is a file of the user's own.
 */
export function settledJars(
  { active, disabled }: PresentJars,
  kind: ContentKind,
  { jars, changing = [] }: Omit<ContentRecord, 'version'>,
): PresentJars {
  const paths = changing.flatMap(({ path, jar, leaving = [] }) => {
    // Then only what it replaces is left to be deleted.
    const hasArrived = jars.some((one) => one.path === path && one.sha512 === jar?.sha512);
    return [...(hasArrived ? [] : [path]), ...leaving.map((left) => left.path)];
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

/** Switches a jar on or off, over one of the same name. Nothing happens when it is so already. */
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

const copyJar = (from: string, to: string): Promise<void> => replaceWithCopy(to, from, { isOftenBusy: true });

export const addJar = (path: string, serverPath: string, kind: ContentKind, name: string): Promise<void> =>
  copyJar(path, join(folderOf(serverPath, kind, true), name));
