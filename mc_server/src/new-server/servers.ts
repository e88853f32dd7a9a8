/*
 * Prepares a vanilla or a Paper server in the configured folder. Both prepare the world folder
 * first, then resolve and download the server jar, and write the basic files last. So an error or
 * an abort on the way leaves the properties and the licence file unwritten. Paper also fills a
 * cache before the download and installs plugins after it.
 */
import { buildPreparePluginRows, isGeyserPlugin } from '#shared/rules/paper-plugins';
import { config } from '../configuration';
import { syncSelectedPlugins } from '../content';
import { installPaperGeyserAndFloodgate } from '../geyser';
import { downloadServerJar, ensurePaperclipCache, resolvePaperBuild, resolveVanillaServerUrl } from '../jars';
import { prepareWorldFolder } from '../worlds';
import { writeBasicFiles } from './basic-files';
import type { Preparation } from './preparation';

export const prepareVanilla: Preparation = async (request, onStage, signal) => {
  const { serverDir } = config();
  await prepareWorldFolder(serverDir, 'vanilla', request, onStage, signal);
  const version = request.minecraftVersion || 'latest';
  const jar = await resolveVanillaServerUrl(version, signal);
  await downloadServerJar({ ...jar, serverType: 'vanilla', version }, serverDir, onStage, signal);
  await writeBasicFiles(serverDir, request);
};

export const preparePaper: Preparation = async (request, onStage, signal) => {
  const { serverDir } = config();
  const { minecraftVersion: version, selectedPaperBuild } = request;
  // Checked before anything in the folder changes. Unlike vanilla, Paper has no fallback to
  // `latest`.
  if (!version) throw new Error('Minecraft version is required for Paper server');
  await prepareWorldFolder(serverDir, 'paper', request, onStage, signal);
  await ensurePaperclipCache(version, serverDir, signal);
  const jar = await resolvePaperBuild(version, selectedPaperBuild, signal);
  await downloadServerJar({ ...jar, serverType: 'paper' }, serverDir, onStage, signal);
  // One of the two in `selectedPlugins` is enough to install both. The port falls back to 25565,
  // as in `writeBasicFiles`, so both use the same number.
  if (request.selectedPlugins?.some(isGeyserPlugin)) {
    await installPaperGeyserAndFloodgate(request.port ?? 25565, version, onStage, signal);
  }
  await syncSelectedPlugins({
    selectedPlugins: buildPreparePluginRows(version, request),
    rowsFrom: 'request',
    onProgress: onStage,
    signal,
  });
  await writeBasicFiles(serverDir, request);
};
