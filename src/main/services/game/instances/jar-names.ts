import { readdir } from 'node:fs/promises';
import { entryPath } from '#node/archive';

/** The plain name of a jar, whatever somebody else has written; undefined when it is none. */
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

/** What a folder holds of jars; nothing when it is not there. */
export const jarsIn = async (folder: string): Promise<readonly string[]> =>
  (await readdir(folder, { withFileTypes: true }).catch(() => []))
    .filter((entry) => entry.isFile() && /\.jar$/i.test(entry.name))
    .map(({ name }) => name);

/** The name under which a jar lies in a folder, which may differ in its capitals. */
export async function findJarCaseInsensitive(folder: string, name: string): Promise<string | undefined> {
  const jars = await jarsIn(folder);
  return jars.find((jar) => jar === name) ?? jars.find((jar) => jar.toLowerCase() === name.toLowerCase());
}
