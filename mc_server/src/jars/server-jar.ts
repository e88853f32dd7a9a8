import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { config } from '../configuration';
import { findVendorJar, type JarSource, resolvePaperBuild, resolveVanillaServerUrl } from './catalogues';
import { downloadJar, fetchFile, isInPlace, type OnStage } from './download';

const jarOf = (serverDir: string) => join(serverDir, 'server.jar');

const labelOf = (serverType: string, version: string, build?: number) =>
  [serverType, version, ...(build === undefined ? [] : [build])].join('-');

export interface ServerJar extends JarSource {
  /** As texts name the download, together with version and build. */
  readonly serverType: string;
  readonly version: string;
  readonly build?: number;
}

/** Puts the jar into a new server folder. */
export async function downloadServerJar(
  { downloadUrl, digests, serverType, version, build }: ServerJar,
  serverDir: string,
  onStage: OnStage,
  signal?: AbortSignal,
): Promise<void> {
  const prefix = 'Downloading server';
  onStage(prefix);
  const failure = `Failed to download ${labelOf(serverType, version, build)}`;
  await downloadJar(downloadUrl, jarOf(serverDir), failure, { digests, signal, onStage, prefix });
}

export interface ServerJarUpdate {
  readonly serverType: string;
  readonly version: string;
  readonly paperBuild?: number | null;
}

/**
 * Makes the jar of this service's folder the one asked for. The old one stays until the new one is whole; one that is
 * right already is not fetched again.
 */
export async function updateServerJar(
  { serverType, version, paperBuild }: ServerJarUpdate,
  signal?: AbortSignal,
): Promise<{ readonly updated: true; readonly version: string; readonly build?: number }> {
  const { serverDir } = config();
  const isPaper = serverType === 'paper';
  if (isPaper) await ensurePaperclipCache(version, serverDir, signal);
  const source: JarSource & { readonly build?: number } = isPaper
    ? await resolvePaperBuild(version, paperBuild, signal)
    : await resolveVanillaServerUrl(version, signal);
  const { downloadUrl, digests, build } = source;
  if (!(await isInPlace(jarOf(serverDir), digests))) {
    await downloadJar(downloadUrl, jarOf(serverDir), 'Download failed', { digests, signal });
  }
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
  const cached = join(serverDir, 'cache', `mojang_1.${minor}.jar`);
  const { size } = await stat(cached).catch(() => ({ size: 0 }));
  if (size > 0) return;
  const { downloadUrl, digests } = await findVendorJar(
    version,
    () => `Minecraft version ${version} was not found in the Mojang manifest`,
    `No Mojang server download URL for Minecraft ${version}`,
    signal,
  );
  try {
    await fetchFile(downloadUrl, cached, {
      digests,
      signal,
      refusal: (status) => `Minecraft server download HTTP ${status}`,
    });
  } catch (error) {
    throwIfAborted(signal);
    throw new Error(`Failed to prepare Paperclip cache for Minecraft ${version}: ${messageOf(error)}`, {
      cause: error,
    });
  }
}
