/*
 * Imitates the services from which servers with mod loaders are installed. Fabric hands out
 * finished server jars, while Quilt, Forge and NeoForge hand out an installer through the routes
 * that `maven` makes from a folder and its versions. The version lists are constants, and the
 * routes build jars only when they are requested. The one thing that a test can change is the
 * `tampered` set of Forge.
 */
import { createHash } from 'node:crypto';
import { ZipReader } from '#node/zip-reader';
import { type Answer, type Routes, StandIn } from '../stand-in';
import { zipOf } from '../zip';
import { GAME_VERSIONS } from './game-versions';
import { serverJar } from './server-jar';

/** The newest first, as both services return them. Quilt lists betas among the releases. */
const FABRIC = { loaders: ['0.18.4', '0.17.3', '0.16.14'], installers: ['1.1.1', '1.0.3'] };
const QUILT = {
  loaders: ['0.30.0-beta.2', '0.30.0-beta.1', '0.29.2', '0.28.1'],
  installers: ['0.12.1', '0.12.0'],
};

/** Unsorted, like the lists of both repositories. */
const FORGE = [
  '1.21.1-52.1.5',
  '1.21.1-52.1.10',
  '1.21.1-52.0.1',
  '1.21-51.0.33',
  '1.20.1-47.4.10',
  '1.20.1-47.2.0',
  '1.12.2-14.23.5.2859',
  '1.12.2-14.23.5.2860',
  '1.7.10_pre4-10.12.2.1149-prerelease',
  '1.7.10-10.13.4.1614-1.7.10',
  '1.7.2-10.12.2.1161-mc172',
];
const NEO_FORGE = [
  '20.4.251',
  '21.0.167',
  '21.1.5',
  '21.1.77',
  '21.1.200',
  '21.1.201-beta',
  '21.1.9',
  '21.10.44-beta',
  '26.1.0.5',
  '26.1.0.0-alpha.3+snapshot-1',
];
/**
 * The last entry lacks the game version that the others have in front.
 */
const OLDEST_NEO_FORGE = ['1.20.1-47.1.5', '1.20.1-47.1.106', '47.1.82'];

/** A loader's installer that contains the stand-in game, and entries with the given names and texts. */
async function installer(knows: Readonly<Record<string, string>>): Promise<Buffer> {
  const program = await ZipReader.open('sandbox/installer/installer.jar'); // relative to the project folder
  // Folders are left out, since the paths of the files already imply them.
  const files: Record<string, Buffer | string> = {};
  for (const entry of program.entries) if (!entry.isFolder) files[entry.path] = await program.read(entry);
  await program.close();
  // Later entries win, so `knows` and `game.jar` replace entries of the same name from the
  // program.
  return zipOf({ ...files, ...knows, 'game.jar': await serverJar('from an installer') });
}

interface Repository {
  readonly versions: readonly string[];
  /**
   * Extra entries for the installer, as texts by file name.
   */
  readonly knows?: Readonly<Record<string, string>>;
  /** Versions whose files do not match their digests. */
  readonly tampered?: ReadonlySet<string>;
}

/** A folder of a Maven repository with installers: the list of versions, and each file with its digest. */
function maven(folder: string, { versions, knows, tampered }: Repository): Routes {
  // One jar serves all versions of the folder. The promise is kept instead of the jar, so that
  // parallel first requests share one build.
  let built: Promise<Buffer> | undefined;
  const file: Answer = async (_request, { version = '', file = '' }) => {
    // The last part of the folder begins each file name: `net/minecraftforge/forge` with version
    // 1.20.1-47.2.0 accepts names that start with `forge-1.20.1-47.2.0`. The rest of the name
    // matters only if it ends in `.sha1`.
    const [name] = folder.split('/').slice(-1);
    if (!versions.includes(version) || !file.startsWith(`${name}-${version}`)) return { status: 404 };
    // Cuts what precedes `net/`, so `releases/net/neoforged/neoforge` becomes
    // `net/neoforged/neoforge`. The folder of Quilt has no such part and stays whole.
    built ??= installer({ group: folder.replace(/^.*(?=net\/)/, ''), ...knows });
    const jar = await built;
    if (file.endsWith('.sha1')) return { body: createHash('sha1').update(jar).digest('hex') };
    // The digest above is taken from the unchanged jar, so one added byte is enough to make the
    // two disagree.
    return { body: tampered?.has(version) ? Buffer.concat([jar, Buffer.from('!')]) : jar };
  };
  const list = versions.map((version) => `      <version>${version}</version>`).join('\n');
  return {
    [`GET /${folder}/maven-metadata.xml`]: {
      body: `<metadata><versioning><versions>\n${list}\n</versions></versioning></metadata>`,
    },
    [`GET /${folder}/:version/:file`]: file,
  };
}

