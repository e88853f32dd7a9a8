import type { ContentFit } from '../types/content';
import type { CfFileRecord, CfProjectRow } from '../types/contract/content/curseforge';
import { CF_LOADER_NUMBERS, cfLoadersOf, fits, mapCfApiFileRowToLatestFile } from './catalogue-records';

/* Filters CurseForge's search results: its search ignores the side, and is unreliable for version and loader. */

/** Where a mod runs: on the server or on the players' computers. */
export type ContentSide = 'server' | 'client';

const FOR_BOTH =
  /client\s*(?:[/&+]|and)\s*server|server\s*(?:[/&+]|and)\s*client|\bc\/s\b|\buniversal\b|\bmerged\b/;

const wordOf = (side: ContentSide): RegExp =>
  new RegExp(
    [
      `\\b${side}[\\s-]?(?:only|side)\\b`,
      `\\b(?:fabric|forge|neoforge|quilt)[\\s._-]${side}\\b`,
      `[([]-?${side}[)\\]]`,
      `[-_]${side}(?:[-_]|\\.jar$)`,
    ].join('|'),
  );
const SIDE_WORDS = { server: wordOf('server'), client: wordOf('client') } as const;

/** The sides that a file names; empty for most files, which name none. */
function sidesOf({ fileName = '', displayName = '', gameVersions = [] }: Partial<CfFileRecord>) {
  const tags = gameVersions.map((tag) => String(tag).trim().toLowerCase());
  if (tags.includes('universal') || tags.includes('common')) return [];
  const tagged = (['server', 'client'] as const).filter((side) => tags.includes(side));
  if (tagged.length > 0) return tagged;
  const names = `${displayName} ${fileName}`.toLowerCase();
  return FOR_BOTH.test(names)
    ? []
    : (['server', 'client'] as const).filter((side) => SIDE_WORDS[side].test(names));
}

function serves(file: Partial<CfFileRecord>, side: ContentSide): boolean {
  const sides = sidesOf(file);
  return sides.length === 0 || sides.includes(side);
}

/** Whether a project has a file for a side. Projects without known files are included. */
export function cfProjectMatchesSide(
  { latestFiles = [], latestFilesIndexes = [] }: CfProjectRow,
  side: ContentSide,
): boolean {
  const latestIds = new Set(latestFiles.map(({ id }) => id));
  const named = latestFilesIndexes
    .filter(({ fileId }) => !latestIds.has(fileId))
    .map(({ filename }) => ({ fileName: filename }));
  const files = [...latestFiles, ...named];
  return files.length === 0 || files.some((file) => serves(file, side));
}

/** Whether one of a project's newest files matches a server. */
export function cfProjectFits(
  { latestFiles = [], latestFilesIndexes = [] }: CfProjectRow,
  fit: ContentFit,
): boolean {
  const files = [
    ...latestFiles.map(mapCfApiFileRowToLatestFile).map((file) => ({
      gameVersions: file.gameVersions,
      loaders: cfLoadersOf(file),
    })),
    ...latestFilesIndexes.map(({ gameVersion, modLoader }) => {
      const loader = CF_LOADER_NUMBERS[modLoader ?? 0];
      return { gameVersions: [gameVersion], loaders: loader ? [loader] : [] };
    }),
  ];
  return files.length === 0 || files.some((file) => fits(file, fit));
}
