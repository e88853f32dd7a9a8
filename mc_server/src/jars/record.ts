import { unlink } from 'node:fs/promises';
import { join } from 'node:path';
import { isInnerPath } from '#node/archive';
import { digestOf } from '#node/download';
import { readModIds } from '#node/jar-identity';
import { JsonFile } from '#node/json-file';
import { createLimiter } from '#node/limiter';
import { exists } from '#node/paths';
import type { ContentRecord, InstalledJar, JarChange, LeavingJar } from '#shared/types/content-record';
import { config } from '../configuration';
import { logWarn } from '../log';

/*
 * Records which jars of a server folder this application has installed. All other jars, and those that were changed
 * since, are the user's and are never removed or replaced automatically. The record is stored beside the jars, so
 * that it is backed up, restored and moved with them.
 */

const NAME = join('.vezorivarive', 'installed-content.json');

/** The folder may come from another person, whose record must not name files of other servers. */
const isInstalledJar = (value: unknown): value is InstalledJar => {
  const { path, sha512 } = (value ?? {}) as Partial<InstalledJar>;
  return isInnerPath(path) && typeof sha512 === 'string';
};

const isChange = (value: unknown): value is JarChange => {
  const { path, jar, leaving = [] } = (value ?? {}) as Partial<JarChange>;
  const isRight = jar === undefined || isInstalledJar(jar);
  return isInnerPath(path) && isRight && Array.isArray(leaving) && leaving.every(isInstalledJar);
};

function parse(read: unknown): ContentRecord | undefined {
  const { jars, changing } = (read ?? {}) as Partial<ContentRecord>;
  if (!Array.isArray(jars)) return undefined;
  return {
    version: 1,
    jars: jars.filter(isInstalledJar),
    ...(Array.isArray(changing) && { changing: changing.filter(isChange) }),
  };
}

let opened: { readonly file: JsonFile<ContentRecord>; readonly isSettled: Promise<void> } | undefined;

async function record(): Promise<JsonFile<ContentRecord>> {
  const path = join(config().serverDir, NAME);
  if (opened?.file.path !== path) {
    const file = new JsonFile<ContentRecord>(path, {
      parse,
      initial: () => ({ version: 1, jars: [] }),
      space: 2,
    });
    opened = { file, isSettled: settleAll(file) };
  }
  const { file, isSettled } = opened;
  try {
    await isSettled;
  } catch (error) {
    if (opened?.file === file) opened = undefined; // the next call tries again
    throw error;
  }
  return file;
}

/** Finishes changes that an earlier service left incomplete. */
async function settleAll(file: JsonFile<ContentRecord>): Promise<void> {
  const { changing = [] } = await file.read();
  if (changing.length > 0) await settle(file, changing);
}

/** Deletes replaced jars that could not be deleted earlier, because the game had them open. */
export async function removeLeftoverJars(): Promise<void> {
  const file = await record();
  const { changing = [] } = await file.read();
  const left = changing.filter(({ jar, leaving }) => jar && leaving);
  if (left.length > 0) await settle(file, left);
}

const pathInServer = (path: string) => join(config().serverDir, path);

/** Disabled jars are recorded under the path of an enabled one, but stored in a folder beside. */
const enabledAndDisabledPaths = (path: string): readonly string[] => [path, path.replace('/', '-disabled/')];

/** Stands for the digest of a jar that another program has locked. */
const UNREADABLE = 'unreadable';

/** Returns undefined only when the jar does not exist. */
async function digestAt(path: string): Promise<string | undefined> {
  const place = pathInServer(path);
  return (await digestOf(place)) ?? ((await exists(place)) ? UNREADABLE : undefined);
}

type EndedChange = JarChange & { readonly isDone: boolean };

async function settle(file: JsonFile<ContentRecord>, changes: readonly JarChange[]): Promise<void> {
  const ended: EndedChange[] = [];
  for (const change of changes) {
    const { path, jar, leaving = [] } = change;
    const digests = await Promise.all(enabledAndDisabledPaths(path).map(digestAt));
    const isDone = jar ? digests.includes(jar.sha512) : digests.every((digest) => digest === undefined);
    if (isDone) await deleteReplacedJars(leaving);
    ended.push({ ...change, isDone });
  }
  await end(file, ended);
}

