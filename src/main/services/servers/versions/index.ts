import { join } from 'node:path';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { withoutWaitingForNetwork } from '#node/retry';
import { serverKindOf } from '#shared/rules/server-kinds';
import type { Log4jPatchInfo, VersionManifest } from '#shared/types/contract/servers/versions';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { StoredServer } from '#shared/types/server-record';
import { application } from '../../../application';
import { handle } from '../../../channels';
import { registerVersionLists } from './handlers';
import { KnownLists } from './known-lists';
import { LOADER_VERSION_LISTS } from './loaders';
import { log4jPatchAt, log4jPatchFor, placeLog4jSettings } from './log4j';
import { MinecraftVersions } from './minecraft-versions';
import { fetchModSupportedVersionRows } from './mod-supported-versions';

export { isLog4jFix, placeLog4jSettings } from './log4j';
export { fetchModSupportedVersionRows } from './mod-supported-versions';
export { fetchPaperBuilds } from './paper';

const versions = new MinecraftVersions(application.userDataDir);
const lists = new KnownLists(join(application.userDataDir, 'version-catalogues.json'));

/** The available versions of Forge or NeoForge. Throws if the list is unreachable and was never loaded. */
export async function fetchLoaderVersions(loader: 'forge' | 'neoforge'): Promise<readonly string[]> {
  const key = loader === 'forge' ? 'GET_FORGE_LOADER_VERSIONS' : 'GET_NEOFORGE_LOADER_VERSIONS';
  return (await lists.get(key, LOADER_VERSION_LISTS[key])).map(({ version }) => version);
}

/** The supported game versions. Throws if the list is unreachable and was never loaded. */
export const fetchMinecraftVersions = (): Promise<VersionManifest> => versions.list();

/** The minimum major version of Java for a game version, if the vendor provides it. */
export const getRequiredJavaMajor = (versionId: string): Promise<number | undefined> =>
  versions.javaMajorOf(versionId);

/**
 * The arguments that protect a server of this version from the Log4j vulnerability. `placeLog4jSettings` downloads the
 * files for them. Throws if only the vendor knows the version, and its list is not available.
 */
export async function getLog4jPatchInfo(versionId: string): Promise<Log4jPatchInfo> {
  const patch = versionId ? log4jPatchFor(versionId) : { jvmArgs: [] };
  if (patch) return patch;
  const listed = await versions.find(versionId);
  return listed ? log4jPatchAt(listed.releaseTime) : { jvmArgs: [] };
}

/**
 * Returns the Java arguments that protect a server from the Log4j vulnerability, and places the files that they name.
 * If this throws, the server must not start.
 */
export async function protectFromLog4j({
  serverType,
  version = '',
  serverPath = '',
}: Pick<StoredServer, 'serverType' | 'version' | 'serverPath'>): Promise<readonly string[]> {
  if (serverKindOf(serverType)?.hasSafeLog) return [];
  return withoutWaitingForNetwork(async () => {
    const { jvmArgs } = await getLog4jPatchInfo(version).catch((cause) => {
      throw new FailureError('logProtectionMissing', {}, { cause });
    });
    await placeLog4jSettings(serverPath, jvmArgs);
    return jvmArgs;
  });
}

/** Whether the Java arguments in `given` protect a server that reports this version. */
export function hasLog4jFix(
  { serverType }: Pick<StoredServer, 'serverType'>,
  version: string,
  given: readonly string[],
): boolean {
  const needed = serverKindOf(serverType)?.hasSafeLog ? [] : (log4jPatchFor(version)?.jvmArgs ?? []);
  return needed.every((argument) => given.includes(argument));
}

export const isLog4jVulnerable = async (versionId: string): Promise<boolean> =>
  (await getLog4jPatchInfo(versionId)).jvmArgs.length > 0;

export function registerMinecraftVersionHandlers(): void {
  const unknown = (error: unknown) =>
    console.warn('[Versions] The Log4j status of the version is unknown:', messageOf(error));

  registerVersionLists(lists);
  handle(IPC_CHANNELS.GET_MINECRAFT_VERSIONS, () => withoutWaitingForNetwork(fetchMinecraftVersions));
  handle(IPC_CHANNELS.GET_MOD_SUPPORTED_VERSIONS, fetchModSupportedVersionRows);
  handle(IPC_CHANNELS.GET_VERSION_DETAILS, (_event, url) => versions.details(url));
  handle(IPC_CHANNELS.IS_LOG4J_VULNERABLE, (_event, versionId) =>
    isLog4jVulnerable(versionId).catch((error) => {
      unknown(error);
      return false;
    }),
  );
  handle(IPC_CHANNELS.GET_LOG4J_PATCH_INFO, (_event, { versionId = '' }) =>
    getLog4jPatchInfo(versionId).catch((error) => {
      unknown(error);
      return { jvmArgs: [] };
    }),
  );
}
