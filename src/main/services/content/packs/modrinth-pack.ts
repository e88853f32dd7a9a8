/*
 * Reads the title, the Minecraft version and the loader from the JSON index of a Modrinth pack.
 * readPackIndex needs only the text, so it serves both for an index from a local ZIP and for one
 * fetched separately. Missing or blank details become undefined, but broken JSON and a files value
 * that is not a list are errors.
 */
import { FailureError } from '#node/failure';
import { findPackIndex } from '#node/pack-index';
import type { ZipReader } from '#node/zip-reader';
import type { PackAnalysis } from '#shared/types/contract/content/packs';
import type { LoaderType } from '#shared/types/server-record';

/** The loader names in modpacks. The first match counts. */
const DECLARED: readonly (readonly [name: string, loader: LoaderType])[] = [
  ['fabric-loader', 'fabric'],
  ['fabric', 'fabric'],
  ['forge', 'forge'],
  ['neoforge', 'neoforge'],
  ['quilt-loader', 'quilt'],
  ['quilt', 'quilt'],
];

/**
 * Blank texts, null, booleans and empty objects do not count, so a blank fabric-loader leaves the
 * choice to a later entry such as quilt-loader. A number does count, but text() drops it, which
 * leaves a loader without a version.
 */
function isDeclared(value: unknown): boolean {
  if (typeof value === 'string') return value.trim() !== '';
  return typeof value === 'number' || Object.keys(Object(value)).length > 0;
}

const text = (value: unknown): string | undefined => (typeof value === 'string' && value.trim()) || undefined;

export function readPackIndex(content: string): PackAnalysis {
  const index = Object(JSON.parse(content)) as Readonly<Record<string, unknown>>;
  // The default replaces only a missing list; null stays null and is refused by the next check.
  const { name, dependencies, files = [] } = index;
  if (!Array.isArray(files)) throw new FailureError('packDamaged');
  const versions = Object(dependencies) as Readonly<Record<string, unknown>>;
  const [declaredAs = '', loader] = DECLARED.find(([dependency]) => isDeclared(versions[dependency])) ?? [];
  return {
    title: text(name),
    minecraftVersion: text(versions.minecraft),
    loader,
    loaderVersion: text(versions[declaredAs]),
    duplicateDir: false,
  };
}

export async function analyzeModrinthPack(zip: ZipReader): Promise<PackAnalysis> {
  const index = findPackIndex(zip);
  if (!index) throw new FailureError('packWithoutIndex');
  return { ...readPackIndex((await zip.read(index)).toString()), isModrinth: true };
}