/** Deletes replaced jars. A jar that cannot be deleted stays on record until the next content sync. */
async function deleteReplacedJars(leaving: readonly LeavingJar[]): Promise<void> {
  for (const { path, sha512 } of leaving) {
    try {
      if ((await digestOf(pathInServer(path))) === sha512) await unlink(pathInServer(path));
    } catch (error) {
      logWarn(`[Mods] ${path} cannot be removed:`, error);
    }
  }
}

const listedPath = (path: string) => path.replace('-disabled/', '/');

/** Records the results of changes. */
async function end(file: JsonFile<ContentRecord>, changes: readonly EndedChange[]): Promise<void> {
  const removedPaths = new Set<string>();
  const unfinished: JarChange[] = [];
  for (const { isDone, ...change } of changes) {
    if (!isDone) continue;
    removedPaths.add(change.path);
    const stuck: LeavingJar[] = [];
    for (const leaving of change.leaving ?? []) {
      const listed = listedPath(leaving.path);
      const digests = await Promise.all(enabledAndDisabledPaths(listed).map(digestAt));
      if (digests.every((digest) => digest === undefined)) removedPaths.add(listed);
      const left = digests[enabledAndDisabledPaths(listed).indexOf(leaving.path)];
      if (left === leaving.sha512 || left === UNREADABLE) stuck.push(leaving);
    }
    if (change.jar && stuck.length > 0) unfinished.push({ ...change, leaving: stuck });
  }
  const ended = new Set(changes.map(({ path }) => path));
  const added = changes.flatMap(({ isDone, jar }) => (isDone && jar ? [jar] : []));
  await file.update(({ jars, changing = [] }) => {
    const left = [...changing.filter(({ path }) => !ended.has(path)), ...unfinished];
    return {
      version: 1,
      jars: [...jars.filter(({ path }) => !removedPaths.has(path)), ...added],
      ...(left.length > 0 && { changing: left }),
    };
  });
}

/** Records changes before they are made. A jar that is installed again is no longer marked for deletion. */
async function begin(changes: readonly JarChange[]): Promise<JsonFile<ContentRecord>> {
  const file = await record();
  const changed = new Set(changes.map(({ path }) => path));
  const coming = new Set(changes.flatMap(({ path, jar }) => (jar ? [path] : [])));
  await file.update((stored) => {
    const others = (stored.changing ?? []).filter(({ path }) => !changed.has(path));
    const still = others.map((other) => ({
      ...other,
      ...(other.leaving && { leaving: other.leaving.filter(({ path }) => !coming.has(listedPath(path))) }),
    }));
    return { ...stored, changing: [...still, ...changes] };
  });
  return file;
}

/** Changes a jar together with its record. When the service is killed meanwhile, the next one makes both agree. */
async function changeJar(change: JarChange, work: () => Promise<void>): Promise<void> {
  const file = await begin([change]);
  try {
    await work();
  } catch (error) {
    await settle(file, [change]);
    throw error;
  }
  await deleteReplacedJars(change.leaving ?? []);
  await end(file, [{ ...change, isDone: true }]);
}

const pathOf = (jar: Pick<InstalledJar, 'path'>) => pathInServer(jar.path);

export const readInstalledJars = async (): Promise<readonly InstalledJar[]> =>
  (await (await record()).read()).jars;

type KnownOfJar = Omit<InstalledJar, 'sha512' | 'modIds'>;

async function identified(jar: KnownOfJar, file: string): Promise<InstalledJar | undefined> {
  const [sha512, modIds] = await Promise.all([digestOf(file), readModIds(file)]);
  return sha512 ? { ...jar, modIds, sha512 } : undefined;
}

/** Records jars that are in place, and replaces earlier records of the same paths. */
export async function recordInstalledJars(jars: readonly KnownOfJar[]): Promise<void> {
  const identifiedJars = await Promise.all(jars.map((jar) => identified(jar, pathOf(jar))));
  const jarsToRecord = identifiedJars.filter((jar) => jar !== undefined);
  if (jarsToRecord.length > 0) await recordJars(jarsToRecord);
}

async function recordJars(jarsToRecord: readonly InstalledJar[]): Promise<void> {
  const paths = new Set(jarsToRecord.map(({ path }) => path));
  await (await record()).update((stored) => ({
    ...stored,
    jars: [...stored.jars.filter(({ path }) => !paths.has(path)), ...jarsToRecord],
  }));
}

/**
 * Called with the ids of a downloaded jar before it is installed. Returns the files that the jar replaces, or
 * undefined when it must not be installed because another file contains the same mod.
 */
