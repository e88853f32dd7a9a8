import { join } from 'node:path';
import { digestOf, isDownloaded } from '#node/download';
import { canHaveGeyser } from '#shared/rules/server-kinds';
import { config } from '../configuration';
import { recordFileWrite } from '../files';
import { type JarIdentity, readJarIdentity } from '../jars';
import { downloadBuild, fetchNewestBuild, type GeyserBuild, isOlderGame } from './builds';
import {
  detectInstalledGeyser,
  findGeyserJar,
  type GeyserFlavour,
  isNamedAs,
  type Project,
} from './flavours';
import { installPlugins } from './installation';
import { type KnownJar, readGeyserState, recordAsInstalled, recordJar } from './state';

interface LocalJar extends JarIdentity {
  readonly sha256?: string;
}

/** The first one to three numbers of a version such as "2.4.0-b600". */
function numbersOf(version = ''): readonly number[] | undefined {
  const [numbers] = /\d+(\.\d+){0,2}/.exec(version) ?? [];
  return numbers?.split('.').map(Number);
}

/** Negative when `a` is older. Undefined when one of them has no numbers. */
function compareVersions(a?: string, b?: string): number | undefined {
  const [one, other] = [numbersOf(a), numbersOf(b)];
  if (!one || !other) return undefined;
  const differences = [0, 1, 2].map((part) => (one[part] ?? 0) - (other[part] ?? 0));
  return differences.find((difference) => difference !== 0) ?? 0;
}

/**
 * Decides about an installed jar: "replace" it by the newest build, "keep" it, or "accept" it, which keeps and
 * records it as up to date. A jar from the user is never replaced by an older build.
 */
export function decideJarUpdate(
  local: LocalJar,
  newest: Pick<GeyserBuild, 'version' | 'build'>,
  recorded?: KnownJar,
): 'replace' | 'keep' | 'accept' {
  const age = compareVersions(local.version, newest.version);
  if (age) return age > 0 ? 'keep' : 'replace';
  if (recorded?.sha256 && recorded.sha256 === local.sha256 && recorded.build !== undefined) {
    return newest.build > recorded.build ? 'replace' : 'keep';
  }
  const [, build] = /[-+.]b(?:uild)?\.?(\d+)/i.exec(local.version ?? '') ?? [];
  if (build && Number(build) >= newest.build) return 'keep';
  if (recorded?.sha256 && recorded.sha256 !== local.sha256) return 'keep';
  return age === 0 ? 'accept' : 'replace';
}

/** Replaces an installed jar when a newer build exists. Returns whether the jar was replaced. */
async function updateJarIfNewer(
  project: Project,
  flavour: GeyserFlavour,
  relPath: string,
  gameVersion: string,
): Promise<boolean> {
  const newest = await fetchNewestBuild(project, flavour, gameVersion);
  if (!newest) return false;
  const path = join(config().serverDir, relPath);
  const { version, build } = newest;
  const recorded = (await readGeyserState())[project];
  const sha256 = await digestOf(path, 'sha256');
  // A mod that was published for another game version is replaced, even by an older build.
  const isOurMod = flavour !== 'paper' && recorded?.sha256 !== undefined && recorded.sha256 === sha256;
  if (await isDownloaded(path, newest.digests)) {
    if (flavour !== 'paper' && !isOurMod) await recordJar(project, { version, build, sha256 });
    return false;
  }
  const local: LocalJar = { ...(await readJarIdentity(path)), sha256 };
  if (local.name && !isNamedAs(project, local.name)) return false;
  const verdict = isOurMod ? 'replace' : decideJarUpdate(local, newest, recorded);
  if (verdict === 'accept') {
    await recordJar(project, { version: local.version ?? version, sha256: local.sha256 });
  }
  if (verdict !== 'replace') return false;
  await downloadBuild(project, newest, path);
  await recordJar(project, { version, build, sha256: await digestOf(path, 'sha256') });
  await recordAsInstalled(relPath);
  await recordFileWrite({ relPath });
  return true;
}

/**
 * Updates the installed Geyser, and on Paper also the plugins that it needs, to the newest builds for the server.
 * Returns whether a jar is new.
 */
export async function updateInstalledGeyser(serverType: unknown, gameVersion: string): Promise<boolean> {
  const flavour = await detectInstalledGeyser(serverType);
  if (!flavour || !canHaveGeyser(flavour, gameVersion)) return false;
  const projects: readonly Project[] =
    flavour === 'paper' ? ['geyser', 'floodgate', 'viaversion'] : ['geyser'];
  let isUpdated = false;
  for (const project of projects) {
    const jar = await findGeyserJar(flavour, project);
    if (jar) {
      if (await updateJarIfNewer(project, flavour, jar, gameVersion)) isUpdated = true;
    } else if (project === 'viaversion' && (await isOlderGame(gameVersion))) {
      if (await installPlugins([project], gameVersion)) isUpdated = true;
    }
  }
  return isUpdated;
}
