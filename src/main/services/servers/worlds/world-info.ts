/*
 * Builds the entries of the world list for both editions. worldsIn looks at each directory entry
 * of a game's folder in parallel, hands the directories to the reader of that edition, drops what
 * came back as null and sorts the rest by modification time. Both readers treat a bad icon as no
 * icon, but they differ in strictness: a Java world needs a readable level, while a Bedrock world
 * only needs a folder that can be queried.
 */
import { readdir, stat } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { messageOf } from '#node/errors';
import { isShowableIcon } from '#node/picture-size';
import type { WorldInfo } from '#shared/types/contract/servers/worlds';
import { getBedrockWorldsPath, getMinecraftSavesPath } from './game-folders';
import { type LevelData, readBedrockLevel, readJavaLevel } from './level-data';
import { readWorldFile } from './untrusted-files';

/**
 * The position is the gameType number in the level data, so the order must not change.
 */
const GAME_MODES = ['Survival', 'Creative', 'Adventure', 'Spectator'] as const;
export const UNKNOWN_VERSION = 'Unknown';

const MIME_TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpeg': 'image/jpeg',
  '.jpg': 'image/jpeg',
  '.gif': 'image/gif',
};

/** Much larger than the files that the games write. */
const LARGEST_ICON = 4 * 1024 * 1024;
/**
 * Applies to levelname.txt and manifest.json.
 */
const LARGEST_TEXT = 1024 * 1024;

/** The world's picture, or null if it cannot be read or shown. */
const getWorldIconByFilename = (world: string, name: string): Promise<string | null> =>
  readWorldFile(join(world, name), LARGEST_ICON).then(
    (bytes) => {
      // A size within the limit is not enough: the content is checked before it is encoded for the
      // window.
      if (!isShowableIcon(bytes)) return null;
      const type = MIME_TYPES[extname(name).toLowerCase()] ?? 'application/octet-stream';
      return `data:${type};base64,${bytes.toString('base64')}`;
    },
    () => null,
  );

/**
 * A missing gameType counts as 0, and a number outside of the list, such as 7, also becomes
 * Survival.
 */
const gameModeFields = ({ gameType, allowsCommands }: Pick<LevelData, 'gameType' | 'allowsCommands'>) => ({
  gameMode: GAME_MODES[gameType ?? 0] ?? 'Survival',
  commandsEnabled: allowsCommands,
});

/** Null if the folder is not a readable world. */
async function parseWorldData(world: string): Promise<WorldInfo | null> {
  try {
    // A failure of the level or of stat rejects the whole group and makes the world null. The icon
    // cannot do that, because its own failures already became null.
    const [level, { mtime }, iconDataUrl] = await Promise.all([
      readJavaLevel(world),
      stat(world),
      getWorldIconByFilename(world, 'icon.png'),
    ]);
    return {
      name: basename(world) || 'Unknown World',
      folderPath: world,
      lastModified: mtime.toISOString(),
      version: level.version || UNKNOWN_VERSION,
      iconDataUrl,
      ...gameModeFields(level),
    };
  } catch (error) {
    console.debug(`[Worlds] ${world} could not be read as a world:`, messageOf(error));
    return null;
  }
}

/** The name that the player gave the world. */
export async function bedrockWorldName(world: string): Promise<string> {
  // A missing file and one of blanks end the same way, with the name of the folder.
  const written = await readWorldFile(join(world, 'levelname.txt'), LARGEST_TEXT).catch(() => '');
  return written.toString().trim() || basename(world);
}

/** The game version in the manifest, which only worlds from a template have. */
async function manifestVersion(world: string): Promise<string | undefined> {
  try {
    const manifest = JSON.parse(String(await readWorldFile(join(world, 'manifest.json'), LARGEST_TEXT)));
    // Only a list counts: [1,20,0] becomes "1.20.0", while a plain string gives undefined and
    // later "Unknown".
    const version: unknown = manifest?.header?.version;
    return Array.isArray(version) ? version.join('.') : undefined;
  } catch {
    return undefined;
  }
}

async function bedrockIcon(world: string): Promise<string | null> {
  // The first picture that can be shown wins, so a broken .jpeg still leaves the others a chance.
  for (const name of ['world_icon.jpeg', 'world_icon.jpg', 'world_icon.png']) {
    const icon = await getWorldIconByFilename(world, name);
    if (icon) return icon;
  }
  return null;
}

/** Reads only the files beside the world's database, which contain all fields for the list. */
export async function parseBedrockWorld(world: string): Promise<WorldInfo | null> {
  // This is the only check that can refuse the folder; everything read below has a fallback.
  const stats = await stat(world).catch(() => undefined);
  if (!stats) return null;
  const [name, version, iconDataUrl, level] = await Promise.all([
    bedrockWorldName(world),
    manifestVersion(world),
    bedrockIcon(world),
    readBedrockLevel(world).catch(() => ({ allowsCommands: false })),
  ]);
  return {
    name,
    folderPath: world,
    lastModified: stats.mtime.toISOString(),
    version: version || UNKNOWN_VERSION,
    iconDataUrl,
    ...gameModeFields(level),
  };
}

async function worldsIn(
  folder: string | null,
  read: (world: string) => Promise<WorldInfo | null>,
): Promise<readonly WorldInfo[]> {
  // A platform without a known folder and a game that was never installed both give an empty list,
  // not an error.
  const names = folder ? await readdir(folder).catch(() => []) : [];
  const worlds = await Promise.all(
    names.map(async (name) => {
      const path = join(folder ?? '', name);
      // stat follows links, so a linked world folder is listed, and a link to nothing is skipped.
      const stats = await stat(path).catch(() => undefined);
      return stats?.isDirectory() ? read(path) : null;
    }),
  );
  // ISO times in UTC sort as text in the order of time; comparing b with a puts the newest first.
  return worlds
    .filter((world) => world !== null)
    .sort((a, b) => b.lastModified.localeCompare(a.lastModified));
}

export const getAvailableMinecraftWorlds = (): Promise<readonly WorldInfo[]> =>
  worldsIn(getMinecraftSavesPath(), parseWorldData);

export const getAvailableBedrockWorlds = (): Promise<readonly WorldInfo[]> =>
  worldsIn(getBedrockWorldsPath(), parseBedrockWorld);
