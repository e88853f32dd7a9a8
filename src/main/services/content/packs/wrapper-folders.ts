/** The parts of a path in an archive. */
export type Segments = readonly string[];

const MAX_WRAPPERS = 3;

/** Folders that belong to a server, even if they are the only entry of an archive. */
const CONTENT = ['mods', 'plugins', 'config', 'overrides', 'world'];

/** Whether macOS has added the entry. */
const isIgnored = ([first = '']: Segments): boolean => first.toLowerCase() === '__macosx';

export const segmentsOf = (path: string): Segments =>
  path
    .replaceAll('\\', '/')
    .split('/')
    .filter((part) => part !== '');

/** Removes the wrapper folders that contain the whole modpack, and returns the remaining paths. */
export function withoutWrappers(paths: readonly Segments[]): {
  readonly paths: readonly Segments[];
  readonly wrappers: number;
} {
  let inner = paths.filter((path) => path.length > 0 && !isIgnored(path));
  for (let wrappers = 0; ; wrappers++) {
    const names = new Set(inner.map(([first]) => first));
    const [name = ''] = names;
    const isWrapper =
      names.size === 1 && inner.some((path) => path.length > 1) && !CONTENT.includes(name.toLowerCase());
    if (wrappers === MAX_WRAPPERS || !isWrapper) return { paths: inner, wrappers };
    inner = inner.map((path) => path.slice(1)).filter((path) => path.length > 0);
  }
}
