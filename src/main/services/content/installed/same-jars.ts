import { join } from 'node:path';
import { readContentRecord } from '#node/content-record';
import { FailureError } from '#node/failure';
import { readModIds } from '#node/jar-identity';
import { createLimiter } from '#node/limiter';
import { withJarEnding } from '#shared/rules/file-names';
import { askService, type McServerConnection } from '../../servers/control-service';
import { type ContentKind, readJars } from './folders';

interface OwnJar {
  readonly path: string;
  /** The file name on the server. */
  readonly name: string;
}

interface SameJar {
  /** The file names on the server: the user's file and its duplicate. */
  readonly own: string;
  readonly file: string;
  /** The mod or plugin id in both files. */
  readonly id: string;
}

/** Finds files of the user with the same mod or plugin as another of these files or an enabled jar on the server. */
async function findSameJars(
  serverPath: string,
  kind: ContentKind,
  own: readonly OwnJar[],
): Promise<readonly SameJar[]> {
  const limit = createLimiter(8); // a modpack may have hundreds
  const identify = (jars: readonly OwnJar[]) =>
    Promise.all(
      jars.map(({ path, name }) =>
        limit(async () => ({ file: name, id: (await readModIds(path))[0] ?? '' })),
      ),
    );
  const mine = (await identify(own)).filter(({ id }) => id !== '');
  if (mine.length === 0) return [];
  const { active } = await readJars(serverPath, kind);
  const isMine = (file: string) => own.some(({ name }) => name.toLowerCase() === file.toLowerCase());
  const others = active.filter((file) => !isMine(file));
  const all = [
    ...mine,
    ...(await identify(others.map((name) => ({ path: join(serverPath, kind, name), name })))),
  ];
  // Servers ignore upper and lower case in plugin names.
  const isSame = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();
  return mine.flatMap(({ file: name, id }) =>
    all.flatMap((other) =>
      !isSame(other.file, name) && isSame(other.id, id) ? [{ own: name, file: other.file, id }] : [],
    ),
  );
}

/** Throws if the server would load a mod or plugin twice with these files enabled. */
export async function checkNoSameJar(
  serverPath: string,
  kind: ContentKind,
  own: readonly OwnJar[],
): Promise<void> {
  const [same] = await findSameJars(serverPath, kind, own);
  if (!same) return;
  const isChosen = own.some(({ name }) => name === same.file);
  const values = { file: same.own, name: same.id, other: same.file };
  throw new FailureError(isChosen ? 'sameJarTwice' : 'sameJarThere', values);
}

/**
 * Chooses the name for a file of the user on the server. The file replaces a jar whose name differs at most in upper and
 * lower case, but if that is another mod or plugin, the file gets a numbered name.
 */
export async function withFreeName(
  server: { readonly serverPath: string; readonly kind: ContentKind },
  given: OwnJar,
  nextNumber = 2,
): Promise<OwnJar> {
  const { serverPath, kind } = server;
  const jar = { ...given, name: withJarEnding(given.name) };
  const { active } = await readJars(serverPath, kind);
  const file = active.find((name) => name.toLowerCase() === jar.name.toLowerCase());
  if (file === undefined) return jar;
  const [[own], [other]] = await Promise.all([
    readModIds(jar.path),
    readModIds(join(serverPath, kind, file)),
  ]);
  if (!own || !other || own.toLowerCase() === other.toLowerCase()) return { ...jar, name: file };
  const name = jar.name.replace(/(?: \(\d+\))?(?=\.jar$)/i, ` (${nextNumber})`);
  return withFreeName(server, { ...jar, name }, nextNumber + 1);
}

/**
 * Removes installed mods or plugins that the user has also added as files, because servers do not accept duplicates.
 * Returns the names of the removed files.
 */
export async function removeDuplicatesOfUserJars(
  service: McServerConnection,
  serverPath: string,
  kind: ContentKind,
  own: readonly string[],
): Promise<readonly string[]> {
  const { jars } = await readContentRecord(serverPath);
  const isOurs = (file: string) => !own.includes(file) && jars.some(({ path }) => path === `${kind}/${file}`);
  const files = own.map((name) => ({ path: join(serverPath, kind, name), name }));
  const same = await findSameJars(serverPath, kind, files);
  const gone = new Set(same.map(({ file }) => file).filter(isOurs));
  for (const fileName of gone) {
    const body = { fileName };
    await (kind === 'mods'
      ? askService(service, 'DELETE /mods', { body })
      : askService(service, 'DELETE /plugins', { body }));
  }
  return [...gone];
}
