import { installJava } from '#node/java/install';
import { findInstalledJava } from '#node/java/managed-folder';
import { readJavaVersion } from '#node/java/runtime';
import { javaMajorOf } from '#shared/rules/java-versions';
import type { OnStage } from '#shared/texts/stages';
import { javaRoot } from './root';

/** Java versions that the application installs, the preferred one first. */
const MAJORS = [21, 25, 17];

/**
 * Returns the given Java if it is new enough or its version is unknown. Otherwise returns one of the application's
 * own, and installs it if necessary.
 */
export async function javaAtLeast(oldest: number, javaPath: string, onProgress: OnStage): Promise<string> {
  const version = await readJavaVersion(javaPath).catch(() => undefined);
  if (!version || javaMajorOf(version) >= oldest) return javaPath;
  const fitting = MAJORS.filter((major) => major >= oldest);
  for (const major of fitting) {
    const installed = await findInstalledJava(javaRoot(), major);
    if (installed && (await readJavaVersion(installed).catch(() => undefined))) return installed;
  }
  return installJava(javaRoot(), fitting[0] ?? oldest, onProgress);
}
