import { createHash } from 'node:crypto';
import { StandIn } from '../frame';
import { serverJar } from './server-jar';

const [RELEASE, SNAPSHOT, BETA, ALPHA] = ['release', 'snapshot', 'old_beta', 'old_alpha'] as const;

/** A part of the vendor's list, the newest first. */
const VERSIONS = (
  [
    ['26.1-snapshot-1', SNAPSHOT, '2025-12-16T12:42:29'],
    ['1.21.11', RELEASE, '2025-12-09T12:23:30'],
    ['1.21.11-rc3', SNAPSHOT, '2025-12-08T13:59:34'],
    ['1.21.10', RELEASE, '2025-10-07T09:17:23'],
    ['25w41a', SNAPSHOT, '2025-10-07T12:50:50'],
    ['1.21.8', RELEASE, '2025-07-17T12:04:02'],
    ['1.21.5', RELEASE, '2025-03-25T12:14:58'],
    ['1.21.4', RELEASE, '2024-12-03T10:12:57'],
    ['1.21.3', RELEASE, '2024-10-23T12:28:15'],
    ['24w33a', SNAPSHOT, '2024-08-15T12:39:34'],
    ['1.21.1', RELEASE, '2024-08-08T12:24:45'],
    ['1.21', RELEASE, '2024-06-13T08:24:03'],
    ['1.21-pre1', SNAPSHOT, '2024-05-29T11:33:17'],
    ['1.20.6', RELEASE, '2024-04-29T12:40:45'],
    ['1.20.4', RELEASE, '2023-12-07T12:56:20'],
    ['1.20.2', RELEASE, '2023-09-20T09:02:57'],
    ['23w31a', SNAPSHOT, '2023-08-01T10:03:14'],
    ['1.20.1', RELEASE, '2023-06-12T13:25:51'],
    ['1.19.4', RELEASE, '2023-03-14T12:56:18'],
    ['1.19.2', RELEASE, '2022-08-05T11:57:05'],
    ['1.18.2', RELEASE, '2022-02-28T10:42:45'],
    ['1.18.1', RELEASE, '2021-12-10T08:23:00'],
    ['1.18', RELEASE, '2021-11-30T09:16:29'],
    ['1.17.1', RELEASE, '2021-07-06T12:01:34'],
    ['1.17', RELEASE, '2021-05-27T09:39:21'],
    ['21w19a', SNAPSHOT, '2021-05-12T11:19:15'],
    ['1.16.5', RELEASE, '2021-01-14T16:05:32'],
    ['20w14infinite', SNAPSHOT, '2020-04-01T12:47:08'],
    ['1.15.2', RELEASE, '2020-01-17T10:03:52'],
    ['1.14.4', RELEASE, '2019-07-19T09:25:47'],
    ['1.13.2', RELEASE, '2018-10-22T11:41:07'],
    ['1.12.2', RELEASE, '2017-09-18T08:39:46'],
    ['1.12', RELEASE, '2017-06-02T13:50:27'],
    ['1.11.2', RELEASE, '2016-12-21T09:29:12'],
    ['1.10.2', RELEASE, '2016-06-23T09:17:32'],
    ['1.9.4', RELEASE, '2016-05-10T10:17:16'],
    ['1.8.9', RELEASE, '2015-12-03T09:24:39'],
    ['1.8.8', RELEASE, '2015-07-27T10:31:28'],
    ['1.7.10', RELEASE, '2014-05-14T17:29:23'],
    ['1.7.2', RELEASE, '2013-10-25T13:00:00'],
    ['1.7', SNAPSHOT, '2013-10-22T15:04:05'],
    ['1.6.4', RELEASE, '2013-09-19T15:52:37'],
    ['1.2.5', RELEASE, '2012-03-29T22:00:00'],
    ['1.0', RELEASE, '2011-11-17T22:00:00'],
    ['b1.7.3', BETA, '2011-07-07T22:00:00'],
    ['a1.2.6', ALPHA, '2010-12-02T22:00:00'],
  ] as const
).map(([id, type, time]) => ({ id, type, releaseTime: `${time}+00:00` }));

const FIRST_WITH_SERVER = '2012-03-29';

/** The Java that versions need since then, the newest first. */
const JAVA_SINCE = [
  ['2025-12-16', 25],
  ['2024-04-03', 21],
  ['2021-11-17', 17],
  ['2021-05-12', 16],
  ['', 8],
] as const;

/** Settings for the log of old servers, in the place of the vendor's. */
const logSettings = (name: string) =>
  Buffer.from(`<?xml version="1.0" encoding="UTF-8"?>\n<Configuration name="${name}"/>\n`);
const sha1 = (bytes: Buffer) => createHash('sha1').update(bytes).digest('hex');

/**
 * The game vendor: the list of versions, what each consists of, the jars of the servers, and the players. Everybody
 * has an account whose name does not begin with "Nobody".
 */
export function minecraft() {
  const standIn: StandIn = new StandIn(
    'minecraft',
    {
      'GET /mc/game/version_manifest_v2.json': () => ({
        json: {
          latest: {
            release: VERSIONS.find(({ type }) => type === RELEASE)?.id,
            snapshot: VERSIONS.find(({ type }) => type === SNAPSHOT)?.id,
          },
          versions: VERSIONS.map((version) => ({
            ...version,
            url: `${standIn.url}/v1/packages/${version.id}.json`,
            time: version.releaseTime,
          })),
        },
      }),
      'GET /v1/packages/:id.json': async (_request, { id = '' }) => {
        const version = VERSIONS.find((candidate) => candidate.id === id);
        if (!version) return { status: 404 };
        const jar = await serverJar(`vanilla ${id}`);
        const url = `${standIn.url}/v1/objects/${id}/server.jar`;
        const server = version.releaseTime > FIRST_WITH_SERVER && { sha1: sha1(jar), size: jar.length, url };
        const [, majorVersion] = JAVA_SINCE.find(([since]) => version.releaseTime >= since) ?? [];
        return { json: { ...version, javaVersion: { majorVersion }, downloads: server ? { server } : {} } };
      },
      'GET /users/profiles/minecraft/:name': (_request, { name = '' }) => {
        if (!/^\w{3,16}$/.test(name) || name.startsWith('Nobody')) return { status: 404 };
        return { json: { id: createHash('md5').update(name.toLowerCase()).digest('hex'), name } };
      },
      'GET /v1/objects/:id/server.jar': async (_request, { id }) => ({
        body: await serverJar(`vanilla ${id}`),
      }),
      'GET /v1/objects/:sha1/:name': (_request, { name = '' }) => ({ body: logSettings(name) }),
    },
    (url) => {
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
