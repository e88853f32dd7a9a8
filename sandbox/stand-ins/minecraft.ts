/*
 * Answers for the manifest of game versions, the metadata of one version, its server jar and the
 * lookup of a player. A client follows `url` from the manifest to the metadata, and from there to
 * the jar. The metadata and the download both ask `serverJar` for "vanilla" plus the id, so the
 * announced hash and size fit the file only while these two labels agree. The handlers read
 * `standIn.url` when a request comes, after the constant is set.
 */
import { createHash } from 'node:crypto';
import { StandIn } from '../stand-in';
import { GAME_VERSIONS } from './game-versions';
import { playerId } from './player-id';
import { serverJar } from './server-jar';

/**
 * Compared as text with the release time. A time such as 2012-03-29T10:00 is longer than this date
 * and so counts as later.
 */
const FIRST_WITH_SERVER = '2012-03-29';

/** The required Java by the release date of game versions, the newest first. */
const JAVA_SINCE = [
  ['2025-12-16', 25],
  ['2024-04-03', 21],
  ['2021-11-17', 17],
  ['2021-05-12', 16],
  ['', 8],
] as const;

/** The log settings for old servers that the vendor publishes. */
const logSettings = (name: string) =>
  Buffer.from(`<?xml version="1.0" encoding="UTF-8"?>\n<Configuration name="${name}"/>\n`);
const sha1 = (bytes: Buffer) => createHash('sha1').update(bytes).digest('hex');

/**
 * The game vendor: the list of versions, their metadata, the server jars, and the players. Every name has an account
 * unless it begins with "Nobody".
 */
export function minecraft() {
  const standIn: StandIn = new StandIn(
    'minecraft',
    {
      'GET /mc/game/version_manifest_v2.json': () => ({
        json: {
          latest: {
            release: GAME_VERSIONS.find(({ type }) => type === 'release')?.id,
            snapshot: GAME_VERSIONS.find(({ type }) => type === 'snapshot')?.id,
          },
          versions: GAME_VERSIONS.map((version) => ({
            ...version,
            url: `${standIn.url}/v1/packages/${version.id}.json`,
            time: version.releaseTime,
          })),
        },
      }),
      'GET /v1/packages/:id.json': async (_request, { id = '' }) => {
        const version = GAME_VERSIONS.find((candidate) => candidate.id === id);
        if (!version) return { status: 404 };
        const jar = await serverJar(`vanilla ${id}`);
        const url = `${standIn.url}/v1/objects/${id}/server.jar`;
        const server = version.releaseTime > FIRST_WITH_SERVER && { sha1: sha1(jar), size: jar.length, url };
        // Dates in this notation sort as text, and the first entry that is not later than the
        // release wins. A release on 2024-06-13 skips 2025-12-16 and stops at 2024-04-03, which
        // gives Java 21.
        const [, majorVersion] = JAVA_SINCE.find(([since]) => version.releaseTime >= since) ?? [];
        return { json: { ...version, javaVersion: { majorVersion }, downloads: server ? { server } : {} } };
      },
      'GET /users/profiles/minecraft/:name': (_request, { name = '' }) => {
        // The prefix is case-sensitive: "nobody1" has an account, "Nobody1" has none. Names of two
        // letters or with a dash get 404 too.
        if (!/^\w{3,16}$/.test(name) || name.startsWith('Nobody')) return { status: 404 };
        return { json: { id: playerId(name), name } };
      },
      'GET /v1/objects/:id/server.jar': async (_request, { id }) => ({
        body: await serverJar(`vanilla ${id}`),
      }),
      'GET /v1/objects/:sha1/:name': (_request, { name = '' }) => ({ body: logSettings(name) }),
    },
    (url) => {
      // The hash in the address comes from the content for this name, which the route builds again
      // from the name alone.
      const settingsAt = (name: string) => `${url}/v1/objects/${sha1(logSettings(name))}/${name}`;
      return {
        minecraftVersions: `${url}/mc/game/version_manifest_v2.json`,
        log4jSettings: {
          'log4j2_17-111.xml': settingsAt('log4j2_17-111.xml'),
          'log4j2_112-116.xml': settingsAt('log4j2_112-116.xml'),
        },
        minecraftProfiles: url,
      };
    },
  );
  return standIn;
}
