/*
 * Answers for the list of versions, the builds of a version and the jar downloads. The builds
 * route turns each number in `BUILDS` into a description: `describe` gets the jar for its hash and
 * size, and links to the objects route, which asks `serverJar` for the same file name. `known`
 * guards the two project routes, while jars go to clients with any user agent.
 */
import { createHash } from 'node:crypto';
import { type Answer, StandIn } from '../stand-in';
import { serverJar } from './server-jar';

/** Build numbers by version, the newest first. They restart with each version. */
const BUILDS: Readonly<Record<string, readonly number[]>> = {
  '26.1-pre-2': [1],
  '1.21.11': [17, 16, 15],
  '1.21.11-rc3': [2],
  '1.21.10': [130, 129, 117],
  '1.21.8': [60, 59],
  '1.21.4': [232, 231, 230],
  '1.21.1': [133, 132],
  '1.20.6': [151, 150],
  '1.20.4': [499, 498, 497],
  '1.20.1': [196, 195],
  '1.19.4': [550, 549],
  '1.18.2': [388],
  '1.16.5': [794, 793],
  '1.13-pre7': [12],
  '1.12.2': [1620, 1619],
  '1.8.8': [445],
};
/** By version or build. The default is "STABLE". */
const CHANNELS: Readonly<Record<string, string>> = {
  '26.1-pre-2': 'ALPHA',
  '1.21.11': 'ALPHA',
  '1.21.11-rc3': 'BETA',
  '1.21.10-130': 'BETA',
  '1.21.10-129': 'RECOMMENDED',
  '1.13-pre7': 'ALPHA',
};

/** These versions also have a jar for developers of plugins, in which many plugins fail. */
const HAS_DEVELOPER_JAR = /^1\.(?:17|18|19|20(?!\.[56]))/;

/** Refuses clients whose user agent does not name the program and a contact. */
const known = (answer: Answer): Answer => {
  return (request, params) => {
    // "Tool/1.2 (a/b)" passes, while "Tool/1.2" or a missing header gets 403. The part in
    // parentheses needs an "@" or a slash.
    if (!/^\S+\/[\d.]+ \(.*[@/].*\)$/.test(request.headers['user-agent'] ?? '')) return { status: 403 };
    return typeof answer === 'function' ? answer(request, params) : answer;
  };
};

/** Versions grouped by "1.21", "1.20" and so on, like the real service. */
function groups(): Record<string, string[]> {
  // "1.21.11-rc3" splits at the dots into "1", "21" and "11-rc3", and the first two make the group
  // "1.21". Such keys keep their order of insertion, so groups and versions stay in the order of
  // `BUILDS`.
  const all: Record<string, string[]> = {};
  for (const version of Object.keys(BUILDS)) {
    const group = version.split('.').slice(0, 2).join('.');
    all[group] = [...(all[group] ?? []), version];
  }
  return all;
}

const sha256 = (data: Buffer | string) => createHash('sha256').update(data).digest('hex');

/** The download service of Paper. */
export function paper() {
  const describe = async (version: string, id: number) => {
    const name = `paper-${version}-${id}.jar`;
    const download = async (file: string) => {
      const jar = await serverJar(file);
      const checksums = { sha256: sha256(jar) };
      return { name: file, checksums, size: jar.length, url: `${standIn.url}/v1/objects/${file}` };
    };
    // One hour per build number after the start of 2025, so higher builds are later: build 130
    // gets 2025-01-06 at 10:00 UTC.
    const time = new Date(Date.UTC(2025, 0, 1) + id * 3_600_000).toISOString();
    // The channel of a single build goes before that of its version: 1.21.10-129 is "RECOMMENDED",
    // and 1.21.10-117 has neither entry and is "STABLE". The commit hash is derived from the file
    // name and so stays the same for each request.
    return {
      id,
      time,
      channel: CHANNELS[`${version}-${id}`] ?? CHANNELS[version] ?? 'STABLE',
      commits: [
        { sha: sha256(name).slice(0, 40), time, message: `Fix what build ${id - 1} broke\n\nDetails.` },
      ],
      downloads: {
        ...(HAS_DEVELOPER_JAR.test(version) && {
          'server:mojang': await download(`paper-mojmap-${version}-${id}.jar`),
        }),
        'server:default': await download(name),
      },
    };
  };

  const standIn: StandIn = new StandIn(
    'paper',
    {
      'GET /v3/projects/paper': known({
        json: { project: { id: 'paper', name: 'Paper' }, versions: groups() },
      }),
      'GET /v3/projects/paper/versions/:version/builds': known(async (_request, { version = '' }) => {
        const builds = BUILDS[version];
        if (!builds) return { status: 404, json: { ok: false, error: 'version_not_found' } };
        // `Promise.all` keeps the order of the numbers, so the newest build comes first, whichever
        // jar is ready first.
        return { json: await Promise.all(builds.map((id) => describe(version, id))) };
      }),
      'GET /v1/objects/:name': async (_request, { name = '' }) => ({ body: await serverJar(name) }),
    },
    (url) => ({ paper: `${url}/v3` }),
  );
  return standIn;
}
