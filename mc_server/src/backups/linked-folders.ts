import { readFile, realpath, rm, stat } from 'node:fs/promises';
import { join, posix, relative, sep } from 'node:path';
import { RESTORED_LINKS } from '#node/backup-files';
import { codeOf } from '#node/errors';
import { endInterruptedExchanges } from '#node/folders/exchange';
import { isThere, walkTree } from '#node/folders/tree';
import { isWithin } from '#node/places';
import { replaceFile } from '#node/safe-file';
import { isKept } from './exclusions';
import { worldNameOf } from './world';

/** A part of a server that a restore exchanges by itself: the server folder, or one that a link in it leads to. */
export interface ServerPart {
  /** What the names of its files begin with in an archive: nothing, or the path of the link and a slash. */
  readonly prefix: string;
  /** The links in it that lead to other parts, from the server folder on. */
  readonly links: readonly string[];
}

export const isKeptIn =
  (prefix: string, world: string) =>
  (path: string): boolean =>
    isKept(prefix + path, world);

/**
 * The parts of a server whose files an archive names, those behind links first. A world that was moved to another disk
 * has to stay there: the server's own may have no room for it.
 */
export async function partsOf(
  serverDir: string,
  archived: Iterable<string>,
  world: string,
): Promise<readonly ServerPart[]> {
  if (!(await isThere(serverDir))) return [{ prefix: '', links: [] }];
  const folders = new Set<string>();
  for (const name of archived) {
    for (let end = name.lastIndexOf('/'); end > 0; end = name.lastIndexOf('/', end - 1)) {
      if (folders.has(name.slice(0, end))) break;
      folders.add(name.slice(0, end));
    }
  }
  const parts: ServerPart[] = [];
  /** Where the parts lie, with their prefixes. */
  const places = new Map([[await realpath(serverDir), '']]);
  const look = async (folder: string, prefix: string) => {
    const links: string[] = [];
    for await (const { name, kind, isChosen } of walkTree(folder, isKeptIn(prefix, world))) {
      const path = prefix + name;
      if (kind !== 'link' || isChosen || !folders.has(path)) continue;
      const target = await targetOf(join(folder, name));
      if (!target || [...places.keys()].some((place) => place !== target && isWithin(place, target)))
        continue;
      const [around, its] = [...places].find(([place]) => isWithin(target, place)) ?? [];
      if (around === undefined) {
        links.push(path);
        places.set(target, `${path}/`);
        await look(target, `${path}/`);
      } else if (folders.has(posix.join(its ?? '', relative(around, target).replaceAll(sep, '/')))) {
        links.push(path); // the archive brings its files back where they lie
      }
    }
    parts.push({ prefix, links });
  };
  await look(serverDir, '');
  return parts;
}

/** The folder that a link leads to, if it does. */
async function targetOf(link: string): Promise<string | undefined> {
  try {
    const target = await realpath(link);
    return (await stat(target)).isDirectory() ? target : undefined;
  } catch (error) {
    if (codeOf(error) === 'ENOENT' || codeOf(error) === 'ELOOP') return undefined;
    throw error;
  }
}

/** Where a file of an archive belongs in a part; nothing when it lies in another one. */
export function pathInPart(name: string, { prefix, links }: ServerPart): string | undefined {
  if (!name.startsWith(prefix) || links.some((link) => name === link || name.startsWith(`${link}/`))) {
    return undefined;
  }
  return name.slice(prefix.length);
}

/** Runs a restore of several parts, which the next service can bring to an end. */
export async function notingLinks(
  serverDir: string,
  parts: readonly ServerPart[],
  restore: () => Promise<void>,
): Promise<void> {
  const links = parts.flatMap((part) => part.links);
  if (links.length === 0) return restore();
  const note = join(serverDir, RESTORED_LINKS);
  await replaceFile(note, JSON.stringify(links));
  await restore().finally(() => rm(note, { force: true }));
}

/** Finishes or undoes what a service was restoring when it ended. */
export async function endInterruptedRestore(serverDir: string): Promise<void> {
  const world = await worldNameOf(serverDir);
  await endInterruptedExchanges(serverDir, { isKept: isKeptIn('', world) });
  const note = join(serverDir, RESTORED_LINKS);
  for (const link of await readNote(note)) {
    await endInterruptedExchanges(join(serverDir, link), { isKept: isKeptIn(`${link}/`, world) });
  }
  await rm(note, { force: true });
}

async function readNote(path: string): Promise<readonly string[]> {
  try {
    const links: unknown = JSON.parse(await readFile(path, 'utf8'));
    return Array.isArray(links) ? links.filter((link) => typeof link === 'string') : [];
  } catch (error) {
    if (codeOf(error) === 'ENOENT' || error instanceof SyntaxError) return [];
    throw error;
  }
}
