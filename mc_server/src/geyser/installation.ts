import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { renameWithRetry } from '#node/safe-file';
import { config } from '../configuration';
import { recordFileWrite } from '../files';
import type { OnStage } from '../jars';
import { downloadGeyserFile, fetchLatestGeyserBuild } from './builds';
import { writePaperGeyserConfig } from './configuration';
import { noteJar } from './state';
import { sha256Of } from './updates';

const JARS = [
  ['geyser', 'plugins/Geyser-Spigot.jar'],
  ['floodgate', 'plugins/Floodgate-Spigot.jar'],
] as const;

/**
 * Lets Bedrock players join this Paper server. Geyser would come up without its companion and settle on a
 * configuration of its own, so nothing is put in place before both are there.
 */
export async function installPaperGeyserAndFloodgate(
  port: number,
  onProgress: OnStage = () => {},
  signal?: AbortSignal,
): Promise<void> {
  const fetched = JARS.map(([project, relPath]) => {
    const path = join(config().serverDir, relPath);
    return { project, relPath, path, temporary: `${path}.tmp` };
  });
  try {
    const builds = new Map<string, { readonly version: string; readonly build: number }>();
    for (const { project, temporary } of fetched) {
      const newest = await fetchLatestGeyserBuild(project, signal);
      const digests = { sha256: newest?.downloads?.spigot?.sha256 };
      await downloadGeyserFile(project, 'spigot', temporary, { digests, onProgress, signal });
      if (newest) builds.set(project, { version: newest.version, build: newest.build });
    }
    for (const { project, relPath, path, temporary } of fetched) {
      await renameWithRetry(temporary, path);
      await recordFileWrite({ relPath });
      const build = builds.get(project);
      if (build) await noteJar(project, { ...build, sha256: await sha256Of(path) });
    }
  } finally {
    await Promise.all(fetched.map(({ temporary }) => rm(temporary, { force: true }).catch(() => {})));
  }
  onProgress('Writing Geyser config');
  await writePaperGeyserConfig(port);
}
