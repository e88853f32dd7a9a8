import { existsSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { type IsKept, moveInto } from '#node/folders/move-into';
import { removeTree } from '#node/folders/remove';
import { readServerPropertiesIn } from '#node/game-text';
import { isStartedByOwnScript, notePackScripts, type PackScripts } from '#node/launch-file';
import { keptFromPacks } from '#shared/rules/kept-from-packs';
import { isLauncherScript } from '#shared/rules/launch-files';
import { stageOf } from '#shared/texts/stages';
import { config } from '../configuration';
import { putModpackJars } from '../content';
import { extractZip } from '../files';
import type { OnStage } from '../jars';
import type { PackFilesOptions } from './curseforge-files';
import {
  type AppliedManifest,
  applyCfManifestFromExtractedRoot,
  nameStartScripts,
  readPackManifest,
  unpackPack,
} from './curseforge-pack';
import { findSingleFolderRoot, jarsIn, removeRefusedFiles } from './folders';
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

/**
 * Prepares the pack's start scripts. A server that such a script starts gets the new one, which runs the right loader.
 * On any other server, the scripts would replace its way to start.
 */
async function chooseStartScripts(serverDir: string, pack: string): Promise<PackScripts> {
  if (await isStartedByOwnScript(serverDir)) return nameStartScripts(pack);
  for (const name of (await readdir(pack)).filter(isLauncherScript)) await removeTree(join(pack, name));
  return {};
}

async function putInto(serverDir: string, pack: string): Promise<void> {
  await removeRefusedFiles(pack);
  const scripts = await chooseStartScripts(serverDir, pack);
  const isKept = await findUserFiles(serverDir);
  const put = () => moveInto(pack, serverDir, isKept);
  const isWholeServer = resolve(serverDir) === resolve(config().serverDir);
  await (isWholeServer ? putModpackJars(pack, await jarsIn(pack), put) : put());
  if (Object.keys(scripts).length === 0) return;
  for (const [usual, original] of Object.entries(scripts)) {
    if (usual !== original) await rm(join(serverDir, original), { force: true }); // older, unpacked by the user
  }
  await notePackScripts(serverDir, scripts);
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
      await findSingleFolderRoot(extracted),
      workspace,
      (name) => onStage(stageOf('downloadingFile', { name })),
      signal,
    );
    await putInto(serverDir, workspace);
  });
