import { readdir } from 'node:fs/promises';
import { entryPath } from '#node/archive';
import { isJar } from '#shared/rules/file-names';

/** The plain file name of a jar in text from outside; undefined when it is not valid. */
export function normalizeJarFileName(given: string | undefined): string | undefined {
  const name =
    (given ?? '')
      .trim()
      .split(/[/\\]/)
      .at(-1)
      ?.replace(/(\.jar)\.jar$/i, '$1') ?? '';
  try {
    return /.\.jar$/i.test(name) ? entryPath(name) : undefined;
  } catch {
    return undefined;
  }
}

/** The names of the jars in a folder; empty when the folder does not exist. */
export const jarsIn = async (folder: string): Promise<readonly string[]> =>
  (await readdir(folder, { withFileTypes: true }).catch(() => []))
    .filter((entry) => entry.isFile() && isJar(entry.name))
    .map(({ name }) => name);

/** Finds a jar by name, ignoring case if necessary. */
export async function findJarCaseInsensitive(folder: string, name: string): Promise<string | undefined> {
  const jars = await jarsIn(folder);
  return jars.find((jar) => jar === name) ?? jars.find((jar) => jar.toLowerCase() === name.toLowerCase());
}
