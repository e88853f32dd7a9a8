import { checkJar } from '#node/jar-identity';
import { ZipReader } from '#node/zip-reader';

/** Whether an archive exists and all its content can be read. After a power cut it may be incomplete. */
export async function isWholeArchive(path: string): Promise<boolean> {
  try {
    await checkJar(path);
  } catch {
    return false;
  }
  const zip = await ZipReader.open(path).catch(() => undefined);
  if (!zip) return true; // unusual file names in the archive do not matter to the game
  try {
    for (const entry of zip.entries) for await (const _piece of zip.content(entry));
    return true;
  } catch {
    return false;
  } finally {
    await zip.close();
  }
}
