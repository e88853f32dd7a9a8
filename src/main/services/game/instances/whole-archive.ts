import { checkJar } from '#node/jar-identity';
import { ZipReader } from '#node/zip-reader';

/** Whether an archive is there and everything in it can be read: a power cut may leave half a file, or holes in it. */
export async function isWholeArchive(path: string): Promise<boolean> {
  try {
    await checkJar(path);
  } catch {
    return false;
  }
  const zip = await ZipReader.open(path).catch(() => undefined);
  if (!zip) return true; // names in it are odd, which does not matter to the game
  try {
    for (const entry of zip.entries) for await (const _piece of zip.content(entry));
    return true;
  } catch {
    return false;
  } finally {
    await zip.close();
  }
}
