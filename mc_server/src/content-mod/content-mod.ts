import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { withoutBudget } from '#node/connection';
import { download } from '#node/download';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { requestJson } from '#node/http';
import { replaceFile, replaceWithCopy } from '#node/safe-file';
import { services } from '#node/services';
import { CONTENT_MOD, CONTENT_MOD_NOTE } from '#shared/rules/content-mod';
import { type ContentModBuild, needsFabricForContentMod, serverKindOf } from '#shared/rules/server-kinds';
import { config } from '../configuration';
import { MissingJars, MODS, type ModrinthVersion } from '../content';
import { recordFileWrite } from '../files';
import { installLoader } from '../loaders';
import { logWarn } from '../log';

/* The content mod is the product's own mod with items and blocks, called "Quorl Content" in the window. */

const JAR = CONTENT_MOD.fileName;
/** An unfinished download of an earlier version. */
const LEFTOVER = 'vezorivarive-content-mod.tmp.jar';

interface Family {
  readonly name: ContentModBuild;
  readonly folder: 'mods' | 'plugins';
  /** Names of loaders in Modrinth. */
  readonly loaders: readonly string[];
}

/** The builds of the mod. Each build supports several server types. */
const FAMILIES: Readonly<Record<ContentModBuild, Family>> = {
  fabric: { name: 'fabric', folder: 'mods', loaders: ['fabric'] },
  paper: { name: 'paper', folder: 'plugins', loaders: ['paper', 'purpur', 'spigot', 'bukkit'] },
  forge: { name: 'forge', folder: 'mods', loaders: ['forge'] },
};

function familyFor(serverType: string): Family | undefined {
  const build = serverKindOf(serverType)?.contentMod;
  return build && FAMILIES[build];
}

interface ContentModRequest {
  readonly serverType: string;
  readonly mcVersion: string;
  /** False removes the mod, and with it all of its blocks in the world. */
  readonly isEnabled: boolean;
}

const inServer = (path: string) => join(config().serverDir, path);
const hasJar = ({ folder }: Family) => existsSync(inServer(`${folder}/${JAR}`));

/** Whether the server's world may contain the mod's blocks, because it was opened with the mod. */
export function needsContentMod(serverType: string): boolean {
  const family = familyFor(serverType);
  return family !== undefined && (hasJar(family) || existsSync(inServer(CONTENT_MOD_NOTE)));
}

async function noteUse(): Promise<void> {
  if (existsSync(inServer(CONTENT_MOD_NOTE))) return;
  await replaceFile(inServer(CONTENT_MOD_NOTE), '{}').catch((error) =>
    logWarn('[Content mod] The note about its use cannot be written:', error),
  );
}

export const convertsToFabric = (serverType: string): boolean =>
  needsFabricForContentMod(serverType) && services().contentModProject !== '';

/**
 * Installs or removes the mod. Throws `MissingJars` when the world needs the mod and would be loaded without it, which
 * loses all of the mod's blocks.
 */
export async function syncContentMod(request: ContentModRequest): Promise<void> {
  const family = familyFor(request.serverType);
  if (!family) return;
  if (!request.isEnabled) return removeContentMod();
  const isNeeded = needsContentMod(request.serverType);
  const failure = await installNewest(family, request).then(
    () => undefined,
    (error: unknown) => error,
  );
  if (hasJar(family)) await noteUse();
  else if (isNeeded) throw missingMod(failure);
  if (failure) throw failure;
}

const missingMod = (cause: unknown = 'There is no source') =>
  new MissingJars(MODS, [{ kind: 'mod', ...CONTENT_MOD }], [messageOf(cause)]);

/** Throws `MissingJars` if the next start could not install the mod that the world needs. Changes nothing. */
export async function checkContentMod(serverType: string, mcVersion: string): Promise<void> {
  const family = familyFor(serverType);
  if (!family || hasJar(family) || !needsContentMod(serverType)) return;
  if (!services().contentModProject) throw missingMod();
  await fetchContentModJar(family, mcVersion).catch((error) => {
    throw missingMod(error);
  });
}

