/*
 * Offers the newest build of each project in two steps: a description with a SHA-256 digest per
 * platform, then the jar itself. Both routes look up `newest` at each request and build the jar
 * again with `geyserJar`. The digest therefore fits the download only if `zipOf` gives equal bytes
 * for equal entries and the build does not change between the two requests.
 */
import { createHash } from 'node:crypto';
import { StandIn } from '../stand-in';
import { zipOf } from '../zip';

/** A build that a test can publish. */
interface Build {
  readonly version: string;
  readonly build: number;
}

const PLATFORMS: Readonly<Record<string, readonly string[]>> = {
  geyser: ['spigot', 'fabric', 'neoforge'],
  floodgate: ['spigot'],
};

/** The jar of a build, with the metadata of its platform. */
export function geyserJar(project: string, platform: string, { version, build }: Build): Promise<Buffer> {
  // Version 2.9.0 and build 985 give `2.9.0-b985`.
  const full = `${version}-b${build}`;
  const descriptions: Readonly<Record<string, Record<string, string>>> = {
    spigot: { 'plugin.yml': `name: ${project}-spigot\nversion: "${full}"\nmain: Main\n` },
    fabric: { 'fabric.mod.json': JSON.stringify({ id: `${project}-fabric`, version: full }) },
    neoforge: {
      'META-INF/neoforge.mods.toml': `loaderVersion = "[1,)"\n[[mods]]\nmodId = "${project}_neoforge"\nversion = "${full}"\n`,
    },
  };
  return zipOf(descriptions[platform] ?? {});
}

/** The download service of Geyser and Floodgate. `newest` is the current build. */
export function geyser() {
  const newest: Record<string, Build> = {
    geyser: { version: '2.9.0', build: 985 },
    floodgate: { version: '2.2.5', build: 121 },
  };
  // Shared by both routes, because the address of a download continues the address of the
  // description.
  const at = 'GET /v2/projects/:project/versions/latest/builds/latest';
  const standIn = new StandIn(
    'geyser',
    {
      [at]: async (_request, { project = '' }) => {
        const build = newest[project];
        if (!build) return { status: 404 };
        const files = (PLATFORMS[project] ?? []).map(async (platform) => {
          const sha256 = createHash('sha256').update(await geyserJar(project, platform, build));
          return [platform, { name: `${project}-${platform}.jar`, sha256: sha256.digest('hex') }];
        });
        // The platforms keep the order of `PLATFORMS`, whichever jar is ready first.
        const downloads = Object.fromEntries(await Promise.all(files));
        return { json: { project_id: project, ...build, channel: 'default', changes: [], downloads } };
      },
      [`${at}/downloads/:platform`]: async (_request, { project = '', platform = '' }) => {
        const build = newest[project];
        // Floodgate has only `spigot`, so a request for its `fabric` jar gets a 404.
        const isThere = build && PLATFORMS[project]?.includes(platform);
        return isThere ? { body: await geyserJar(project, platform, build) } : { status: 404 };
      },
    },
    (url) => ({ geyser: `${url}/v2` }),
  );
  return Object.assign(standIn, { newest });
}