/** Fabric and Quilt support all game versions since the first snapshot of 1.14. */
const GAMES = GAME_VERSIONS.filter(({ releaseTime }) => releaseTime > '2018-10-24').map(({ id, type }) => ({
  version: id,
  stable: type === 'release',
}));
const isKnown = (game: string | undefined) => GAMES.some(({ version }) => version === game);

/** Fabric marks only the newest loader as stable, and Quilt has no such mark. */
const entries = (versions: readonly string[]) =>
  versions.map((version, index) => ({ version, stable: index === 0 }));
const forGame = (versions: readonly string[]) => entries(versions).map((loader) => ({ loader }));

/** The service of Fabric, which builds a jar for each combination of versions. */
export const fabric = () =>
  new StandIn(
    'fabric',
    {
      'GET /v2/versions/game': { json: GAMES },
      'GET /v2/versions/loader': { json: entries(FABRIC.loaders) },
      'GET /v2/versions/installer': { json: entries(FABRIC.installers) },
      'GET /v2/versions/loader/:game': (_request, { game }) => ({
        json: isKnown(game) ? forGame(FABRIC.loaders) : [],
      }),
      'GET /v2/versions/loader/:game/:loader/:installer/server/jar': async (_request, versions) => {
        const { game, loader = '', installer = '' } = versions;
        // The installer version is checked but not passed to `serverJar`, so it makes no
        // difference to the text that the jar is built from.
        const isThere = FABRIC.loaders.includes(loader) && FABRIC.installers.includes(installer);
        return isThere && isKnown(game)
          ? { body: await serverJar(`fabric ${game} ${loader}`) }
          : { status: 400 };
      },
    },
    (url) => ({ fabricMeta: url }),
  );

const versionsAlone = (versions: readonly string[]) => versions.map((version) => ({ version }));

/**
 * An unknown game version gets a 404 here, where Fabric returns an empty list. The loader versions
 * also go into the installer, as the entry `loaders` with spaces between them.
 */
export const quilt = () =>
  new StandIn(
    'quilt',
    {
      'GET /v3/versions/game': { json: GAMES },
      'GET /v3/versions/loader': { json: versionsAlone(QUILT.loaders) },
      'GET /v3/versions/installer': { json: versionsAlone(QUILT.installers) },
      'GET /v3/versions/loader/:game': (_request, { game }) =>
        isKnown(game)
          ? { json: versionsAlone(QUILT.loaders).map((loader) => ({ loader })) }
          : { status: 404 },
      ...maven('repository/release/org/quiltmc/quilt-installer', {
        versions: QUILT.installers,
        knows: { loaders: QUILT.loaders.join(' ') },
      }),
    },
    (url) => ({ quiltMeta: url, quiltMaven: url }),
  );

export function forge() {
  const tampered = new Set<string>();
  const standIn = new StandIn(
    'forge',
    maven('net/minecraftforge/forge', { versions: FORGE, tampered }),
    (url) => ({ forgeMaven: url }),
  );
  return Object.assign(standIn, { tampered });
}

/**
 * The two folders have separate version lists and separate installers, which differ in their
 * `group` entry. Files in the second folder start with `forge-`, not `neoforge-`.
 */
export const neoForge = () =>
  new StandIn(
    'neoforge',
    {
      ...maven('releases/net/neoforged/neoforge', { versions: NEO_FORGE }),
      ...maven('releases/net/neoforged/forge', { versions: OLDEST_NEO_FORGE }),
    },
    (url) => ({ neoForgeMaven: url }),
  );
