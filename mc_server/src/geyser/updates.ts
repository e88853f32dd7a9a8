import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { config } from '../configuration';
import { recordFileWrite } from '../files';
import { downloadGeyserFile, fetchLatestGeyserBuild, type GeyserBuild, type Project } from './builds';
import { detectInstalledGeyser, FLAVOURS, findGeyserJar } from './flavours';
import { type JarIdentity, readJarIdentity } from './jar-identity';
import { type KnownJar, noteJar, readGeyserState } from './state';

export async function sha256Of(file: string): Promise<string | undefined> {
  const hash = createHash('sha256');
  try {
    await pipeline(createReadStream(file), hash);
  } catch {
    return undefined;
  }
  return hash.digest('hex');
}

export interface LocalJar extends JarIdentity {
  readonly sha256?: string;
}

/** The first one to three numbers of a version, as in "2.4.0-b600". */
function numbersOf(version = ''): readonly number[] | undefined {
  const [numbers] = /\d+(\.\d+){0,2}/.exec(version) ?? [];
  return numbers?.split('.').map(Number);
}

/** Negative when `a` is the older one, and undefined when one of them has no numbers. */
function compareVersions(a?: string, b?: string): number | undefined {
  const [one, other] = [numbersOf(a), numbersOf(b)];
  if (!one || !other) return undefined;
  const differences = [0, 1, 2].map((part) => (one[part] ?? 0) - (other[part] ?? 0));
  return differences.find((difference) => difference !== 0) ?? 0;
}

/**
 * What is to be done with an installed jar: "replace" it by the newest build, "keep" it, or "accept" it, which keeps
 * it and notes that it is as new as can be told. What the user has put there is never replaced by something older.
 */
export function judgeJar(
  local: LocalJar,
  newest: Pick<GeyserBuild, 'version' | 'build'> & { readonly sha256?: string },
  known?: KnownJar,
): 'replace' | 'keep' | 'accept' {
  if (newest.sha256 && newest.sha256.toLowerCase() === local.sha256) return 'keep';
  const age = compareVersions(local.version, newest.version);
  if (age) return age > 0 ? 'keep' : 'replace';
  if (known?.sha256 && known.sha256 === local.sha256 && known.build !== undefined) {
    return newest.build > known.build ? 'replace' : 'keep';
  }
  const [, build] = /[-+.]b(?:uild)?\.?(\d+)/i.exec(local.version ?? '') ?? [];
  if (build && Number(build) >= newest.build) return 'keep';
  if (known?.sha256 && known.sha256 !== local.sha256) return 'keep';
  return age === 0 ? 'accept' : 'replace';
}

/** Other plugins carry the names of these two in theirs, such as those that serve skins to Bedrock players. */
const isNamedAs = (project: Project, name: string) =>
  new RegExp(`^${project}([-_ ]?(spigot|bukkit|paper|fabric|neo-?forge))?$`, 'i').test(name);

/** Replaces an installed jar when there is a newer build. Answers whether it did. */
async function updateGeyserJarIfNewer(project: Project, platform: string, relPath: string): Promise<boolean> {
  const newest = await fetchLatestGeyserBuild(project);
  if (!newest) return false;
  const path = join(config().serverDir, relPath);
  const local: LocalJar = { ...(await readJarIdentity(path)), sha256: await sha256Of(path) };
  if (local.name && !isNamedAs(project, local.name)) return false;
  const { version, build } = newest;
  const sha256 = newest.downloads?.[platform]?.sha256;
  const verdict = judgeJar(local, { version, build, sha256 }, (await readGeyserState())[project]);
  if (verdict === 'accept') {
    await noteJar(project, { version: local.version ?? version, sha256: local.sha256 });
  }
  if (verdict !== 'replace') return false;
  await downloadGeyserFile(project, platform, path, { digests: { sha256 } });
  await noteJar(project, { version, build, sha256: await sha256Of(path) });
  await recordFileWrite({ relPath });
  return true;
}

/** Brings the installed Geyser, and on Paper Floodgate, to their newest builds. Answers whether a jar is new. */
export async function updateInstalledGeyser(serverType: unknown): Promise<boolean> {
  const flavour = await detectInstalledGeyser(serverType);
  if (!flavour) return false;
  let isUpdated = false;
  for (const project of flavour === 'paper' ? (['geyser', 'floodgate'] as const) : (['geyser'] as const)) {
    const jar = await findGeyserJar(flavour, project);
    if (jar && (await updateGeyserJarIfNewer(project, FLAVOURS[flavour].platform, jar))) isUpdated = true;
  }
  return isUpdated;
}
