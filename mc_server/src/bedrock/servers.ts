import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFile } from '#node/safe-file';
import { services } from '#node/services';
import {
  parseServerPropertiesRobust,
  serializeServerPropertiesRobust,
  updateServerPropertiesRobust,
} from '#shared/rules/server-properties';
import type { PrepareRequest } from '#shared/types/prepare-request';
import { config } from '../configuration';
import { writeJsonListFile } from '../files';
import { isBedrockServer } from '../game';
import type { Preparation } from '../new-server';
import { resetWorldFolder, safeWorldFolderName } from '../worlds';
import { fetchBedrockDownloadLink } from './links';
import { downloadBedrockServer, endBrokenUpdate } from './release';
import { installBedrockWorld, worldsOf } from './world';

/** What a new server starts with. The program adds the rest at its first start. */
async function writeBedrockProperties(
  serverDir: string,
  { port, worldName, worldSeed, worldType }: PrepareRequest,
): Promise<void> {
  const serverPort = port ?? 19132;
  const file = join(serverDir, 'server.properties');
  const properties = {
    'server-port': serverPort,
    'server-portv6': serverPort + 1,
    'level-name': safeWorldFolderName(worldName),
    'server-name': worldName || 'VezorIvarive Bedrock Server',
    motd: `Hosted using ${services().webDomain} :)`,
    'view-distance': 32,
    'tick-distance': 4,
    'max-players': 20,
    gamemode: 'survival',
    difficulty: 'normal',
    'allow-cheats': false,
    'online-mode': true,
    'allow-list': false,
    'content-log-file-enabled': true,
    'content-log-console-output-enabled': true,
    'content-log-level': 'warning',
    transport: 'raknet',
    ...(worldSeed && { 'level-seed': worldSeed }),
    ...(worldType && { 'level-type': worldType }),
  };
  const present = parseServerPropertiesRobust(await readFile(file, 'utf8').catch(() => ''));
  await replaceFile(file, serializeServerPropertiesRobust(updateServerPropertiesRobust(present, properties)));
}

const versionFile = (serverDir: string) => join(serverDir, 'bedrock-version.json');

async function installedVersion(serverDir: string): Promise<string | undefined> {
  try {
    return JSON.parse(await readFile(versionFile(serverDir), 'utf8')).version;
  } catch {
    return undefined; // never installed by us, or damaged: to install it again mends both
  }
}

export const prepareBedrock: Preparation = async (request, onStage, signal) => {
  const { serverDir } = config();
  const { worldName, worldPath } = request;
  onStage('Creating directories');
  await mkdir(serverDir, { recursive: true });
  onStage('Handling world');
  if (request.isImportedWorld === true && worldPath) {
    await installBedrockWorld(serverDir, worldPath, worldName, signal);
  } else {
    await resetWorldFolder(worldsOf(serverDir), worldName);
  }
  onStage('Fetching latest Bedrock version info');
  const release = await fetchBedrockDownloadLink(process.platform, signal);
  await downloadBedrockServer(serverDir, release, onStage, signal);
  if (request.skipServerProperties !== true) {
    onStage('Configuring server properties');
    await writeBedrockProperties(serverDir, request);
  }
  await writeJsonListFile(versionFile(serverDir), { version: release.version });
  onStage('Bedrock server ready');
};

/** Brings a server to the current release. Answers false when it was there already. */
export async function updateBedrockServer(serverDir: string, signal?: AbortSignal): Promise<boolean> {
  await endBrokenUpdate(serverDir);
  const release = await fetchBedrockDownloadLink(process.platform, signal);
  if (isBedrockServer(serverDir) && (await installedVersion(serverDir)) === release.version) return false;
  await downloadBedrockServer(serverDir, release, undefined, signal);
  await writeJsonListFile(versionFile(serverDir), { version: release.version });
  return true;
}
