/** A path in an archive, without slashes. */
export type Segments = readonly string[];

const MOST_WRAPPERS = 3;

/** Folders that mean something to a server, also where a pack holds nothing else. */
const CONTENT = ['mods', 'plugins', 'config', 'overrides', 'world'];

/** What macOS adds to its archives. */
const isIgnored = ([first = '']: Segments): boolean => first.toLowerCase() === '__macosx';

export const segmentsOf = (path: string): Segments =>
  path
    .replaceAll('\\', '/')
    .split('/')
    .filter((part) => part !== '');

/** Packs often lie in folders of their own inside the archive. Answers the paths below those folders. */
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
    if (wrappers === MOST_WRAPPERS || !isWrapper) return { paths: inner, wrappers };
    inner = inner.map((path) => path.slice(1)).filter((path) => path.length > 0);
  }
}
