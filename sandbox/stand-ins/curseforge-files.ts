import { zipOf } from '../zip';

export interface CurseForgeFile {
  readonly id: number;
  readonly modId: number;
  readonly fileName: string;
  readonly gameVersions: readonly string[];
  /** Dates may have fractions of a second. */
  readonly fileDate?: string;
  /** Ids of required projects. */
  readonly needs?: readonly number[];
  /** The id of the server pack that belongs to this client pack. */
  readonly serverPack?: number;
  /** The author allows downloads only in browsers. */
  readonly isClosed?: boolean;
  /** The catalogue returns a wrong digest. */
  readonly hasWrongDigest?: boolean;
  readonly content: () => Promise<Buffer>;
}

export interface CurseForgeProject {
  readonly id: number;
  readonly slug: string;
  readonly name: string;
  /** The kind in the address of the project's page; "mc-mods" by default. */
  readonly kind?: 'mc-mods' | 'modpacks' | 'bukkit-plugins';
}

const modJar = (name: string) => () =>
  zipOf({ 'META-INF/mods.toml': `[[mods]]\nmodId = "${name}"\ndisplayName = "${name}"\n` });

const forgeFile = (
  id: number,
  modId: number,
  fileName: string,
  more: Partial<CurseForgeFile> = {},
): CurseForgeFile => ({
  id,
  modId,
  fileName,
  gameVersions: ['1.20.1', 'Forge'],
  content: modJar(fileName.replace(/-[\d.+]*\.jar$/, '').replaceAll('-', '')),
  ...more,
});

/** Has more files than one page of results. */
const ATLAS = Array.from({ length: 120 }, (_, index) =>
  forgeFile(5_300_000 + index, 530_000, `atlas-1.${index}.jar`, {
    gameVersions: [index < 60 ? '1.20.1' : '1.19.2', 'Forge'],
  }),
);

export const CURSEFORGE_FILES: readonly CurseForgeFile[] = [
  forgeFile(5_100_001, 510_000, 'deep-caves-1.4.0.jar', { fileDate: '2024-02-01T10:00:00Z' }),
  forgeFile(5_100_000, 510_000, 'deep-caves-1.0.0.jar', { fileDate: '2019-02-01T10:00:00.123Z' }),
  forgeFile(5_100_002, 510_002, 'guarded-gates-0.9.jar', { isClosed: true }),
  forgeFile(5_100_003, 510_003, 'crooked-tower-1.0.jar', { isClosed: true, hasWrongDigest: true }),
  forgeFile(5_433_036, 543_000, 'river-boats-1.2+1.20.1.jar', {
    gameVersions: ['1.20.1', 'Forge', 'Server'],
  }),
  // "Ships" needs "sails" and "wind", and "sails" needs "caves" and "ships". "Wind" has no file for this version.
  forgeFile(5_400_001, 540_001, 'tall-ships-1.0.jar', { needs: [540_002, 540_003] }),
  forgeFile(5_400_002, 540_002, 'sails-1.0.jar', { needs: [510_000, 540_001] }),
  forgeFile(5_400_003, 540_003, 'wind-1.0.jar', { gameVersions: ['1.12.2', 'Forge'] }),
  // Files of plugins name no loader.
  {
    id: 5_500_001,
    modId: 550_000,
    fileName: 'home-bells-1.3.jar',
    gameVersions: ['1.20.1'],
    content: () => zipOf({ 'plugin.yml': 'name: HomeBells\nversion: 1.3\nmain: org.example.HomeBells\n' }),
  },
  {
    id: 5_200_000,
    modId: 520_000,
    fileName: 'Underground 2.0.zip',
    gameVersions: ['1.20.1', 'Forge'],
    serverPack: 5_200_001,
    content: () =>
      zipOf({
        'manifest.json': JSON.stringify({
          minecraft: { version: '1.20.1', modLoaders: [{ id: 'forge-47.2.0', primary: true }] },
          files: [{ fileID: 5_100_001 }],
          overrides: 'overrides',
        }),
      }),
  },
  {
    id: 5_200_001,
    modId: 520_000,
    fileName: 'Underground Server Pack 2.0.zip',
    gameVersions: ['1.20.1', 'Forge'],
    content: async () =>
      zipOf({
        'Underground/mods/deep-caves-1.4.0.jar': await modJar('deepcaves')(),
        'Underground/config/deepcaves.toml': 'depth = 3\n',
        // The loader for this version starts the stand-in game, which needs to know the version to imitate.
        'Underground/stand-in.properties': 'version=1.20.1\n',
      }),
  },
  {
    id: 5_210_000,
    modId: 521_000,
    fileName: 'Caves and Gates 1.0.zip',
    gameVersions: ['1.20.1', 'Forge'],
    content: async () =>
      zipOf({
        'manifest.json': JSON.stringify({
          minecraft: { version: '1.20.1', modLoaders: [{ id: 'forge-47.2.0', primary: true }] },
          files: [{ fileID: 5_100_001 }, { fileID: 5_100_002 }],
          overrides: 'overrides',
        }),
        'overrides/config/deepcaves.toml': 'depth = 5\n',
        'overrides/mods/house-rules.jar': await modJar('houserules')(),
      }),
  },
  ...ATLAS,
];

export const CURSEFORGE_PROJECTS: readonly CurseForgeProject[] = [
  { id: 510_000, slug: 'deep-caves', name: 'Deep Caves' },
  { id: 510_002, slug: 'guarded-gates', name: 'Guarded Gates' },
  { id: 510_003, slug: 'crooked-tower', name: 'Crooked Tower' },
  { id: 543_000, slug: 'river-boats', name: 'River Boats' },
  { id: 540_001, slug: 'tall-ships', name: 'Tall Ships' },
  { id: 540_002, slug: 'sails', name: 'Sails' },
  { id: 540_003, slug: 'wind', name: 'Wind' },
  { id: 530_000, slug: 'atlas', name: 'Atlas' },
  { id: 550_000, slug: 'home-bells', name: 'Home Bells', kind: 'bukkit-plugins' },
  { id: 520_000, slug: 'underground', name: 'Underground', kind: 'modpacks' },
];
