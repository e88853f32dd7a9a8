import { installJava } from '#node/java/install';
import { findInstalledJava } from '#node/java/managed-folder';
import { readJavaVersion } from '#node/java/runtime';
import { javaMajorOf } from '#shared/rules/java-versions';
import type { OnStage } from '#shared/texts/stages';
import { javaRoot } from './root';

/** Those that the application installs, the usual one first. */
const MAJORS = [21, 25, 17];

/**
 * The given Java where it is new enough or does not tell its version, and otherwise one of the application's own, which
 * is installed when there is none yet.
 */
export async function javaAtLeast(oldest: number, javaPath: string, onProgress: OnStage): Promise<string> {
  const version = await readJavaVersion(javaPath).catch(() => undefined);
  if (!version || javaMajorOf(version) >= oldest) return javaPath;
  const fitting = MAJORS.filter((major) => major >= oldest);
  for (const major of fitting) {
    const installed = await findInstalledJava(javaRoot(), major);
    if (installed) return installed;
  }
  return installJava(javaRoot(), fitting[0] ?? oldest, onProgress);
}
