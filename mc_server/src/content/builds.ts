import { readdir, unlink } from 'node:fs/promises';
import { join } from 'node:path';
import { ZipReader } from '#node/zip-reader';
import { logWarn } from '../log';

/** What Fabric and Quilt know a mod by, whatever its file is called. */
async function modIdOf(jar: string): Promise<string | undefined> {
  const zip = await ZipReader.open(jar);
  try {
    const read = async (path: string) => {
      const entry = zip.entries.find((candidate) => candidate.path === path);
      return entry && JSON.parse((await zip.read(entry)).toString('utf8'));
    };
    return (await read('quilt.mod.json'))?.quilt_loader?.id ?? (await read('fabric.mod.json'))?.id;
  } finally {
    await zip.close();
  }
}

/** Deletes other builds of a mod beside the one that is to stay. Loaders may refuse to start with two. */
export async function removeOtherBuilds(folder: string, fileName: string): Promise<void> {
  const idOf = (name: string) => modIdOf(join(folder, name)).catch(() => undefined);
  const id = await idOf(fileName);
  if (id === undefined) return;
  for (const name of await readdir(folder)) {
    if (name === fileName || !/\.jar$/i.test(name) || (await idOf(name)) !== id) continue;
    await unlink(join(folder, name)).catch((error) => logWarn(`[Mods] ${name} cannot be removed:`, error));
  }
}
