import { compareGameVersions, normalizeMinecraftVersionIdForModernCompat } from './game-versions';

/** The major versions that the application offers for a server. */
export const SUPPORTED: readonly number[] = [8, 11, 17, 21, 25];

/** The major versions that a runtime of the user may have. */
export const COMPATIBLE_JAVA_VERSIONS: readonly number[] = [8, 11, 16, 17, 21, 25];
export const COMPATIBLE_JAVA_VERSIONS_STRING = `${COMPATIBLE_JAVA_VERSIONS.slice(0, -1).join(', ')}, or ${COMPATIBLE_JAVA_VERSIONS.at(-1)}`;

export interface JavaCompatibilityInfo {
  /** Major versions. */
  readonly works_with: readonly number[];
  /** An explanation for the user. */
  readonly notes: string;
}

type Row = readonly [range: string, works_with: readonly number[], notes: string];

const FROM_26: Row = ['26.0+', [25], 'Requires Java 25.'];
const FROM_1_20_5: Row = ['1.20.5-1.21.11', [21], 'Compatible with Java 21 only.'];
const FROM_1_17: readonly Row[] = [
  ['1.17.x', [17, 21], 'Compatible with Java 17+.'],
  ['1.18-1.20.4', [17, 21], 'Compatible with Java 17+.'],
  FROM_1_20_5,
];

/** The first row that contains a version applies. */
const JAVA_COMPATIBILITY_MAP: ReadonlyMap<string, readonly Row[]> = new Map(
  Object.entries({
    vanilla: [
      FROM_26,
      [
        '1.0-1.16.5',
        [8, 11, 17, 21],
        'Compatible with Java 8+. Older versions target Java 8 and also run on newer Javas.',
      ],
      ...FROM_1_17,
    ],
    paper: [
      FROM_26,
      ['1.0-1.11.2', [8], 'Compatible with Java 8 only.'],
      ['1.12-1.16.5', [8, 11], 'Compatible with Java 8-11.'],
      ...FROM_1_17,
    ],
    fabric: [
      FROM_26,
      ['1.0-1.15.2', [8, 11], 'Compatible with Java 8-11.'],
      ['1.16.x', [8, 11, 17], 'Compatible with Java 8-17.'],
      ...FROM_1_17,
    ],
    quilt: [
      FROM_26,
      ['1.0-1.16.5', [8], 'Compatible with Java 8 only.'],
      ['1.17-1.20.4', [17, 21], 'Compatible with Java 17+.'],
      ['1.20.5-1.21.11', [21], 'Compatible with Java 21+.'],
    ],
    forge: [
      FROM_26,
      ['1.0-1.16.5', [8], 'Compatible with Java 8 only.'],
      ['1.17.x', [17], 'Compatible with Java 17 only.'],
      ['1.18-1.19.4', [17], 'Compatible with Java 17 only.'],
      ['1.20.1', [17, 21], 'Compatible with Java 17 only.'], // 21 is accepted too, although not recommended
      ['1.20.2-1.21.11', [21], 'Compatible with Java 21 only.'],
    ],
    neoforge: [FROM_26, ['1.20-1.20.4', [17], 'Compatible with Java 17 only.'], FROM_1_20_5],
  }),
);

function inRange(version: string, range: string): boolean {
  const [low = '', high] = range.split('-');
  if (high) return compareGameVersions(low, version) <= 0 && compareGameVersions(version, high) <= 0;
  if (range.endsWith('+')) return compareGameVersions(version, range.slice(0, -1)) >= 0;
  if (!range.endsWith('.x')) return version === range;
  const base = range.slice(0, -2);
  return version === base || version.startsWith(`${base}.`);
}

/** The table's entry for a game version as its vendor writes it; undefined when no row contains it. */
export function findJavaCompatibility(
  version: string | undefined,
  serverType = 'vanilla',
): JavaCompatibilityInfo | undefined {
  const id = normalizeMinecraftVersionIdForModernCompat(version) || '1.0';
  const rows = JAVA_COMPATIBILITY_MAP.get(serverType.toLowerCase());
  const [, works_with, notes] = rows?.find(([range]) => inRange(id, range)) ?? [];
  return works_with && notes ? { works_with, notes } : undefined;
}

/** The suitable Java versions for a game version and server type. A version that is not in the table accepts all. */
export const getJavaCompatibilityInfo = (version?: string, serverType?: string): JavaCompatibilityInfo =>
  findJavaCompatibility(version, serverType) ?? { works_with: SUPPORTED, notes: 'Compatible with Java 8+.' };

/** For a game version of which only the minimum Java version is known. */
export function runsWithJavaFrom(oldest: number): JavaCompatibilityInfo {
  const offered = SUPPORTED.filter((major) => major >= oldest);
  return {
    works_with: offered.length > 0 ? offered : [oldest],
    notes: `Compatible with Java ${oldest}+.`,
  };
}
