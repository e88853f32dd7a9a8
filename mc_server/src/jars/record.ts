import { unlink } from 'node:fs/promises';
import { join } from 'node:path';
import { digestOf } from '#node/download';
import { readModIds } from '#node/jar-identity';
import { JsonFile } from '#node/json-file';
import { createLimiter } from '#node/limiter';
import { exists } from '#node/places';
import type { ContentRecord, InstalledJar, JarChange, LeavingJar } from '#shared/types/content-record';
import { config } from '../configuration';
import { logWarn } from '../log';

/*
 * Which jars of a server folder this application has installed. What else lies there is the user's, and so is a jar
 * that they have changed since: neither is ever removed or replaced by itself. The record lies beside the jars, so that
 * it is saved, restored and moved with them.
 */

const NAME = join('.vezorivarive', 'installed-content.json');

const isInstalledJar = (value: unknown): value is InstalledJar => {
  const { path, sha512 } = (value ?? {}) as Partial<InstalledJar>;
  return typeof path === 'string' && typeof sha512 === 'string';
};

const isChange = (value: unknown): value is JarChange => {
  const { path, jar, leaving = [] } = (value ?? {}) as Partial<JarChange>;
  const isRight = jar === undefined || isInstalledJar(jar);
  return typeof path === 'string' && isRight && Array.isArray(leaving) && leaving.every(isInstalledJar);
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
    if (opened?.file === file) opened = undefined; // the next one tries again
    throw error;
  }
  return file;
}

/** Finds out how far the changes came that an earlier service did not end, and ends them. */
async function settleAll(file: JsonFile<ContentRecord>): Promise<void> {
  const { changing = [] } = await file.read();
  if (changing.length > 0) await settle(file, changing);
}

/** Tries again to delete what could not be deleted when other builds took its place: the game had it open. */
export async function removeLeftJars(): Promise<void> {
  const file = await record();
  const { changing = [] } = await file.read();
  const left = changing.filter(({ jar, leaving }) => jar && leaving);
  if (left.length > 0) await settle(file, left);
}

const placeOf = (path: string) => join(config().serverDir, path);

/** A jar that is switched off lies in a folder beside, and is noted as if it were not. */
const pathsOf = (path: string): readonly string[] => [path, path.replace('/', '-disabled/')];

/** Of a jar that is there, but that another program holds: it may be any. */
const UNREADABLE = 'unreadable';

/** Undefined only where no jar lies. */
async function digestAt(path: string): Promise<string | undefined> {
  const place = placeOf(path);
  return (await digestOf(place)) ?? ((await exists(place)) ? UNREADABLE : undefined);
}

type EndedChange = JarChange & { readonly isDone: boolean };

async function settle(file: JsonFile<ContentRecord>, changes: readonly JarChange[]): Promise<void> {
  const ended: EndedChange[] = [];
  for (const change of changes) {
    const { path, jar, leaving = [] } = change;
    const digests = await Promise.all(pathsOf(path).map(digestAt));
    const isDone = jar ? digests.includes(jar.sha512) : digests.every((digest) => digest === undefined);
    if (isDone) await removeLeaving(leaving);
    ended.push({ ...change, isDone });
  }
  await end(file, ended);
}

/** What cannot be deleted stays on record, and the next service tries again. */
async function removeLeaving(leaving: readonly LeavingJar[]): Promise<void> {
  for (const { path, sha512 } of leaving) {
    try {
      if ((await digestOf(placeOf(path))) === sha512) await unlink(placeOf(path));
    } catch (error) {
      logWarn(`[Mods] ${path} cannot be removed:`, error);
    }
  }
}

const listedPath = (path: string) => path.replace('-disabled/', '/');

/** Notes what has become of changes. */
async function end(file: JsonFile<ContentRecord>, changes: readonly EndedChange[]): Promise<void> {
  const gone = new Set<string>();
  const unfinished: JarChange[] = [];
  for (const { isDone, ...change } of changes) {
    if (!isDone) continue;
    gone.add(change.path);
    const stuck: LeavingJar[] = [];
    for (const leaving of change.leaving ?? []) {
      const listed = listedPath(leaving.path);
      const digests = await Promise.all(pathsOf(listed).map(digestAt));
      if (digests.every((digest) => digest === undefined)) gone.add(listed);
      const left = digests[pathsOf(listed).indexOf(leaving.path)];
      if (left === leaving.sha512 || left === UNREADABLE) stuck.push(leaving);
    }
    if (change.jar && stuck.length > 0) unfinished.push({ ...change, leaving: stuck });
  }
  const ended = new Set(changes.map(({ path }) => path));
  const arrived = changes.flatMap(({ isDone, jar }) => (isDone && jar ? [jar] : []));
  await file.update(({ jars, changing = [] }) => {
    const left = [...changing.filter(({ path }) => !ended.has(path)), ...unfinished];
    return {
      version: 1,
      jars: [...jars.filter(({ path }) => !gone.has(path)), ...arrived],
      ...(left.length > 0 && { changing: left }),
    };
  });
}