/** When there is no build for the game version, a server that needs the mod keeps both the mod and its loader. */
async function installNewest(
  family: Family,
  { serverType, mcVersion }: Omit<ContentModRequest, 'isEnabled'>,
): Promise<void> {
  if (!services().contentModProject) return;
  const fetched = await fetchContentModJar(family, mcVersion).catch((error: unknown) => ({ error }));
  const isMissing = typeof fetched !== 'string';
  if (isMissing && needsContentMod(serverType)) throw fetched.error;
  if (convertsToFabric(serverType)) await convertToFabric(mcVersion); // also without a build, so that a later build can be loaded
  if (isMissing) throw fetched.error;
  await installJar(fetched, family);
}

async function installJar(fetched: string, { folder }: Family): Promise<void> {
  const relPath = `${folder}/${JAR}`;
  const target = join(config().serverDir, relPath);
  await rm(join(config().serverDir, folder, LEFTOVER), { force: true });
  const present = await readFile(target).catch(() => undefined);
  if (present?.equals(await readFile(fetched))) return;
  await replaceWithCopy(target, fetched);
  await recordFileWrite({ relPath });
}

async function removeContentMod(): Promise<void> {
  for (const folder of ['mods', 'plugins']) {
    for (const name of [JAR, LEFTOVER]) await rm(join(config().serverDir, folder, name), { force: true });
  }
}

interface Build extends ModrinthVersion {
  readonly date_published?: string;
}

/** The newest build for a game version. */
async function findContentModVersion({ name, loaders }: Family, gameVersion: string) {
  const { modrinth, contentModProject } = services();
  const query = new URLSearchParams({
    loaders: JSON.stringify(loaders),
    game_versions: JSON.stringify([gameVersion]),
    include_changelog: 'false',
  });
  const answer = await requestJson(`${modrinth}/v2/project/${contentModProject}/version?${query}`);
  const builds = Array.isArray(answer) ? (answer as readonly Build[]) : [];
  const published = ({ date_published = '' }: Build) => date_published;
  const [build] = builds.toSorted((a, b) => published(b).localeCompare(published(a)));
  const file = build?.files?.find(({ primary }) => primary) ?? build?.files?.[0];
  if (!build?.id || !file?.url) {
    throw new FailureError('contentModMissing', { version: gameVersion, loader: name });
  }
  return { versionId: build.id, downloadUrl: file.url, sha512: file.hashes?.sha512 };
}

/** Returns the path of the newest build on this computer. All servers of the user share the download. */
async function fetchContentModJar(family: Family, gameVersion: string): Promise<string> {
  const { versionId, downloadUrl, sha512 } = await findContentModVersion(family, gameVersion);
  if (/[/\\]/.test(gameVersion + versionId)) throw new Error(`${gameVersion} ${versionId} is no file name`);
  const cache = join(homedir(), '.vezorivarive', 'content-mod-cache');
  const prefix = `${family.name}-${gameVersion}-`;
  const jar = join(cache, `${prefix}${versionId}.jar`);
  if (existsSync(jar)) return jar;
  await withoutBudget(() => download(downloadUrl, jar, { digests: { sha512 } }));
  const older = (await readdir(cache)).filter(
    (name) => name.startsWith(prefix) && !name.slice(prefix.length).includes('-') && !jar.endsWith(name),
  );
  await Promise.all(older.map((name) => rm(join(cache, name), { force: true }).catch(() => {})));
  return jar;
}

/**
 * Converts a vanilla server to Fabric, which can load the mod. Keeps a copy of the first vanilla jar. If Fabric
 * cannot be downloaded, the server keeps its jar.
 */
async function convertToFabric(minecraftVersion: string): Promise<void> {
  const { serverDir, javaPath } = config();
  if (existsSync(join(serverDir, 'fabric-server-launch.jar'))) return;
  const aside = join(serverDir, '.vezorivarive', 'content-shim', 'server.vanilla.backup.jar');
  const vanilla = join(serverDir, 'server.jar');
  if (!existsSync(aside)) {
    await replaceWithCopy(aside, vanilla).catch(() => {});
  }
  const installed = await withoutBudget(() =>
    installLoader({ loader: 'fabric', minecraftVersion, destDir: serverDir, javaPath }),
  );
  if (!installed.success) {
    throw new Error(`Fabric cannot be installed: ${installed.message}`, { cause: installed.cause });
  }
  await mkdir(join(serverDir, 'mods'), { recursive: true });
}
