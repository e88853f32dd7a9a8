import { unlink } from 'node:fs/promises';
import { join } from 'node:path';
import { digestOf } from '#node/download';
import { readModIds } from '#node/jar-identity';
import { JsonFile } from '#node/json-file';
import type { ContentRecord, InstalledJar } from '#shared/types/content-record';
import { config } from '../configuration';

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

function parse(read: unknown): ContentRecord | undefined {
  const { jars } = (read ?? {}) as Partial<ContentRecord>;
  return Array.isArray(jars) ? { version: 1, jars: jars.filter(isInstalledJar) } : undefined;
}

let opened: JsonFile<ContentRecord> | undefined;

function record(): JsonFile<ContentRecord> {
  const path = join(config().serverDir, NAME);
  if (opened?.path !== path) {
    opened = new JsonFile(path, { parse, initial: () => ({ version: 1, jars: [] }), space: 2 });
  }
  return opened;
}

const pathOf = (jar: Pick<InstalledJar, 'path'>) => join(config().serverDir, jar.path);

export const readInstalledJars = async (): Promise<readonly InstalledJar[]> => (await record().read()).jars;

/**
 * Notes jars that are in their places now, in place of what was noted of the same paths. One that is switched off lies
 * elsewhere than it is noted.
 */
export async function noteInstalledJars(
  jars: readonly Omit<InstalledJar, 'sha512' | 'modIds'>[],
  placeOf: (jar: Pick<InstalledJar, 'path'>) => string = pathOf,
): Promise<readonly InstalledJar[]> {
  const noted: InstalledJar[] = [];
  for (const jar of jars) {
    const sha512 = await digestOf(placeOf(jar));
    if (sha512) noted.push({ ...jar, modIds: await readModIds(placeOf(jar)), sha512 });
  }
  const paths = new Set(noted.map(({ path }) => path));
  if (noted.length > 0) {
    await record().update(({ version, jars: known }) => ({
      version,
      jars: [...known.filter(({ path }) => !paths.has(path)), ...noted],
    }));
  }
  return noted;
}

export async function forgetInstalledJars(paths: readonly string[]): Promise<void> {
  if (!(await readInstalledJars()).some(({ path }) => paths.includes(path))) return;
  await record().update(({ version, jars }) => ({
    version,
    jars: jars.filter(({ path }) => !paths.includes(path)),
  }));
}

/** Whether a jar lies where it was installed, as it was installed. */
export const isUntouched = async (jar: InstalledJar): Promise<boolean> =>
  (await digestOf(pathOf(jar))) === jar.sha512;

/** Removes a jar that was installed, unless the user has changed it. Answers whether it did. */
export async function removeInstalledJar(jar: InstalledJar): Promise<boolean> {
  if (!(await isUntouched(jar))) return false;
  try {
    await unlink(pathOf(jar));
  } catch {
    return false; // in use: the next time
  }
  await forgetInstalledJars([jar.path]);
  return true;
}
