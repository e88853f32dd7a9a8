import { existsSync } from 'node:fs';
import { rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { throwIfAborted } from '#node/cancellation';
import { withoutBudget } from '#node/connection';
import { isDownloaded } from '#node/download';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { checkJar } from '#node/jar-identity';
import { renameWithRetry } from '#node/safe-file';
import { serverKindOf } from '#shared/rules/server-kinds';
import { type OnStage, stageOf } from '#shared/texts/stages';
import { config } from '../configuration';
import { findVendorJar, type JarSource, resolvePaperBuild, resolveVanillaServerUrl } from './catalogues';
import { type FetchOptions, fetchFile, reportProgress } from './download';
import { isUntouched, readInstalledJars, recordInstalledJars } from './record';

const SERVER_JAR = 'server.jar';
const DOWNLOADING = stageOf('downloadingServer');
const jarOf = (serverDir: string) => join(serverDir, SERVER_JAR);

const isJar = (path: string): Promise<boolean> =>
  checkJar(path).then(
    () => true,
    () => false,
  );

const labelOf = (serverType: string, version: string, build?: number) =>
  [serverType, version, ...(build === undefined ? [] : [build])].join('-');

/** Downloads a required jar. The error text begins with `failure`. */
async function downloadJar(
  url: string,
  file: string,
  failure: string,
  { onStage, ...options }: FetchOptions & { readonly onStage?: OnStage },
): Promise<void> {
  let attempts = 0;
  try {
    await fetchFile(url, file, {
      ...options,
      isServerPart: true,
      refusal: (status) => `HTTP ${status}`,
      onTry: (number) => {
        attempts = number;
      },
      onProgress: onStage && reportProgress(DOWNLOADING, onStage),
    });
  } catch (error) {
    throwIfAborted(options.signal);
    if (error instanceof FailureError) throw error;
    const after = attempts > 1 ? ` after ${attempts} attempts` : '';
    throw new Error(`${failure}${after}: ${messageOf(error)}`, { cause: error });
  }
}

interface ServerJar extends JarSource {
  /** The name in texts, followed by version and build. */
  readonly serverType: string;
  readonly version: string;
  readonly build?: number;
}

/** Downloads the jar into a new server folder. */
export async function downloadServerJar(
  { downloadUrl, digests, size, serverType, version, build }: ServerJar,
  serverDir: string,
  onStage: OnStage,
  signal?: AbortSignal,
): Promise<void> {
  onStage(DOWNLOADING);
  const failure = `Failed to download ${labelOf(serverType, version, build)}`;
  await downloadJar(downloadUrl, jarOf(serverDir), failure, { digests, size, signal, onStage });
  if (serverDir === config().serverDir) await recordServerJar({ serverType, version, build });
}

const recordServerJar = ({ serverType, version, build }: Omit<ServerJar, keyof JarSource>) =>
  recordInstalledJars([
    { path: SERVER_JAR, source: serverType, gameVersion: version, versionId: build?.toString() },
  ]);

interface ServerJarUpdate {
  readonly serverType: string;
  readonly version: string;
  readonly paperBuild?: number | null;
}

interface UpdatedJar {
  /** Also true when the right jar was already there. */
  readonly updated: true;
  readonly version: string;
  readonly build?: number;
}

/**
 * Replaces the server's jar by the requested one. The old jar stays until the new one is complete. A jar that is
 * already right needs no network.
 */
export async function updateServerJar(
  update: ServerJarUpdate,
  options: Pick<FetchOptions, 'signal'> & { readonly onStage?: OnStage } = {},
): Promise<UpdatedJar> {
  const { serverType, version, paperBuild } = update;
  const jar = (await readInstalledJars()).find(({ path }) => path === SERVER_JAR);
  const isNoted = jar?.source === serverType && jar.gameVersion === version;
  const isVersion = isNoted && (await isUntouched(jar));
  const isSameBuild = typeof paperBuild !== 'number' || jar?.versionId === String(paperBuild);
  // A jar that the player has replaced since is kept until they choose another version or build.
  if (isNoted && isSameBuild && !isVersion && (await isJar(jarOf(config().serverDir)))) {
    return { updated: true, version, build: paperBuild ?? undefined };
  }
  // "latest", and a version without a chosen build, may stand for a newer jar by now.
  const isLasting = serverKindOf(serverType)?.hasBuilds
    ? jar?.versionId === String(paperBuild)
    : version !== 'latest';
  if (isVersion && isLasting) return { updated: true, version, build: paperBuild ?? undefined };
  const replace = () => replaceServerJar(update, options);
  // A newer build of the same version can wait; another game version is what the player has requested.
  return isVersion || (!jar && existsSync(jarOf(config().serverDir))) ? replace() : withoutBudget(replace);
}

/** The folder of a downloaded build until it replaces the server's jar. */
const fetchedFolder = () => join(config().serverDir, '.vezorivarive', 'fetched');

const fetchedJar = (version: string, build: number) =>
  join(fetchedFolder(), `${labelOf('paper', encodeURIComponent(version), build)}.jar`);

/** Downloads a Paper build, so that its installation needs no network. */
export async function fetchPaperBuild(version: string, paperBuild: number): Promise<void> {
  await ensurePaperclipCache(version, config().serverDir);
  const { downloadUrl, digests, size, build } = await resolvePaperBuild(version, paperBuild);
  const file = fetchedJar(version, build);
  if (await isDownloaded(file, digests)) return;
  await rm(fetchedFolder(), { recursive: true, force: true });
  await downloadJar(downloadUrl, file, 'Download failed', { digests, size });
}

/** Installs a build that was downloaded before. Returns false if there is none. */
async function putFetchedJar(serverType: string, version: string, build: number): Promise<boolean> {
  const file = fetchedJar(version, build);
  if (!serverKindOf(serverType)?.hasBuilds || !(await isJar(file))) return false;
  await renameWithRetry(file, jarOf(config().serverDir));
  await recordServerJar({ serverType, version, build });
  return true;
}

async function replaceServerJar(
  { serverType, version, paperBuild }: ServerJarUpdate,
  { signal, onStage }: Parameters<typeof updateServerJar>[1] & object,
): Promise<UpdatedJar> {
  if (typeof paperBuild === 'number' && (await putFetchedJar(serverType, version, paperBuild))) {
    return { updated: true, version, build: paperBuild };
  }
  const { serverDir } = config();
  const isPaper = serverKindOf(serverType)?.hasBuilds === true;
  if (isPaper) await ensurePaperclipCache(version, serverDir, signal);
  const source: JarSource & { readonly build?: number } = isPaper
    ? await resolvePaperBuild(version, paperBuild, signal)
    : await resolveVanillaServerUrl(version, signal);
  const { downloadUrl, digests, size, build } = source;
  if (!(await isDownloaded(jarOf(serverDir), digests))) {
    onStage?.(DOWNLOADING);
    const options = { digests, size, signal, onStage };
    await downloadJar(downloadUrl, jarOf(serverDir), 'Download failed', options);
  }
  await recordServerJar({ serverType, version, build });
  return { updated: true, version, build };
}

/** Old versions of Paper patch the vendor's jar at their first start and look for it in their cache. */
export async function ensurePaperclipCache(
  version: string,
  serverDir: string,
  signal?: AbortSignal,
): Promise<void> {
  const [, minor] = /^1\.(\d+)(?:\.\d+)?$/.exec(version) ?? [];
  if (minor === undefined || Number(minor) >= 13) return;
  const cached = join(serverDir, 'cache', `mojang_${version}.jar`);
  const cachedFile = await stat(cached).catch(() => undefined);
  if (cachedFile && cachedFile.size > 0) return;
  const { downloadUrl, digests, size } = await findVendorJar(
    version,
    () => `Minecraft version ${version} was not found in the Mojang manifest`,
    `No Mojang server download URL for Minecraft ${version}`,
    signal,
  );
  try {
    await fetchFile(downloadUrl, cached, {
      digests,
      size,
      isServerPart: true,
      signal,
      refusal: (status) => `Minecraft server download HTTP ${status}`,
    });
  } catch (error) {
    throwIfAborted(signal);
    if (error instanceof FailureError) throw error;
    throw new Error(`Failed to prepare Paperclip cache for Minecraft ${version}: ${messageOf(error)}`, {
      cause: error,
    });
  }
}
