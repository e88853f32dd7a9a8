/*
 * Sets up a new Bedrock server and brings an existing one to the current release. Both ways fetch
 * the release, let `downloadBedrockServer` put its files into the server folder, and record the
 * version only afterwards, so a failed download leaves the former record as it was.
 * `alignTransport` comes last because it reads that record to decide whether the properties need a
 * change. Setup takes the folder from the configuration and handles the world before the download,
 * while an update gets the folder as an argument and leaves worlds alone.
 */
import { mkdir } from 'node:fs/promises';
import { FailureError } from '#node/failure';
import { services } from '#node/services';
import { safeWorldFolderName } from '#node/world-folder-name';
import { BEDROCK_PLAYERS, portProperties } from '#shared/rules/listen-ports';
import { compareNewestFirst } from '#shared/rules/loader-versions';
import { runsOn, SERVER_KINDS } from '#shared/rules/server-kinds';
import { type OnStage, stageOf } from '#shared/texts/stages';
import type { PrepareRequest } from '#shared/types/prepare-request';
import { config } from '../configuration';
import { updateServerProperties } from '../files';
import { hasBedrockProgram } from '../game';
import type { Preparation } from '../new-server';
import { resetWorldFolder } from '../worlds';
import { installedVersion, recordInstalledVersion } from './installed-version';
import { fetchBedrockDownloadLink } from './links';
import { downloadBedrockServer, endInterruptedUpdate } from './release';
import { alignTransport } from './transport';
import { installBedrockWorld, worldsOf } from './world';

/** The program adds the missing properties at its first start. */
async function writeBedrockProperties({
  port,
  worldName,
  worldSeed,
  worldType,
}: PrepareRequest): Promise<void> {
  // A missing or empty seed or type adds no key at all. The port falls back only when it is null
  // or undefined, so a given 0 would be passed on.
  const properties = {
    ...portProperties('bedrock', port ?? SERVER_KINDS.bedrock.usualPort),
    'level-name': safeWorldFolderName(worldName),
    'server-name': worldName || 'VezorIvarive Bedrock Server',
    motd: `Hosted using ${services().webDomain} :)`,
    'view-distance': 32,
    'tick-distance': 4,
    'max-players': BEDROCK_PLAYERS,
    gamemode: 'survival',
    difficulty: 'normal',
    'allow-cheats': false,
    'online-mode': true,
    'allow-list': false,
    'content-log-file-enabled': true,
    'content-log-console-output-enabled': true,
    'content-log-level': 'warning',
    ...(worldSeed && { 'level-seed': worldSeed }),
    ...(worldType && { 'level-type': worldType }),
  };
  await updateServerProperties(properties, 'bedrock');
}

export const prepareBedrock: Preparation = async (request, onStage, signal) => {
  const { serverDir } = config();
  const { worldName, worldPath } = request;
  // Stands before the first folder is created, so a refusal leaves the disk as it was.
  if (!runsOn('bedrock', process.platform)) throw new FailureError('bedrockNotOnThisSystem');
  onStage(stageOf('creatingDirectories'));
  await mkdir(serverDir, { recursive: true });
  onStage(stageOf('handlingWorld'));
  // Both are needed: a request marked as imported but without a path gets the same treatment as a
  // new world.
  if (request.isImportedWorld === true && worldPath) {
    // An unusable world fails here, before the download is started.
    await installBedrockWorld(serverDir, worldPath, worldName, signal);
  } else {
    await resetWorldFolder(worldsOf(serverDir), worldName);
  }
  onStage(stageOf('findingBedrock'));
  const release = await fetchBedrockDownloadLink(process.platform, signal);
  await downloadBedrockServer(serverDir, release, onStage, signal);
  if (request.skipServerProperties !== true) {
    onStage(stageOf('configuringProperties'));
    await writeBedrockProperties(request);
  }
  // Must come before `alignTransport`, which does nothing while no version is recorded.
  await recordInstalledVersion(serverDir, release.version);
  // A caller who keeps their own properties also keeps their transport, since it is stored in the
  // same properties.
  if (request.skipServerProperties !== true) await alignTransport(serverDir);
  onStage(stageOf('bedrockReady'));
};

/** Updates a server to the current release. Returns false when it is already installed. */
export async function updateBedrockServer(serverDir: string, onStage?: OnStage): Promise<boolean> {
  // An interrupted update may have left the program in the work folder. Without restoring it
  // first, the check below would find no program and download the release again.
  await endInterruptedUpdate(serverDir);
  const release = await fetchBedrockDownloadLink();
  // A recorded version counts only together with the program; if the program was deleted, the
  // release is installed again.
  const installed = hasBedrockProgram(serverDir) ? await installedVersion(serverDir) : undefined;
  // If the vendor withdraws a release, an older one could not open the world.
  const isCurrent = installed !== undefined && compareNewestFirst(installed, release.version) <= 0;
  if (!isCurrent) {
    await downloadBedrockServer(serverDir, release, onStage);
    await recordInstalledVersion(serverDir, release.version);
  }
  // Also runs when nothing was downloaded, since the properties may have changed since the last
  // update.
  await alignTransport(serverDir);
  return !isCurrent;
}