export type FindReplacedJars = (jar: InstalledJar) => Promise<readonly LeavingJar[] | undefined>;

/**
 * Records the jar in `file` and calls `put` to move it into place. A jar that is not installed is recorded too,
 * because its mod id is needed later.
 */
export async function putInstalledJar(
  details: KnownOfJar,
  file: string,
  put: () => Promise<void>,
  findReplaced: FindReplacedJars,
): Promise<InstalledJar> {
  const jar = await identified(details, file);
  if (!jar) throw new Error(`${file} cannot be read`);
  const leaving = await findReplaced(jar);
  if (leaving) await changeJar(changeOf(jar, leaving), put);
  else await recordJars([jar]);
  return jar;
}

const changeOf = (jar: InstalledJar, leaving: readonly LeavingJar[]): JarChange => ({
  path: jar.path,
  jar,
  ...(leaving.length > 0 && { leaving: leaving.map(({ path, sha512 }) => ({ path, sha512 })) }),
});

/** Records the jars below a folder, and calls `put` to move all of them into place. */
export async function putInstalledJars(
  jars: readonly KnownOfJar[],
  folder: string,
  put: () => Promise<void>,
  findReplaced: (jar: InstalledJar) => readonly LeavingJar[],
): Promise<void> {
  const limit = createLimiter(8); // a pack may contain hundreds of jars
  const identifiedJars = await Promise.all(
    jars.map((jar) => limit(() => identified(jar, join(folder, jar.path)))),
  );
  const changes = identifiedJars.flatMap((jar) => (jar ? [changeOf(jar, findReplaced(jar))] : []));
  const file = await begin(changes);
  try {
    await put();
  } finally {
    await settle(file, changes);
  }
}

/** The existing files of a jar, enabled or disabled. */
export async function findJars(path: string): Promise<readonly LeavingJar[]> {
  const digests = enabledAndDisabledPaths(path).map(async (place) => ({
    path: place,
    sha512: await digestOf(pathInServer(place)),
  }));
  return (await Promise.all(digests)).flatMap(({ path, sha512 }) => (sha512 ? [{ path, sha512 }] : []));
}

/** Calls `remove` to delete a jar, and removes its record. */
export async function deleteInstalledJar(path: string, remove: () => Promise<void>): Promise<void> {
  const isInstalled = (await readInstalledJars()).some((jar) => jar.path === path);
  await (isInstalled ? changeJar({ path }, remove) : remove());
}

export async function forgetInstalledJars(paths: readonly string[]): Promise<void> {
  if (!(await readInstalledJars()).some(({ path }) => paths.includes(path))) return;
  await (await record()).update((stored) => ({
    ...stored,
    jars: stored.jars.filter(({ path }) => !paths.includes(path)),
  }));
}

/** Keeps every jar until the user removes it, even if the server's list does not name it. */
export async function unlistInstalledJars(): Promise<void> {
  if (!(await readInstalledJars()).some(({ isListed }) => isListed)) return;
  await (await record()).update((stored) => ({
    ...stored,
    jars: stored.jars.map((jar) => ({ ...jar, isListed: undefined })),
  }));
}

/** Marks jars that the server's list names, however they were installed. */
export async function listInstalledJars(isNamed: (jar: InstalledJar) => boolean): Promise<void> {
  const isNew = (jar: InstalledJar) => !jar.isListed && isNamed(jar);
  if (!(await readInstalledJars()).some(isNew)) return;
  await (await record()).update((stored) => ({
    ...stored,
    jars: stored.jars.map((jar) => (isNew(jar) ? { ...jar, isListed: true } : jar)),
  }));
}

/** Whether an installed jar still exists unchanged. */
export const isUntouched = async (jar: InstalledJar): Promise<boolean> =>
  (await digestOf(pathOf(jar))) === jar.sha512;

/** Deletes an installed jar, enabled or disabled, unless the user has changed it. Returns whether it was deleted. */
export async function removeInstalledJar(jar: InstalledJar): Promise<boolean> {
  const unchanged = (await findJars(jar.path)).filter(({ sha512 }) => sha512 === jar.sha512);
  if (unchanged.length === 0) return false;
  try {
    await deleteInstalledJar(jar.path, async () => {
      for (const { path } of unchanged) await unlink(pathInServer(path));
    });
    return true;
  } catch {
    return false; // in use, so the next call tries again
  }
}
