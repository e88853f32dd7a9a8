import { createHash } from 'node:crypto';
import { ZipReader } from '#node/zip-reader';
import { type Answer, StandIn } from '../frame';
import { zipOf } from '../zip';
import { serverJar } from './server-jar';

const FABRIC = { loaders: ['0.18.4', '0.17.3', '0.16.14'], installers: ['1.1.1', '1.0.3'] };
const QUILT = { loaders: ['0.29.2', '0.28.1'], installers: ['0.12.1', '0.12.0'] };

/** By game version, the oldest first, as the lists of both projects are. */
const FORGE: Readonly<Record<string, readonly string[]>> = {
  '1.12.2': ['1.12.2-14.23.5.2859', '1.12.2-14.23.5.2860'],
  '1.20.1': ['1.20.1-47.2.0', '1.20.1-47.4.10'],
  '1.21.1': ['1.21.1-52.0.1', '1.21.1-52.1.5'],
};
const NEO_FORGE = ['21.1.5', '21.1.77', '21.1.200', '21.1.201-beta', '21.10.44-beta', '26.1.0.5'];

/** The installer of a loader, which carries the game of this sandbox with it. */
async function installer(): Promise<Buffer> {
  const program = await ZipReader.open('sandbox/installer/installer.jar'); // we run in the project's folder
  const files: Record<string, Buffer> = {};
  for (const entry of program.entries) if (!entry.isFolder) files[entry.path] = await program.read(entry);
  await program.close();
  return zipOf({ ...files, 'game.jar': await serverJar('from an installer') });
}

/** A repository of installers, each with its digest beside it. Those in `tampered` are not what the digest says. */
const maven = (isThere: (version: string) => boolean, tampered?: ReadonlySet<string>): Answer => {
  let built: Promise<Buffer> | undefined;
  return async (_request, { version = '', file = '' }) => {
    if (!isThere(version)) return { status: 404 };
    built ??= installer();
    const jar = await built;
    if (file.endsWith('.sha1')) return { body: createHash('sha1').update(jar).digest('hex') };
    return { body: tampered?.has(version) ? Buffer.concat([jar, Buffer.from('!')]) : jar };
  };
};

const entries = (versions: readonly string[]) => versions.map((version) => ({ version, stable: true }));
const forGame = (versions: readonly string[]) => entries(versions).map((loader) => ({ loader }));

/** Fabric, whose service makes a jar for each choice of versions. */
export const fabric = () =>
  new StandIn(
    'fabric',
    {
      'GET /v2/versions/installer': { json: entries(FABRIC.installers) },
      'GET /v2/versions/loader/:game': { json: forGame(FABRIC.loaders) },
      'GET /v2/versions/loader/:game/:loader/:installer/server/jar': async (_request, versions) => {
        const { game, loader = '', installer = '' } = versions;
        const isThere = FABRIC.loaders.includes(loader) && FABRIC.installers.includes(installer);
        return isThere ? { body: await serverJar(`fabric ${game} ${loader}`) } : { status: 404 };
      },
    },
    (url) => ({ fabricMeta: url }),
  );

export const quilt = () =>
  new StandIn(
    'quilt',
    {
      'GET /v3/versions/installer': { json: entries(QUILT.installers) },
      'GET /v3/versions/loader/:game': { json: forGame(QUILT.loaders) },
      'GET /repository/release/org/quiltmc/quilt-installer/:version/:file': maven((version) =>
        QUILT.installers.includes(version),
      ),
    },
    (url) => ({ quiltMeta: url, quiltMaven: url }),
  );

export function forge() {
  const tampered = new Set<string>();
  const standIn = new StandIn(
    'forge',
    {
      'GET /maven/net/minecraftforge/forge/maven-metadata.json': { json: FORGE },
      'GET /net/minecraftforge/forge/:version/:file': maven(
        (version) => Object.values(FORGE).flat().includes(version),
        tampered,
      ),
    },
    (url) => ({ forgeFiles: url, forgeMaven: url }),
  );
  return Object.assign(standIn, { tampered });
}

export const neoForge = () =>
  new StandIn(
    'neoforge',
    {
      'GET /releases/net/neoforged/neoforge/maven-metadata.xml': {
        body: `<metadata><versioning><versions>
${NEO_FORGE.map((version) => `      <version>${version}</version>`).join('\n')}
</versions></versioning></metadata>`,
      },
      'GET /releases/net/neoforged/neoforge/:version/:file': maven((version) => NEO_FORGE.includes(version)),
    },
    (url) => ({ neoForgeMaven: url }),
  );
