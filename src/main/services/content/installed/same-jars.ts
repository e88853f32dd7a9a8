import { join } from 'node:path';
import { FailureError } from '#node/failure';
import { readModIds } from '#node/jar-identity';
import { createLimiter } from '#node/limiter';
import { askService, type McServerConnection } from '../../servers/control-service';
import { type ContentKind, readContentRecord, readJars } from './folders';

interface OwnJar {
  readonly path: string;
  /** The name that it has on the server, or will have. */
  readonly name: string;
}

interface SameJar {
  /** The user's file, and the other one, by their names on the server. */
  readonly own: string;
  readonly file: string;
  /** What both say they are. */
  readonly id: string;
}

/** Files of the user that are the same mod or plugin as another one of theirs, or as one that is switched on there. */
export async function findSameJars(
  serverPath: string,
  kind: ContentKind,
  own: readonly OwnJar[],
): Promise<readonly SameJar[]> {
  const limit = createLimiter(8); // a pack may have hundreds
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
  // Servers do not tell plugins apart by their capitals.
  const isSame = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();
  return mine.flatMap(({ file: name, id }) =>
    all.flatMap((other) =>
      !isSame(other.file, name) && isSame(other.id, id) ? [{ own: name, file: other.file, id }] : [],
    ),
  );
}

/**
 * A file of the user as it is to lie on the server: over one whose name differs at most in capitals. Fails when that one
 * is another mod or plugin.
 */
export async function withFreeName(
  { serverPath, kind }: { readonly serverPath: string; readonly kind: ContentKind },
  jar: OwnJar,
): Promise<OwnJar> {
  const { active } = await readJars(serverPath, kind);
  const file = active.find((name) => name.toLowerCase() === jar.name.toLowerCase());
  if (file === undefined) return jar;
  const [[name], [other]] = await Promise.all([
    readModIds(jar.path),
    readModIds(join(serverPath, kind, file)),
  ]);
  if (name && other && name.toLowerCase() !== other.toLowerCase()) {
    throw new FailureError('fileNameTaken', { name, file, other });
  }
  return { ...jar, name: file };
}

/**
 * Takes away what was installed for a new server and is also among the user's own files there: those were chosen, and no
 * server takes a mod or plugin twice. Returns the names of what has gone.
 */
export async function giveWayToOwnJars(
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
