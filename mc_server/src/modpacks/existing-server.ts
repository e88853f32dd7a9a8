import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { type IsKept, moveInto } from '#node/folders/move-into';
import { readServerPropertiesIn } from '#node/game-text';
import { keptFromPacks } from '#shared/rules/kept-from-packs';
import { stageOf } from '#shared/texts/stages';
import { config } from '../configuration';
import { putModpackJars } from '../content';
import { extractZip } from '../files';
import type { OnStage } from '../jars';
import type { PackFilesOptions } from './curseforge-files';
import {
  type AppliedManifest,
  applyCfManifestFromExtractedRoot,
  readPackManifest,
  unpackPack,
} from './curseforge-pack';
import { jarsIn, removeRefusedFiles } from './folders';
import { installMrpack } from './mrpack';
import { inScratchFolder } from './scratch-folder';

/*
 * Installs packs on existing servers. The server folder stays unchanged until the whole pack is prepared, and its
 * worlds and settings are kept.
 */

async function findUserFiles(serverDir: string): Promise<IsKept> {
  const properties = await readServerPropertiesIn(serverDir).catch(() => '');
  return keptFromPacks(properties, (folder) => existsSync(join(serverDir, folder, 'level.dat')));
}

async function putInto(serverDir: string, pack: string): Promise<void> {
  await removeRefusedFiles(pack);
  const isKept = await findUserFiles(serverDir);
  const put = () => moveInto(pack, serverDir, isKept);
  const isWholeServer = resolve(serverDir) === resolve(config().serverDir);
  await (isWholeServer ? putModpackJars(pack, await jarsIn(pack), put) : put());
}

/** Installs a CurseForge pack and returns its name and version. */
export const processCurseForgeModpack = (
  archive: string,
  serverDir: string,
  options: PackFilesOptions,
): Promise<AppliedManifest> =>
  inScratchFolder(serverDir, async (scratch) => {
    options.onStage(stageOf('extractingModpack'));
    const pack = await unpackPack(archive, scratch, options.signal);
    const manifest = await readPackManifest(pack.root);
    const modsInPlace = join(serverDir, 'mods');
    const applied = await applyCfManifestFromExtractedRoot(pack, manifest, { ...options, modsInPlace });
    await putInto(serverDir, pack.root);
    return applied;
  });

/** Installs a Modrinth pack. */
export const processMrpack = (
  archive: string,
  serverDir: string,
  onStage: OnStage,
  signal: AbortSignal,
): Promise<void> =>
  inScratchFolder(serverDir, async (scratch) => {
    const [extracted, workspace] = [join(scratch, 'extracted'), join(scratch, 'workspace')];
    onStage(stageOf('extractingMrpack'));
    await extractZip(archive, extracted, { stripRedundantTopLevel: false, signal });
    onStage(stageOf('fetchingFromModrinth'));
    await installMrpack(
      extracted,
      workspace,
      (name) => onStage(stageOf('downloadingFile', { name })),
      signal,
    );
    await putInto(serverDir, workspace);
  });
