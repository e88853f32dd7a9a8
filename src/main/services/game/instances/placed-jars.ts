import { readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { checkJar, readModIds } from '#node/jar-identity';
import { replaceFile, replaceWithCopy } from '#node/safe-file';
import { sideBySide } from '#node/side-by-side';
import type { FoundJar } from './found-jars';
import { jarsIn, normalizeJarFileName } from './jar-names';

/** What satisfies the need for a mod, as it lay there when it was last looked at. */
interface PlacedJar {
  readonly file: string;
  readonly size: number;
  readonly mtimeMs: number;
  readonly version?: string;
  /** The player's own, or that of a modpack. */
  readonly isOthers?: true;
}

interface Note {
  /** Those that were put there, by their names. */
  readonly jars: readonly string[];
  /** By the key of the need. */
  readonly placed: Readonly<Record<string, PlacedJar>>;
}

/** A mod that has to be among those of an instance. */
export interface NeededJar {
  readonly key: string;
  /** Undefined when any will do that was found for this key. */
  readonly version?: string;
  readonly find: (signal: AbortSignal) => Promise<FoundJar>;
}

interface PlaceOptions {
  readonly instanceDir: string;
  /** The file of the instance in which it is noted what was placed. */
  readonly noteName: string;
  /** Names of jars that belong to somebody else by now. */
  readonly kept: ReadonlySet<string>;
  readonly signal: AbortSignal;
}

const AT_ONCE = 8;

/** A note that is missing or damaged knows of nothing: nothing is removed then. */
async function readNote(path: string): Promise<Note> {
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

async function look(modsDir: string, file: string) {
  const { size, mtimeMs } = await stat(join(modsDir, file));
  return { file, size, mtimeMs };
}

async function isUnchanged(modsDir: string, jar: PlacedJar): Promise<boolean> {
  const found = await look(modsDir, jar.file).catch(() => undefined);
  if (found?.size !== jar.size || found.mtimeMs !== jar.mtimeMs) return false;
  if (jar.isOthers) return true;
  // It may have been damaged when it was placed.
  return checkJar(join(modsDir, jar.file)).then(
    () => true,
    () => false,
  );
}

/** What others have put into a mods folder, by the ids of the mods in it and by the names of the files. */
async function jarsOfOthers(modsDir: string, ours: ReadonlySet<string>, signal: AbortSignal) {
  const names = (await jarsIn(modsDir)).filter((name) => !ours.has(name));
  const ids = await sideBySide(names, AT_ONCE, signal, (name) => readModIds(join(modsDir, name)));
  const byId = new Map(names.flatMap((name, index) => (ids[index] ?? []).map((id) => [id, name])));
  return async ({ fileName, path }: FoundJar): Promise<string | undefined> => {
    if (names.length === 0) return undefined;
    if (names.includes(fileName)) return fileName;
    return (await readModIds(path)).map((id) => byId.get(id)).find(Boolean);
  };
}

const writeNote = (path: string, jars: Iterable<string>, placed: Note['placed']) => {
  const names = [...new Set(jars)].toSorted((one, other) => one.localeCompare(other));
  return replaceFile(path, JSON.stringify({ version: 1, jars: names, placed }, null, 2));
};

/** Removes jars that are no longer needed, and answers those that stay: a game that still runs may hold them. */
async function removeJars(modsDir: string, names: readonly string[], signal: AbortSignal) {
  const isGone = (name: string) =>
    rm(join(modsDir, name), { force: true }).then(
      () => true,
      () => false,
    );
  return (
    await sideBySide(names, AT_ONCE, signal, async (name) => ((await isGone(name)) ? [] : [name]))
  ).flat();
}

/** Removes what was placed for needs that are not `right` any more. */
export async function removePlaced(
  isRight: (key: string) => boolean,
  { instanceDir, noteName, signal }: Omit<PlaceOptions, 'kept'>,
): Promise<void> {
  const notePath = join(instanceDir, noteName);
  const { jars, placed } = await readNote(notePath);
  const staying = Object.entries(placed).filter(([key]) => isRight(key));
  const left = jars.filter((name) => !staying.some(([, { file }]) => file === name));
  if (left.length === 0) return;
  const held = await removeJars(join(instanceDir, 'mods'), left, signal);
  const kept = jars.filter((name) => !left.includes(name));
  await writeNote(notePath, [...kept, ...held], Object.fromEntries(staying));
}

/**
 * Sees to it that the mods folder of an instance holds the needed jars, and none that were needed before. Jars that others
 * have put there stay; one that brings a needed mod serves in its place, since a loader does not take a mod twice.
 * Nothing is changed before all that is missing has been found.
 */
export async function placeJars(
  needs: readonly NeededJar[],
  { instanceDir, noteName, kept, signal }: PlaceOptions,
): Promise<void> {
  const notePath = join(instanceDir, noteName);
  const modsDir = join(instanceDir, 'mods');
  const before = await readNote(notePath);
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

  const found = await sideBySide(missing, AT_ONCE, signal, async (need, ended) => ({
    need,
    jar: await need.find(ended),
  }));
  const ours = before.jars.filter((name) => !kept.has(name));
  const placeOf = missing.length > 0 ? await jarsOfOthers(modsDir, new Set(ours), signal) : undefined;
  const jars = await sideBySide(found, AT_ONCE, signal, async (one) => ({
    ...one,
    other: await placeOf?.(one.jar),
  }));
  const added = jars.flatMap(({ jar, other }) => (other ? [] : jar.fileName));
  // What is cut short from here on is known to be ours at the next start.
  await writeNote(notePath, [...ours, ...added], Object.fromEntries(placed));

  const left = former.filter((name) => !added.includes(name));
  const held = await removeJars(modsDir, left, signal);
  await sideBySide(jars, AT_ONCE, signal, async ({ need, jar, other }, ended) => {
    if (!other) {
      await replaceWithCopy(join(modsDir, jar.fileName), jar.path, {
        isOftenBusy: true,
        isPassing: true, // half a jar has another size, and is placed anew
        signal: ended,
      });
    }
    const now = await look(modsDir, other ?? jar.fileName);
    placed.set(need.key, { ...now, version: need.version, ...(other && { isOthers: true as const }) });
  });
  const own = Array.from(placed.values()).flatMap(({ file, isOthers }) => (isOthers ? [] : file));
  await writeNote(notePath, [...own, ...held], Object.fromEntries(placed));
}
