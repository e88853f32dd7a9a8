import { posix } from 'node:path';

interface Listed {
  readonly name: string;
  readonly isFolder: boolean;
}

/**
 * The folder in which the content of an archive begins: packs and worlds are often inside one or two further folders.
 * Files that operating systems add are ignored. Returns a relative path with forward slashes, empty for the top.
 */
export async function contentRoot(
  list: (folder: string) => readonly Listed[] | Promise<readonly Listed[]>,
): Promise<string> {
  let root = '';
  for (let depth = 0; depth < 2; depth++) {
    const entries = await list(root);
    const [only, ...others] = entries.filter(({ name }) => !name.startsWith('__') && name !== '.DS_Store');
    if (!only?.isFolder || others.length > 0) break;
    root = posix.join(root, only.name);
  }
  return root;
}
