import { readFile, realpath, rm, stat } from 'node:fs/promises';
import { join, posix, relative, sep } from 'node:path';
import { isInnerPath } from '#node/archive';
import { RESTORED_LINKS } from '#node/backup-files';
import { codeOf } from '#node/errors';
import { endInterruptedExchanges, realFolderPath } from '#node/folders/exchange';
import { isThere, walkTree } from '#node/folders/tree';
import { exists, isWithin } from '#node/paths';
import { replaceFile } from '#node/safe-file';
import { isKeptByRestore } from './exclusions';
import { readRestoreNote } from './restored-content';
import { worldNameOf } from './world';

/** A part of a server that a restore replaces separately: the server folder, or a folder that a link in it leads to. */
export interface ServerPart {
  /** The prefix of the part's files in an archive: empty, or the path of the link and a slash. */
  readonly prefix: string;
  /** Links inside this part that lead to other parts, relative to the server folder. */
  readonly links: readonly string[];
}

export const isKeptIn =
  (prefix: string, world: string) =>
  (path: string): boolean =>
    isKeptByRestore(prefix + path, world);

/**
 * The parts of a server that an archive contains, linked folders first. A world that was moved to another disk is
 * restored there: the server's own disk may be too small for it.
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
  /** The prefixes of the parts by their real paths. */
  const places = new Map([[await realpath(serverDir), '']]);
  const collectParts = async (folder: string, prefix: string) => {
    const links: string[] = [];
    for await (const { name, kind, isChosen } of walkTree(folder, isKeptIn(prefix, world))) {
      const path = prefix + name;
      if (kind !== 'link' || isChosen || !folders.has(path)) continue;
      const target = await targetOf(join(folder, name));
      if (!target || [...places.keys()].some((place) => place !== target && isWithin(place, target)))
        continue;
      const [partFolder, partPrefix] = [...places].find(([place]) => isWithin(target, place)) ?? [];
      if (partFolder === undefined) {
        links.push(path);
        places.set(target, `${path}/`);
        await collectParts(target, `${path}/`);
      } else if (
        folders.has(posix.join(partPrefix ?? '', relative(partFolder, target).replaceAll(sep, '/')))
      ) {
        links.push(path); // the part that holds the target restores its files
      }
    }
    parts.push({ prefix, links });
  };
  await collectParts(serverDir, '');
  return parts;
}

/** The target of a link, if that is a folder. */
async function targetOf(link: string): Promise<string | undefined> {
  try {
    const target = await realpath(link);
    return (await stat(target)).isDirectory() ? target : undefined;
  } catch (error) {
    if (codeOf(error) === 'ENOENT' || codeOf(error) === 'ELOOP') return undefined;
    throw error;
  }
}

/** The path of an archived file inside a part, or undefined when the file belongs to another part. */
export function pathInPart(name: string, { prefix, links }: ServerPart): string | undefined {
  if (!name.startsWith(prefix) || links.some((link) => name === link || name.startsWith(`${link}/`))) {
    return undefined;
  }
  return name.slice(prefix.length);
}

interface LinksNote {
  readonly restoreId?: string;
  readonly links: readonly string[];
  /** Whether these folders get their old content back. Decided while a folder is missing, for when it returns. */
  readonly isUndone?: boolean;
}

/** Records the links of a restore while it runs, so that the next service can finish or undo it after a crash. */
export async function recordingLinks(
  serverDir: string,
  restoreId: string,
  parts: readonly ServerPart[],
  restore: () => Promise<void>,
): Promise<void> {
  const links = parts.flatMap((part) => part.links);
  if (links.length === 0) return restore();
  const note: LinksNote = { restoreId, links };
  await replaceFile(join(serverDir, RESTORED_LINKS), JSON.stringify(note));
  await restore().finally(() => endInterruptedRestore(serverDir));
}

/**
 * Finishes or undoes a restore that an earlier service left incomplete. The server folder is replaced last, so the
 * linked folders keep their new content only if the server folder has its own. Returns a linked folder that is missing:
 * its restore ends when its drive is connected again.
 */
export async function endInterruptedRestore(serverDir: string): Promise<string | undefined> {
  const world = await worldNameOf(serverDir);
  await endInterruptedExchanges(serverDir, { isKept: isKeptIn('', world) });
  const note = join(serverDir, RESTORED_LINKS);
  const { restoreId, links, ...decided } = await readLinksNote(note);
  const isUndone = decided.isUndone ?? restoreId !== (await readRestoreNote())?.restoreId;
  const missing: string[] = [];
  // Reversed, because a link inside a linked folder can only be followed when that folder is in place.
  for (const link of links.toReversed()) {
    const folder = join(serverDir, link);
    await endInterruptedExchanges(folder, { isKept: isKeptIn(`${link}/`, world), isUndone });
    const isInMissing = missing.some((other) => link.startsWith(`${other}/`));
    if (isInMissing || ((await isThere(folder)) && !(await exists(folder)))) missing.unshift(link);
  }
  const outermost = missing.at(-1);
  if (outermost === undefined) {
    await rm(note, { force: true });
    return undefined;
  }
  await replaceFile(note, JSON.stringify({ links: missing, isUndone } satisfies LinksNote));
  return realFolderPath(join(serverDir, outermost));
}

async function readLinksNote(path: string): Promise<LinksNote> {
  try {
    const { links, ...note }: Partial<LinksNote> = JSON.parse(await readFile(path, 'utf8'));
    return { ...note, links: Array.isArray(links) ? links.filter(isInnerPath) : [] };
  } catch (error) {
    if (codeOf(error) === 'ENOENT' || error instanceof SyntaxError) return { links: [] };
    throw error;
  }
}
