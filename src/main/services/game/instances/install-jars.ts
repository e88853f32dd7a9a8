import { readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { checkJar, readModIds } from '#node/jar-identity';
import { mapConcurrently } from '#node/map-concurrently';
import { replaceFile, replaceWithCopy } from '#node/safe-file';
import type { FoundJar } from './found-jars';
import { jarsIn, normalizeJarFileName } from './jar-names';

/** The jar that provides a required mod, with the size and time of its last check. */
interface PlacedJar {
  readonly file: string;
  readonly size: number;
  readonly mtimeMs: number;
  readonly version?: string;
  /** The jar belongs to the player or to a modpack. */
  readonly isOthers?: true;
}

interface InstallRecord {
  /** The names of the jars that this application installed. */
  readonly jars: readonly string[];
  /** By the key of the required mod. */
  readonly placed: Readonly<Record<string, PlacedJar>>;
}

/** A mod that must be in the mods folder of an instance. */
export interface NeededJar {
  readonly key: string;
  /** Undefined when any installed version is accepted. */
  readonly version?: string;
  readonly find: (signal: AbortSignal) => Promise<FoundJar>;
}

interface InstallOptions {
  readonly instanceDir: string;
  /** The file in the instance that lists the installed jars. */
  readonly recordName: string;
  /** Names of jars that now belong to a modpack. */
  readonly kept: ReadonlySet<string>;
  readonly signal: AbortSignal;
}

const MAX_PARALLEL = 8;

/** A missing or damaged file counts as empty, so that no jar is deleted. */
async function readInstallRecord(path: string): Promise<InstallRecord> {
  try {
    const { jars, placed } = Object(JSON.parse(await readFile(path, 'utf8')));
    return {
      jars: (Array.isArray(jars) ? jars : []).flatMap((name) => normalizeJarFileName(String(name)) ?? []),
      placed: Object(placed),
    };
  } catch {
    return { jars: [], placed: {} };
  }
}

/** The jar that provides a mod in an instance, according to its record. */
export const readPlacedJar = async (recordPath: string, key: string): Promise<PlacedJar | undefined> =>
  (await readInstallRecord(recordPath)).placed[key];

async function readJarState(modsDir: string, file: string) {
  const { size, mtimeMs } = await stat(join(modsDir, file));
  return { file, size, mtimeMs };
}

async function isUnchanged(modsDir: string, jar: PlacedJar): Promise<boolean> {
  const state = await readJarState(modsDir, jar.file).catch(() => undefined);
  if (state?.size !== jar.size || state.mtimeMs !== jar.mtimeMs) return false;
  if (jar.isOthers) return true;
  // The jar may have been damaged when it was copied.
  return checkJar(join(modsDir, jar.file)).then(
    () => true,
    () => false,
  );
}

/** Finds the jars of the player and of modpacks in a mods folder, by file name or mod id. */
async function findOtherJars(modsDir: string, ours: ReadonlySet<string>, signal: AbortSignal) {
  const names = (await jarsIn(modsDir)).filter((name) => !ours.has(name));
  const ids = await mapConcurrently(names, MAX_PARALLEL, signal, (name) => readModIds(join(modsDir, name)));
  const byId = new Map(names.flatMap((name, index) => (ids[index] ?? []).map((id) => [id, name])));
  return async ({ fileName, path }: FoundJar): Promise<string | undefined> => {
    if (names.length === 0) return undefined;
    if (names.includes(fileName)) return fileName;
    return (await readModIds(path)).map((id) => byId.get(id)).find(Boolean);
  };
}

const writeInstallRecord = (path: string, jars: Iterable<string>, placed: InstallRecord['placed']) => {
  const names = [...new Set(jars)].toSorted((one, other) => one.localeCompare(other));
  return replaceFile(path, JSON.stringify({ version: 1, jars: names, placed }, null, 2));
};

/**
 * Deletes jars that are no longer needed. Returns those that could not be deleted, because a running game
 * may use them.
 */
async function removeJars(modsDir: string, names: readonly string[], signal: AbortSignal) {
  const isGone = (name: string) =>
    rm(join(modsDir, name), { force: true }).then(
      () => true,
      () => false,
    );
  return (
    await mapConcurrently(names, MAX_PARALLEL, signal, async (name) => ((await isGone(name)) ? [] : [name]))
  ).flat();
}

/** Deletes jars whose key `isRight` rejects. */
export async function removeInstalledJars(
  isRight: (key: string) => boolean,
  { instanceDir, recordName, signal }: Omit<InstallOptions, 'kept'>,
): Promise<void> {
  const recordPath = join(instanceDir, recordName);
  const { jars, placed } = await readInstallRecord(recordPath);
  const staying = Object.entries(placed).filter(([key]) => isRight(key));
  const left = jars.filter((name) => !staying.some(([, { file }]) => file === name));
  if (left.length === 0) return;
  const held = await removeJars(join(instanceDir, 'mods'), left, signal);
  const kept = jars.filter((name) => !left.includes(name));
  await writeInstallRecord(recordPath, [...kept, ...held], Object.fromEntries(staying));
}

/**
 * Installs the required jars in an instance and deletes those that are no longer required. Jars of the
 * player or a modpack stay, and are used if they contain a required mod, because a loader refuses duplicate
 * mods. Nothing is changed until all missing jars are downloaded.
 */
export async function installJars(
  needs: readonly NeededJar[],
  { instanceDir, recordName, kept, signal }: InstallOptions,
): Promise<void> {
  const recordPath = join(instanceDir, recordName);
  const modsDir = join(instanceDir, 'mods');
  const before = await readInstallRecord(recordPath);
  const placed = new Map<string, PlacedJar>();
  await Promise.all(
    needs.map(async ({ key, version }) => {
      const jar = before.placed[key];
      const isWanted = jar && (version === undefined || jar.version === version);
      if (isWanted && (await isUnchanged(modsDir, jar))) placed.set(key, jar);
    }),
  );
  const staying = new Set(Array.from(placed.values(), ({ file }) => file));
  const former = before.jars.filter((name) => !staying.has(name) && !kept.has(name));
  const missing = needs.filter(({ key }) => !placed.has(key));
  if (former.length === 0 && missing.length === 0) return;

  const foundJars = await mapConcurrently(missing, MAX_PARALLEL, signal, async (need, ended) => ({
    need,
    jar: await need.find(ended),
  }));
  const ours = before.jars.filter((name) => !kept.has(name));
  const findReplacement =
    missing.length > 0 ? await findOtherJars(modsDir, new Set(ours), signal) : undefined;
  const jars = await mapConcurrently(foundJars, MAX_PARALLEL, signal, async (one) => ({
    ...one,
    other: await findReplacement?.(one.jar),
  }));
  const added = jars.flatMap(({ jar, other }) => (other ? [] : jar.fileName));
  // Written before the copying, so that after an interruption the next start knows which jars it may delete.
  await writeInstallRecord(recordPath, [...ours, ...added], Object.fromEntries(placed));

  const left = former.filter((name) => !added.includes(name));
  const held = await removeJars(modsDir, left, signal);
  await mapConcurrently(jars, MAX_PARALLEL, signal, async ({ need, jar, other }, ended) => {
    if (!other) {
      await replaceWithCopy(join(modsDir, jar.fileName), jar.path, {
        isOftenBusy: true,
        skipsFlush: true, // an incomplete jar has another size and is copied again
        signal: ended,
      });
    }
    const now = await readJarState(modsDir, other ?? jar.fileName);
    placed.set(need.key, { ...now, version: need.version, ...(other && { isOthers: true as const }) });
  });
  const own = Array.from(placed.values()).flatMap(({ file, isOthers }) => (isOthers ? [] : file));
  await writeInstallRecord(recordPath, [...own, ...held], Object.fromEntries(placed));
}
