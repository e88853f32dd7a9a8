import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { digestOf } from '#node/download';
import { FailureError } from '#node/failure';
import { renameWithRetry } from '#node/safe-file';
import { canHaveGeyser, OLDEST_FOR_GEYSER } from '#shared/rules/server-kinds';
import { stageOf } from '#shared/texts/stages';
import { config } from '../configuration';
import { recordFileWrite } from '../files';
import type { OnStage } from '../jars';
import { downloadBuild, fetchNewestBuild, isOlderGame, LABELS } from './builds';
import { writePaperGeyserConfig } from './configuration';
import { hasOtherJar, hasPlugin, type Project } from './flavours';
import { recordAsInstalled, recordJar } from './state';

/** Paths relative to the server folder. */
const PLACES: Readonly<Record<Project, string>> = {
  geyser: 'plugins/Geyser-Spigot.jar',
  floodgate: 'plugins/Floodgate-Spigot.jar',
  viaversion: 'plugins/ViaVersion.jar',
};

/**
 * Installs the newest builds of some plugins on a Paper server: all of them or none. Paper refuses to load a plugin
 * twice, so an existing copy in another file stays. Returns whether a jar is new.
 */
export async function installPlugins(
  projects: readonly Project[],
  gameVersion: string,
  onProgress: OnStage = () => {},
  signal?: AbortSignal,
): Promise<boolean> {
  const fetched: { readonly project: Project; readonly path: string; readonly temporary: string }[] = [];
  for (const project of projects) {
    const path = join(config().serverDir, PLACES[project]);
    if (!(await hasOtherJar(project, PLACES[project]))) {
      fetched.push({ project, path, temporary: `${path}.tmp` });
    }
  }
  try {
    const builds = [];
    for (const { project, temporary } of fetched) {
      const newest = await fetchNewestBuild(project, 'paper', gameVersion, signal);
      if (!newest) throw new FailureError('geyserUnavailable', { project: LABELS[project] });
      await downloadBuild(project, newest, temporary, { onProgress, signal });
      builds.push({ version: newest.version, build: newest.build });
    }
    for (const [index, { project, path, temporary }] of fetched.entries()) {
      await renameWithRetry(temporary, path);
      await recordAsInstalled(PLACES[project]);
      await recordFileWrite({ relPath: PLACES[project] });
      const build = builds[index];
      if (build) await recordJar(project, { ...build, sha256: await digestOf(path, 'sha256') });
    }
    return fetched.length > 0;
  } finally {
    await Promise.all(fetched.map(({ temporary }) => rm(temporary, { force: true }).catch(() => {})));
  }
}

/** Installs the wanted plugins that a Paper server has neither enabled nor disabled. Returns whether a jar is new. */
export async function installMissingPlugins(
  projects: readonly Project[],
  gameVersion: string,
  onProgress?: OnStage,
): Promise<boolean> {
  const missing: Project[] = [];
  for (const project of projects) if (!(await hasPlugin(project))) missing.push(project);
  if (missing.length === 0 || !canHaveGeyser('paper', gameVersion)) return false;
  return installPlugins(missing, gameVersion, onProgress);
}

/**
 * Sets up a Paper server for Bedrock players. All downloads finish before the first jar is installed, because Geyser
 * without the other plugins would create a wrong configuration.
 */
export async function installPaperGeyserAndFloodgate(
  port: number,
  gameVersion: string,
  onProgress: OnStage = () => {},
  signal?: AbortSignal,
): Promise<void> {
  if (!canHaveGeyser('paper', gameVersion)) {
    throw new FailureError('geyserNeedsNewerGame', { version: gameVersion, oldest: OLDEST_FOR_GEYSER });
  }
  const projects: Project[] = ['geyser', 'floodgate'];
  if (await isOlderGame(gameVersion, signal)) projects.push('viaversion');
  await installPlugins(projects, gameVersion, onProgress, signal);
  onProgress(stageOf('writingGeyserConfig'));
  await writePaperGeyserConfig(port);
}
