import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path';
import { messageOf } from '../errors';
import { isWithin } from '../paths';
import { lstat, readlink, realpath, rename, rm, stat, symlink } from './disk';
import { walkTree } from './tree';

/** The direct target of a link. Further links are not followed. */
async function directTargetOf(path: string, text: string): Promise<string> {
  const end = resolve(dirname(path), text);
  const parent = dirname(end);
  return join(await realpath(parent).catch(() => parent), basename(end));
}

async function replaceLink(path: string, text: string): Promise<void> {
  const leadsToFile = await stat(path).then(
    (stats) => stats.isFile(),
    () => false,
  );
  const aside = join(dirname(path), '.vezorivarive-link');
  await rm(aside, { force: true });
  try {
    await symlink(text, aside, leadsToFile ? 'file' : 'junction');
    await rename(aside, path);
  } catch (error) {
    await rm(aside, { force: true }).catch(() => {});
    throw error;
  }
}

async function linksIn(root: string): Promise<readonly string[]> {
  const links: string[] = [];
  try {
    for await (const { name, kind } of walkTree(root, () => false)) if (kind === 'link') links.push(name);
  } catch (error) {
    console.warn(`[Files] Some links in ${root} may break:`, messageOf(error)); // the user may be allowed to move the folder but not to read it
  }
  return links;
}

/**
 * Rewrites links that would break when the folder is moved to `target`, so that they work from both places. The
 * folder may itself be a link. Throws where that is impossible, as for some links on Windows.
 */
export async function rewriteLinksForMove(folder: string, target: string): Promise<void> {
  if ((await lstat(folder)).isSymbolicLink()) {
    const path = join(await realpath(dirname(folder)), basename(folder));
    const text = await readlink(path);
    if (!isAbsolute(text)) await replaceLink(path, await directTargetOf(path, text));
    return;
  }
  const root = await realpath(folder);
  for (const name of await linksIn(root)) {
    const path = join(root, name);
    const text = await readlink(path);
    const staysInside = (place: string) => isWithin(resolve(place, dirname(name), text), place);
    if (!isAbsolute(text) && staysInside(root) && staysInside(target)) continue;
    const end = await directTargetOf(path, text);
    if (isWithin(end, root)) await replaceLink(path, relative(dirname(path), end) || '.');
    else if (!isAbsolute(text)) await replaceLink(path, end);
  }
}
