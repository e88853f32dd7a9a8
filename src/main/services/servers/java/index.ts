import { abortable } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { type InstalledJava, listInstalledJavas, managedMajorOf } from '#node/java/managed-folder';
import { removeAbandonedScratch } from '#node/java/scratch';
import type { OnStage } from '#shared/texts/stages';
import type { CachedJavaEntry, JavaCheck, WantedJava } from '#shared/types/contract/servers/java';
import { application } from '../../../application';
import type { Desktop } from '../../../shell';
import { updateServerInList } from '../list';
import { registerJavaChannels } from './handlers';
import { JavaRuntimes } from './runtimes';

export { javasFor } from './needs';
export { getDefaultJava, probeJava } from './probe';

const runtimes = new JavaRuntimes(application.userDataDir);

export const registerJavaHandlers = (desktop: Pick<Desktop, 'chooseFiles'>): void =>
  registerJavaChannels(runtimes, desktop);

/** Removes what is left of downloads during which the application was ended. Never fails. */
export const cleanupTempFiles = (): Promise<void> => removeAbandonedScratch(runtimes.root);

export interface JavaRepairOptions {
  /** Hears what is going on when a runtime has to be fetched. */
  readonly onStage?: OnStage;
  readonly signal?: AbortSignal;
  /** The major versions that run the server, where they are known. */
  readonly fitting?: readonly number[];
}

/**
 * Finds the Java of a server that is about to start. When the one in its record is gone, another one of the same major
 * version takes its place there, and a fitting one that of a runtime of the application's own that does not run the server.
 * Not `ok`: there is none, and the user has to choose.
 */
export async function checkAndFixJavaPath(
  javaPath: string,
  serverId: string,
  { onStage, signal, fitting }: JavaRepairOptions = {},
): Promise<{ readonly ok: boolean; readonly javaPath: string }> {
  const found = await abortable(runtimes.resolve(javaPath, { fitting, onStage }), signal);
  if (found === undefined) return { ok: false, javaPath };
  if (found !== javaPath) {
    await updateServerInList(serverId, { javaPath: found }).catch((error) =>
      console.error('[Java] The new path was not stored:', messageOf(error)),
    );
  }
  return { ok: true, javaPath: found };
}

/**
 * Sees to it that a new server has a Java to run with: the one that was chosen, or else one of that major version, which
 * is fetched when it has to be. Never fails.
 */
export const checkAndDownloadJava = (wanted: WantedJava, onStage?: OnStage): Promise<JavaCheck> =>
  runtimes.check(wanted, onStage);

/** Installs the newest release of a major version and answers its executable. */
export const downloadAndInstallJava = (major: number, onStage?: OnStage): Promise<string> =>
  runtimes.install(major, onStage);

/** Names a runtime. One that the application manages keeps its name when it is updated. */
export async function nameOfJava(javaPath: string): Promise<string> {
  const major = await managedMajorOf(runtimes.root, javaPath);
  return major === undefined ? javaPath : `jdk-${major}`;
}

/** The executable of the application's own runtime of a major version. */
export const getInstalledJavaPath = (major: number): Promise<string | undefined> => runtimes.find(major);

/** Every runtime of the application's own that runs. */
export const findInstalledJavas = (): Promise<readonly InstalledJava[]> => listInstalledJavas(runtimes.root);

/** The runtimes that were found, picked or installed so far and are still there. */
export const readCachedJavas = (): Promise<readonly CachedJavaEntry[]> => runtimes.list.read();
