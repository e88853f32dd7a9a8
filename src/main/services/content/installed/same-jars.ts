import { join } from 'node:path';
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
  readonly file: string;
  /** What both say they are. */
  readonly id: string;
}

/** The jars of a server, switched on and under other names, that are the same mod or plugin as a file of the user. */
export async function findSameJars(
  serverPath: string,
  kind: ContentKind,
  { path, name }: OwnJar,
): Promise<readonly SameJar[]> {
  const [id] = await readModIds(path);
  if (id === undefined) return [];
  const limit = createLimiter(8); // a pack may have hundreds
  const { active } = await readJars(serverPath, kind);
  const others = active.filter((file) => file.toLowerCase() !== name.toLowerCase());
  const found = others.map((file) =>
    limit(async () => {
      const [other] = await readModIds(join(serverPath, kind, file));
      // Servers do not tell plugins apart by their capitals.
      return other?.toLowerCase() === id.toLowerCase() ? [{ file, id }] : [];
    }),
  );
  return (await Promise.all(found)).flat();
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
  const gone = new Set<string>();
  for (const name of own) {
    const same = await findSameJars(serverPath, kind, { path: join(serverPath, kind, name), name });
    for (const { file } of same) if (isOurs(file)) gone.add(file);
  }
  for (const fileName of gone) {
    const body = { fileName };
    await (kind === 'mods'
      ? askService(service, 'DELETE /mods', { body })
      : askService(service, 'DELETE /plugins', { body }));
  }
  return [...gone];
}
