import { readdir, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { readJarIdentity } from '#node/jar-identity';
import { createLimiter } from '#node/limiter';
import type { ModDependencyReport } from '#shared/types/contract/content/jars';

interface ModJarInfo {
  readonly id: string;
  readonly name: string;
  readonly fileName: string;
  readonly provides: readonly string[];
  readonly dependencies: readonly string[];
}

/** What a server brings along itself. Plugins name none of these. */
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
  return { id, name: id, fileName, provides: [], dependencies: [] };
};

/** Jars that were read already, with the times at which they were last changed. */
const manifestCache = new Map<string, { readonly mtimeMs: number; readonly info: ModJarInfo }>();

/** Undefined when there is no such file. */
async function inspectModJar(path: string, isPaper: boolean): Promise<ModJarInfo | undefined> {
  const found = await stat(path).catch(() => undefined);
  if (!found) return undefined;
  const known = manifestCache.get(path);
  if (known?.mtimeMs === found.mtimeMs) return known.info;
  const bare = nameless(basename(path));
  const {
    name: id = bare.id,
    title,
    provides,
    needs,
  } = await readJarIdentity(path, isPaper ? 'plugin' : 'mod');
  const wanted = (needs ?? []).filter((need) => isPaper || !IGNORED_PLATFORMS.has(need.trim().toLowerCase()));
  const info = {
    ...bare,
    id,
    name: title ?? id,
    provides: provides ?? [],
    dependencies: [...new Set(wanted)],
  };
  manifestCache.set(path, { mtimeMs: found.mtimeMs, info });
  return info;
}

function forgetRemoved(folder: string, names: readonly string[]): void {
  const present = new Set(names.map((name) => join(folder, name)));
  for (const path of manifestCache.keys()) {
    if (dirname(path) === folder && !present.has(path)) manifestCache.delete(path);
  }
}

/** Ids are written in many ways: "Fabric-API" and "fabric_api" are the same. */
const normalizeId = (id: string): string => id.toLowerCase().replace(/[^a-z0-9]/g, '');

/** Shorter ids are part of too many others. */
const SHORTEST_PART = 3;

/** Whether a jar is what another one needs, as far as names tell. */
function isMeant(need: string, { id, name, fileName, provides }: ModJarInfo): boolean {
  const wanted = normalizeId(need);
  if (wanted === '') return false;
  if ([id, name, ...provides].some((known) => normalizeId(known) === wanted)) return true;
  const isLong = wanted.length >= SHORTEST_PART;
  return isLong && [id, withoutEnding(fileName)].some((known) => normalizeId(known).includes(wanted));
}

/** Whether a jar would miss another one. To name one too many is better than to leave one out. */
function misses({ dependencies }: ModJarInfo, target: ModJarInfo): boolean {
  const id = normalizeId(target.id);
  return dependencies.some(
    (need) => isMeant(need, target) || (id.length >= SHORTEST_PART && normalizeId(need).includes(id)),
  );
}

const named = ({ id, name, fileName }: ModJarInfo) => ({ id, name, fileName });

/** Tells what a jar of a server needs, and which of the others need it. Jars that are switched off do not count. */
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
  return {
    targetMod: named(target),
    dependents: others.filter((jar) => misses(jar, target)).map(named),
    dependencies: target.dependencies.map((id) => {
      const installed = others.find((jar) => isMeant(id, jar));
      return { id, name: installed?.name ?? id, isInstalled: installed !== undefined };
    }),
  };
}
