import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { extractZip } from '../files';
import type { OnStage } from '../jars';
import type { PackFilesOptions } from './curseforge-files';
import {
  type AppliedManifest,
  applyCfManifestFromExtractedRoot,
  readPackManifest,
  unpackPack,
} from './curseforge-pack';
import { type IsKept, moveInto } from './folders';
import { installMrpack } from './mrpack';
import { inScratchFolder } from './scratch-folder';

/*
 * Packs for a server that is there already. Nothing changes in its folder until the whole pack is at hand, and then
 * its worlds and settings stay.
 */

const SETTINGS =
  /^(?:config\/.*|server\.properties|eula\.txt|user_jvm_args\.txt|server-icon\.png|(?:whitelist|ops|banned-players|banned-ips|usercache)\.json)$/i;

async function whatIsTheUsers(serverDir: string): Promise<IsKept> {
  const properties = await readFile(join(serverDir, 'server.properties'), 'utf8').catch(() => '');
  const world = (/^\s*level-name\s*=(.*)$/m.exec(properties)?.[1]?.trim() || 'world').toLowerCase();
  const worlds = [world, `${world}_nether`, `${world}_the_end`];
  return (path, isFolder) => (isFolder ? worlds.includes(path.toLowerCase()) : SETTINGS.test(path));
}

/** Installs a pack of CurseForge and answers what it is. */
export const processCurseForgeModpack = (
  archive: string,
  serverDir: string,
  options: PackFilesOptions,
): Promise<AppliedManifest> =>
  inScratchFolder(serverDir, async (scratch) => {
    options.onStage('Extracting modpack archive...');
    const pack = await unpackPack(archive, scratch, options.signal);
    const manifest = await readPackManifest(pack.root);
    const modsInPlace = join(serverDir, 'mods');
    const applied = await applyCfManifestFromExtractedRoot(pack, manifest, { ...options, modsInPlace });
    await moveInto(pack.root, serverDir, await whatIsTheUsers(serverDir));
    return applied;
  });

/** Installs a pack of Modrinth. */
export const processMrpack = (
  archive: string,
  serverDir: string,
  onStage: OnStage,
  signal: AbortSignal,
): Promise<void> =>
  inScratchFolder(serverDir, async (scratch) => {
    const [extracted, workspace] = [join(scratch, 'extracted'), join(scratch, 'workspace')];
    onStage('Extracting .mrpack...');
    await extractZip(archive, extracted, { stripRedundantTopLevel: false, signal });
    onStage('Downloading mods from Modrinth...');
    await installMrpack(extracted, workspace, (name) => onStage(`Downloading: ${name}`), signal);
    await moveInto(workspace, serverDir, await whatIsTheUsers(serverDir));
  });