/** Notes changes before they are made. What comes back is no longer to go for something else. */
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

/** Changes a jar together with what is noted of it: whenever the service is killed, the next one finds both alike. */
async function changeJar(change: JarChange, work: () => Promise<void>): Promise<void> {
  const file = await begin([change]);
  try {
    await work();
  } catch (error) {
    await settle(file, [change]);
    throw error;
  }
  await removeLeaving(change.leaving ?? []);
  await end(file, [{ ...change, isDone: true }]);
}

const pathOf = (jar: Pick<InstalledJar, 'path'>) => placeOf(jar.path);

export const readInstalledJars = async (): Promise<readonly InstalledJar[]> =>
  (await (await record()).read()).jars;

type KnownOfJar = Omit<InstalledJar, 'sha512' | 'modIds'>;

async function identified(jar: KnownOfJar, file: string): Promise<InstalledJar | undefined> {
  const [sha512, modIds] = await Promise.all([digestOf(file), readModIds(file)]);
  return sha512 ? { ...jar, modIds, sha512 } : undefined;
}

/** Notes jars that are in their places now, in place of what was noted of the same paths. */
export async function noteInstalledJars(jars: readonly KnownOfJar[]): Promise<void> {
  const found = await Promise.all(jars.map((jar) => identified(jar, pathOf(jar))));
  const noted = found.filter((jar) => jar !== undefined);
  if (noted.length > 0) await noteJars(noted);
}

async function noteJars(noted: readonly InstalledJar[]): Promise<void> {
  const paths = new Set(noted.map(({ path }) => path));
  await (await record()).update((stored) => ({
    ...stored,
    jars: [...stored.jars.filter(({ path }) => !paths.has(path)), ...noted],
  }));
}

/**
 * Decides about a jar that has come and is not in its place yet, when it shows what is in it. Answers the files that go
 * for it; nothing when it is not to come, because something else does as well.
 */
export type MakeRoom = (jar: InstalledJar) => Promise<readonly LeavingJar[] | undefined>;

/**
 * Notes a jar that lies in `file`, and has `put` bring it to its place. One that is not to come is noted all the same, by
 * which its mod is known from then on.
 */
export async function putInstalledJar(
  known: KnownOfJar,
  file: string,
  put: () => Promise<void>,
  makeRoom: MakeRoom,
): Promise<InstalledJar> {
  const jar = await identified(known, file);
  if (!jar) throw new Error(`${file} cannot be read`);
  const leaving = await makeRoom(jar);
  if (leaving) await changeJar(changeOf(jar, leaving), put);
  else await noteJars([jar]);
  return jar;
}

const changeOf = (jar: InstalledJar, leaving: readonly LeavingJar[]): JarChange => ({
  path: jar.path,
  jar,
  ...(leaving.length > 0 && { leaving: leaving.map(({ path, sha512 }) => ({ path, sha512 })) }),
});

/** Notes the jars that lie below a folder, and has `put` bring all of them to their places. */
export async function putInstalledJars(
  known: readonly KnownOfJar[],
  folder: string,
  put: () => Promise<void>,
  makeRoom: (jar: InstalledJar) => readonly LeavingJar[],
): Promise<void> {
  const limit = createLimiter(8); // a pack may have hundreds
  const found = await Promise.all(known.map((jar) => limit(() => identified(jar, join(folder, jar.path)))));
  const changes = found.flatMap((jar) => (jar ? [changeOf(jar, makeRoom(jar))] : []));
  const file = await begin(changes);
  try {
    await put();
  } finally {
    await settle(file, changes);
  }
}

/** The files of a name that are there, switched on or off. */
export async function findJars(path: string): Promise<readonly LeavingJar[]> {
  const found = pathsOf(path).map(async (place) => ({ path: place, sha512: await digestOf(placeOf(place)) }));
  return (await Promise.all(found)).flatMap(({ path, sha512 }) => (sha512 ? [{ path, sha512 }] : []));
}

/** Has `remove` delete a jar, and forgets it if it was installed. */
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

/** Lets every jar stay until the user removes it, whatever the server's list names. */
export async function unlistInstalledJars(): Promise<void> {
  if (!(await readInstalledJars()).some(({ isListed }) => isListed)) return;
  await (await record()).update((stored) => ({
    ...stored,
    jars: stored.jars.map((jar) => ({ ...jar, isListed: undefined })),
  }));
}

/** Whether a jar lies where it was installed, as it was installed. */
export const isUntouched = async (jar: InstalledJar): Promise<boolean> =>
  (await digestOf(pathOf(jar))) === jar.sha512;

/** Removes a jar that was installed, unless the user has changed it. Answers whether it did. */
export async function removeInstalledJar(jar: InstalledJar): Promise<boolean> {
  if (!(await isUntouched(jar))) return false;
  try {
    await deleteInstalledJar(jar.path, () => unlink(pathOf(jar)));
    return true;
  } catch {
    return false; // in use: the next time
  }
}
