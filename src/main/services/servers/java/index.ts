import { abortable } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { type InstalledJava, listInstalledJavas, managedMajorOf } from '#node/java/managed-folder';
import { removeAbandonedScratch } from '#node/java/scratch';
import type { OnStage } from '#shared/texts/stages';
import type { CachedJavaEntry, JavaCheck, WantedJava } from '#shared/types/contract/servers/java';
import { application } from '../../../application';
import type { Desktop } from '../../../shell';
import { updateServerInList } from '../list';
import { registerJavaChannels } from './handlers';
import { JavaRuntimes, type JavaSearch } from './runtimes';

export { javasFor } from './needs';
export { checkJavaRuns, getDefaultJava, probeJava } from './probe';

const runtimes = new JavaRuntimes(application.userDataDir);

export const registerJavaHandlers = (desktop: Pick<Desktop, 'chooseFiles'>): void =>
  registerJavaChannels(runtimes, desktop);

/** Removes incomplete downloads of an earlier run. Never throws. */
export const cleanupTempFiles = (): Promise<void> => removeAbandonedScratch(runtimes.root);

export interface JavaRepairOptions extends JavaSearch {
  readonly signal?: AbortSignal;
  /** The path in the record when the user wants another Java instead. */
  readonly recorded?: string;
}

/** Saves the Java of a starting server, unless the user has chosen another one since its record was read. */
export const saveJavaPath = (serverId: string, javaPath: string, recorded = 'java'): Promise<unknown> =>
  updateServerInList(serverId, (now) => ((now.javaPath ?? 'java') === recorded ? { javaPath } : {})).catch(
    (error) => console.error('[Java] The new path was not saved:', messageOf(error)),
  );

/**
 * Finds the Java for a starting server. Replaces a missing Java in the record by another one of the same major version,
 * and an incompatible runtime of the application by a compatible one. If the result is not `ok`, the user has to
 * choose.
 */
export async function checkAndFixJavaPath(
  javaPath: string,
  serverId: string,
  { signal, recorded = javaPath, ...options }: JavaRepairOptions = {},
): Promise<{ readonly ok: boolean; readonly javaPath: string }> {
  const usablePath = await abortable(runtimes.resolve(javaPath, options), signal);
  if (usablePath === undefined) return { ok: false, javaPath };
  if (usablePath !== javaPath) await saveJavaPath(serverId, usablePath, recorded);
  return { ok: true, javaPath: usablePath };
}

/**
 * Provides the Java for a new server: the chosen one, or another one of the same major version, which is downloaded if
 * necessary. Never throws.
 */
export const checkAndDownloadJava = (request: WantedJava, onStage?: OnStage): Promise<JavaCheck> =>
  runtimes.check(request, onStage);

/** Installs the newest release of a major version and returns the path of its executable. */
export const downloadAndInstallJava = (major: number, onStage?: OnStage): Promise<string> =>
  runtimes.install(major, onStage);

/** A name for a runtime that stays the same when the application updates it. */
export async function nameOfJava(javaPath: string): Promise<string> {
  const major = await managedMajorOf(runtimes.root, javaPath);
  return major === undefined ? javaPath : `jdk-${major}`;
}

/** The failure of a server for which `checkAndFixJavaPath` found no Java. */
export async function missingJava(
  server: string,
  javaPath: string,
  fitting: readonly number[] = [],
): Promise<FailureError> {
  const major = Number(/^jdk-(\d+)$/.exec(await nameOfJava(javaPath))?.[1]);
  if (!major) return new FailureError('javaNotFound', { path: javaPath });
  const java = fitting.includes(major) ? major : (fitting[0] ?? major);
  return new FailureError('javaNotDownloaded', { server, java });
}

/** The application's own runtime of a major version. */
export const getInstalledJavaPath = (major: number): Promise<string | undefined> => runtimes.find(major);

/** All working runtimes that the application manages. */
export const findInstalledJavas = (): Promise<readonly InstalledJava[]> => listInstalledJavas(runtimes.root);

/** All known runtimes that still exist. */
export const readCachedJavas = (): Promise<readonly CachedJavaEntry[]> => runtimes.list.read();
