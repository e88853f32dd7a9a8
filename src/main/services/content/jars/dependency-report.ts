import { readdir, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { readJarIdentity } from '#node/jar-identity';
import { createLimiter } from '#node/limiter';
import type { ModDependencyReport } from '#shared/types/contract/content/jars';

interface ModJarInfo {
  readonly id: string;
  readonly name: string;
  readonly fileName: string;
  /** Further ids that loaders accept for this mod. */
  readonly provides: readonly string[];
  /** Ids of the mods in the jars inside the jar. */
  readonly libraries: readonly string[];
  readonly dependencies: readonly string[];
  /** The jar has no metadata, only a file name. */
  readonly isNameless: boolean;
}

/** Dependencies that every server provides. */
const IGNORED_PLATFORMS = new Set([
  'minecraft',
  'fabricloader',
  'fabric-loader',
  'quilt_loader',
  'quilt-loader',
  'forge',
  'neoforge',
  'java',
  'sponge',
  'purpur',
  'paper',
  'spigot',
  'bukkit',
]);

const withoutEnding = (fileName: string) => fileName.replace(/\.jar$/i, '');
const nameless = (fileName: string): ModJarInfo => {
  const id = withoutEnding(fileName);
  return { id, name: id, fileName, provides: [], libraries: [], dependencies: [], isNameless: true };
};

/** Cached jar metadata with the modification times of the files. */
const manifestCache = new Map<string, { readonly mtimeMs: number; readonly info: ModJarInfo }>();

/** Reads the metadata of a jar; undefined if the file does not exist. */
async function inspectModJar(path: string, isPaper: boolean): Promise<ModJarInfo | undefined> {
  const stats = await stat(path).catch(() => undefined);
  if (!stats) return undefined;
  const cached = manifestCache.get(path);
  if (cached?.mtimeMs === stats.mtimeMs) return cached.info;
  const bare = nameless(basename(path));
  const {
    name,
    title,
    provides = [],
    libraries = [],
    needs,
  } = await readJarIdentity(path, isPaper ? 'plugin' : 'mod');
  const dependencies = (needs ?? []).filter(
    (need) => isPaper || !IGNORED_PLATFORMS.has(need.trim().toLowerCase()),
  );
  const id = name ?? bare.id;
  const info = {
    ...bare,
    id,
    name: title ?? id,
    provides,
    libraries,
    dependencies: [...new Set(dependencies)],
    isNameless: name === undefined,
  };
  manifestCache.set(path, { mtimeMs: stats.mtimeMs, info });
  return info;
}

function forgetRemoved(folder: string, names: readonly string[]): void {
  const present = new Set(names.map((name) => join(folder, name)));
  for (const path of manifestCache.keys()) {
    if (dirname(path) === folder && !present.has(path)) manifestCache.delete(path);
  }
}

/** Makes different spellings equal, such as "Fabric-API" and "fabric_api". */
const normalizeId = (id: string): string => id.toLowerCase().replace(/[^a-z0-9]/g, '');

/** Shorter ids would match too many others. */
const MIN_ID_LENGTH = 3;

/** Whether a jar satisfies a dependency. */
function satisfiesDependency(
  need: string,
  { id, name, fileName, provides, isNameless }: ModJarInfo,
): boolean {
  const neededId = normalizeId(need);
  if (neededId === '') return false;
  if ([id, name, ...provides].some((offered) => normalizeId(offered) === neededId)) return true;
  return isNameless && neededId.length >= MIN_ID_LENGTH && normalizeId(fileName).includes(neededId);
}

/** Whether the jar contains the required mod as a library. */
const holds = ({ libraries }: ModJarInfo, need: string): boolean =>
  libraries.some((library) => normalizeId(library) === normalizeId(need));

const offers = (jar: ModJarInfo, need: string): boolean => satisfiesDependency(need, jar) || holds(jar, need);

const named = ({ id, name, fileName }: ModJarInfo) => ({ id, name, fileName });

/** Finds the dependencies of a jar and the enabled jars that depend on it. */
export async function checkServerModDependencies(
  serverPath: string,
  targetFileName: string,
  isPaper = false,
): Promise<ModDependencyReport> {
  const fileName = basename(targetFileName.replaceAll('\\', '/'));
  const folder = join(serverPath, isPaper ? 'plugins' : 'mods');
  const names = await readdir(folder).catch(() => []);
  forgetRemoved(folder, names);
  const target =
    (await inspectModJar(join(folder, fileName), isPaper)) ??
    (await inspectModJar(join(`${folder}-disabled`, fileName), isPaper));
  if (!target) return { targetMod: named(nameless(fileName)), dependents: [], dependencies: [] };

  const limit = createLimiter(8);
  const jars = names
    .filter((name) => /\.jar$/i.test(name) && name !== fileName)
    .map((name) => limit(() => inspectModJar(join(folder, name), isPaper)));
  const others = (await Promise.all(jars)).filter((jar) => jar !== undefined);
  const isNeededFromTarget = (need: string) =>
    satisfiesDependency(need, target) || (holds(target, need) && !others.some((jar) => offers(jar, need)));
  return {
    targetMod: named(target),
    dependents: others.filter(({ dependencies }) => dependencies.some(isNeededFromTarget)).map(named),
    dependencies: target.dependencies.map((id) => {
      const installed = others.find((jar) => satisfiesDependency(id, jar));
      return {
        id,
        name: installed?.name ?? id,
        isInstalled: [...others, target].some((jar) => offers(jar, id)),
      };
    }),
  };
}
