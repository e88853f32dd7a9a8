import type { ContentSource } from '#shared/types/content';

/** The names and colours of the catalogues, the same in every language and theme. */
export const SOURCES = {
  modrinth: {
    name: 'Modrinth',
    colour: '#1AD468',
    path: 'M1 0h7v1H1zM0 1h9v1H0zM0 2h2v5H0zM7 2h2v5H7zM3 2h3v1H3zM4 3h1v1H4zM3 4h1v1H3zM5 4h1v1H5zM3 5h3v2H3zM0 7h9v1H0zM1 8h7v1H1z',
  },
  curseforge: {
    name: 'CurseForge',
    colour: '#F16436',
    path: 'M0 1h9v1H0zM1 2h8v1H1zM3 3h5v1H3zM4 4h2v2H4zM3 6h4v1H3zM2 7h6v1H2z',
  },
} as const satisfies Readonly<Record<ContentSource, object>>;

/** The logo of a catalogue. */
export function SourceMark({ source }: { readonly source: ContentSource }) {
  const { name, colour, path } = SOURCES[source];
  return (
    <svg viewBox="0 0 9 9" role="img" aria-label={name} shapeRendering="crispEdges" className="size-4">
      <title>{name}</title>
      <path fill={colour} d={path} />
    </svg>
  );
}
