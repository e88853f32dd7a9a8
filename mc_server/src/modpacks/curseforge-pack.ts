/*
 * Turns the zip of a CurseForge pack into a folder that is ready to be moved into the server
 * folder. The archive is unpacked into a workspace, the root of its content is found, and the
 * manifest decides the rest. An actionable manifest has its overrides merged and its files
 * fetched; otherwise only the overrides are merged and, if there is still no mods folder, the
 * pack's installers run. Start scripts are renamed after that, so that those which an installer
 * writes are found too. A pack that then has neither a manifest, nor mods, nor a launcher script
 * is refused.
 */
import { existsSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { entryPath } from '#node/archive';
import { FailureError } from '#node/failure';
import { moveInto } from '#node/folders/move-into';
import type { PackScripts } from '#node/launch-file';
import { renameWhenFree } from '#node/safe-file';
import { stageOf } from '#shared/texts/stages';
import { extractZip } from '../files';
import type { OnStage } from '../jars';
import { hasLauncherScript } from '../loaders';
import { logError } from '../log';
import { batchFetchFileObjects, fetchPackFiles, type PackFilesOptions } from './curseforge-files';
import {
  cfManifestFileRows,
  checkFileEntries,
  countPackModJars,
  hasActionableManifest,
  identityOf,
  isServerPackCreatorManifest,
  type PackIdentity,
  type PackManifest,
} from './curseforge-manifest';
import { findSingleFolderRoot } from './folders';
import { readPackDescription } from './pack-description';
import { runPackInstallers } from './pack-installer';

interface UnpackedPack {
  /** The folder in which the pack's content begins. */
  readonly root: string;
  /** Replaces the pack's name when the manifest has none. */
  readonly archiveName: string;
}

async function unpackPack(archive: string, workspace: string, signal?: AbortSignal): Promise<UnpackedPack> {
  // The folder levels stay as they are, because findSingleFolderRoot looks for the root by its own
  // rules afterwards.
  await extractZip(archive, workspace, { stripRedundantTopLevel: false, signal });
  return {
    root: await findSingleFolderRoot(workspace),
    archiveName: basename(archive).replace(/\.zip$/i, ''),
  };
}

/** Throws when the folder has no manifest or a broken one. */
export async function readPackManifest(root: string): Promise<PackManifest> {
  return readPackDescription(root, 'manifest.json');
}

/** The pack's folder of overrides, if it exists. Its name is external input. */
function overridesIn(root: string, name: unknown): string | undefined {
  try {
    const path = entryPath(typeof name === 'string' ? name : 'overrides');
    // An empty path would stand for the root itself, which mergeOverridesFolder would then delete
    // after the move.
    return path !== '' && existsSync(join(root, path)) ? join(root, path) : undefined;
  } catch {
    return undefined;
  }
}

async function mergeOverridesFolder(root: string, name: unknown, onStage: OnStage): Promise<void> {
  const overrides = overridesIn(root, name);
  if (!overrides) return;
  onStage(stageOf('mergingOverrides'));
  await moveInto(overrides, root, (_path, isFolder) => !isFolder);
  // The root becomes the server's content, so whatever is left of the overrides must not stay in
  // it.
  await rm(overrides, { recursive: true, force: true });
}

export interface AppliedManifest extends PackIdentity {
  /**
   * Counts files that were already present too. It is 0 if the manifest names nothing but mods for
   * clients.
   */
  readonly totalMods: number;
}

/** Downloads the files that the manifest of an unpacked pack names. */
async function applyCfManifestFromExtractedRoot(
  { root, archiveName }: UnpackedPack,
  manifest: PackManifest,
  options: PackFilesOptions,
): Promise<AppliedManifest> {
  const { onStage, signal } = options;
  const identity = identityOf(manifest, archiveName);
  // Comes before the branches, so each way out of this method has the overrides in place, and
  // before the downloads, which can then find jars that the pack has brought.
  await mergeOverridesFolder(root, manifest.overrides, onStage);
  // Here the manifest's files are plain paths of what the archive already holds, so nothing is
  // downloaded. The stage counts all paths, while the result counts what countPackModJars finds.
  if (isServerPackCreatorManifest(manifest)) {
    const paths = (manifest.files as readonly string[]).length;
    onStage(stageOf('modsInArchive', { count: paths }));
    onStage(stageOf('packLayoutReady'));
    return { ...identity, totalMods: countPackModJars(manifest) };
  }

  checkFileEntries(manifest);
  const { ids, clientOnly, nameless } = cfManifestFileRows(manifest);
  if (nameless > 0) logError(`[cfModpack] ${nameless} entries of the manifest have no file and are skipped`);
  // Ends early only if client mods are the reason for the empty list. An empty list without them
  // takes the usual way and reports 0 files.
  if (ids.length === 0 && clientOnly > 0) {
    onStage(
      clientOnly === 1 ? stageOf('skippingClientMod') : stageOf('skippingClientMods', { count: clientOnly }),
    );
    onStage(stageOf('overridesMerged'));
    return { ...identity, totalMods: 0 };
  }
  const { name, mcVersion, loader } = identity;
  onStage(stageOf('manifestRead', { name, count: ids.length, version: mcVersion, loader }));
  onStage(stageOf('fetchingModLinks'));
  const files = await batchFetchFileObjects(ids, signal);
  const { present } = await fetchPackFiles(files, join(root, 'mods'), options);
  // With 2 files of which 1 was present, the stage says 1 downloaded and 1 present, while
  // totalMods is 2.
  onStage(
    present > 0
      ? stageOf('packModsCompleted', { count: files.length - present, present })
      : stageOf('packModsInstalled', { count: files.length }),
  );
  return { ...identity, totalMods: files.length };
}

export const hasMods = async (root: string): Promise<boolean> =>
  (await readdir(root)).some((name) => /^mods$/i.test(name));

/** What a pack becomes before it is moved into the server folder. */
interface PreparedPack {
  /** The folder in which its content begins. */
  readonly root: string;
  /**
   * Maps the usual name to the one that the pack used, such as start.sh to startserver.sh.
   */
  readonly scripts: PackScripts;
  /**
   * Missing without an actionable manifest. An update then reports the number of jars that it
   * finds in the pack.
   */
  readonly contents?: Pick<AppliedManifest, 'name' | 'totalMods'>;
}

/** Unpacks a pack's archive into a folder of its own and prepares it as a server. */
export async function prepareCurseForgeServerPack(
  archive: string,
  workspace: string,
  options: PackFilesOptions,
): Promise<PreparedPack> {
  const { onStage, signal } = options;
  onStage(stageOf('extractingServerPack'));
  const pack = await unpackPack(archive, workspace, signal);
  const { root } = pack;
  // A missing and a broken manifest both become an empty one, so the pack goes on as a plain
  // server pack. Only the broken one is worth a log entry.
  const manifest = await readPackManifest(root).catch((error) => {
    if (existsSync(join(root, 'manifest.json'))) logError('[cf-server-pack] The manifest is broken:', error);
    return {} as PackManifest;
  });
  let contents: PreparedPack['contents'];
  if (hasActionableManifest(manifest)) {
    onStage(stageOf('fetchingModJars'));
    const { name, totalMods } = await applyCfManifestFromExtractedRoot(pack, manifest, options);
    contents = { name, totalMods };
  } else {
    await mergeOverridesFolder(root, manifest.overrides, onStage);
    if (!(await hasMods(root))) {
      checkFileEntries(manifest);
      await runPackInstallers(root, onStage, signal);
    }
  }
  const scripts = await nameStartScripts(root);
  // Looks for mods again, because an installer may have created the folder in the meantime.
  const isComplete = existsSync(join(root, 'manifest.json')) || (await hasMods(root));
  if (!isComplete && !(await hasLauncherScript(root))) throw new FailureError('packWithoutMods');
  return { root, scripts, contents };
}

/** Common names of start scripts, the clearest first. Names that only contain a common one come last. */
const START_NAMES = [
  /^(?:server[-_ ]?start|start[-_ ]?server)\.\w+$/i,
  /^(?:start|launch|run)(?:[-_ ]?server)?\.\w+$/i,
  /^server[-_ ]?start/i,
  /^(?:start|launch)/i,
  /^run/i,
  /(?<!re)start|launch/i,
  /run/i,
];

/** Gives the start scripts their usual names. */
async function nameStartScripts(root: string): Promise<PackScripts> {
  // Sorted, so that the choice among several scripts of the same form does not depend on the file
  // system.
  const names = (await readdir(root)).sort();
  const originals: Record<string, string> = {};
  for (const kind of ['bat', 'sh']) {
    const usual = `start.${kind}`;
    const scripts = names.filter((name) => name.toLowerCase().endsWith(`.${kind}`));
    // The order of the forms outweighs that of the names: run.sh sorts before startserver.sh, but
    // the first form already finds startserver.sh.
    const own = START_NAMES.map((form) => scripts.find((name) => form.test(name))).find(Boolean);
    if (!own) continue;
    const isNamed = names.includes(usual);
    // An existing start script is never overwritten, even if another name matches an earlier form.
    // It is then recorded under its own name.
    if (!isNamed) await renameWhenFree(join(root, own), join(root, usual));
    originals[usual] = isNamed ? usual : own;
  }
  return originals;
}
