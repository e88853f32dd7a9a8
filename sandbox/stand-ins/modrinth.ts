/*
 * Answers searches, queries for projects and versions, and downloads from one constant catalogue,
 * `PROJECTS`. A version id leads to a `Release`, the pair of a version and its project. Files are
 * not stored: `contentOf` builds a zip on demand, `describeFile` hashes it, and the download route
 * builds it again, so equal input must give equal bytes. For a pack, `contentOf` calls
 * `packIndex`, which calls `describeFile` for each mod and so returns to `contentOf`. That loop
 * ends because the mods listed in packs are not packs themselves.
 */
import { createHash } from 'node:crypto';
import { StandIn } from '../stand-in';
import { zipOf } from '../zip';

/**
 * One release of a project. The `id` must be unique over all projects, because `releaseOf`
 * searches by it alone.
 */
interface Version {
  readonly id: string;
  readonly number: string;
  /**
   * The order matters for packs: `packIndex` names the first entry as the game version to install.
   */
  readonly games: readonly string[];
  /**
   * Also decides whether a pack asks for the Quilt or the Fabric loader, and "paper" makes a
   * project a plugin in searches.
   */
  readonly loaders: readonly string[];
  readonly published: string;
  readonly fileName: string;
  /** Ids of required projects. An "@" is followed by the only suitable version. */
  readonly needs?: readonly string[];
}

/**
 * An entry of the catalogue. The presence of `mods`, not the `type`, makes `contentOf` build a
 * pack, so a pack without mods still needs an empty list.
 */
interface Project {
  readonly id: string;
  /**
   * Works in place of the id in lookups, and is the mod id that `contentOf` writes into
   * `fabric.mod.json`.
   */
  readonly slug: string;
  readonly title: string;
  /** The description in Markdown. */
  readonly body?: string;
  /** "mod" by default. */
  readonly type?: 'mod' | 'modpack' | 'plugin';
  /**
   * Without a number, `describeProject` reports 100, while `search` sorts the project as if it had
   * 0.
   */
  readonly downloads?: number;
  /** Runs only on the client. */
  readonly isForPlayers?: boolean;
  /** The version ids of a pack's mods. */
  readonly mods?: readonly string[];
  /** The newest first. */
  readonly versions: readonly Version[];
}

/** The product's own mod, with a build for each kind of server. */
const CONTENT_MOD: Project = {
  id: 'VezCntnt',
  slug: 'vezorivarive-content',
  title: 'VezorIvarive Content',
  versions: [
    { id: 'VCntFab2', loaders: ['fabric'], games: ['1.21.1', '1.21.4'] },
    { id: 'VCntPap2', loaders: ['paper', 'purpur', 'spigot'], games: ['1.21.1', '1.21.4'] },
    { id: 'VCntFor2', loaders: ['forge'], games: ['1.20.1', '1.21.1'] },
  ].map((version) => ({
    ...version,
    number: `1.4.0+${version.loaders[0]}`,
    published: '2025-12-01T12:00:00Z',
    fileName: `vezorivarive-content-${version.loaders[0]}-1.4.0.jar`,
  })),
};

/** A mod with one version, to be found by searches or required by other mods. */
function simpleMod(id: string, title: string, needs: readonly string[] = [], loader = 'fabric'): Project {
  // "Water Mill" becomes "water-mill", which also starts the file name.
  const slug = title.toLowerCase().replaceAll(' ', '-');
  // The version id follows from the project id: `AxlesMod` gets `AxlesModV1`, the very id that
  // "Cogs" pins after its "@". Another suffix here would leave that requirement without a target.
  const version = {
    id: `${id}V1`,
    number: '1.0.0',
    games: ['1.21.1'],
    loaders: [loader],
    published: '2025-05-01T12:00:00Z',
    fileName: `${slug}-1.0.0.jar`,
    needs,
  };
  return { id, slug, title, versions: [version] };
}

/**
 * "Mill" needs "gears", "gears" needs "cogs", and "cogs" needs "axles" and "mill". "Steam" has no version for this
 * game.
 */
const MILL: readonly Project[] = [
  simpleMod('MillMod1', 'Water Mill', ['GearsMod', 'SteamMod']),
  simpleMod('GearsMod', 'Gears', ['CogsMod1']),
  simpleMod('CogsMod1', 'Cogs', ['AxlesMod@AxlesModV1', 'MillMod1']),
  simpleMod('AxlesMod', 'Axles'),
  simpleMod('SteamMod', 'Steam', [], 'forge'),
];

/** Like most Fabric mods, this one requires the API library. */
const OWLS = simpleMod('OwlsMod1', 'Night Owls', ['P7dR8mSH']);

/** How the jar of Quilt's API library describes itself. */
const QUILT_LIBRARIES = {
  schema_version: 1,
  quilt_loader: {
    group: 'org.quiltmc.quilted-fabric-api',
    id: 'quilted_fabric_api',
    version: '11.0.0-alpha.3+0.102.0-1.21.1',
    provides: [{ id: 'fabric-api', version: '0.102.0+1.21.1' }],
    metadata: { name: 'Quilted Fabric API' },
  },
};

/** Fills several pages of results. */
const PEBBLES = Array.from({ length: 45 }, (_, index) =>
  simpleMod(`Pebble${String(index).padStart(2, '0')}`, `Pebble ${index + 1}`),
);

/** Has more versions than one response contains; the oldest ten are for an older game. */
const ALMANAC: Project = {
  id: 'Almanac1',
  slug: 'almanac',
  title: 'Almanac',
  isForPlayers: true,
  versions: Array.from({ length: 250 }, (_, index) => ({
    id: `Alm${String(250 - index).padStart(5, '0')}`,
    number: `1.${250 - index}`,
    games: [index < 240 ? '1.21.1' : '1.20.1'],
    loaders: ['fabric'],
    published: new Date(Date.UTC(2025, 0, 250 - index)).toISOString(),
    fileName: `almanac-1.${250 - index}.jar`,
  })),
};

/** A typical description with pictures and frames, and with content that the application must not run. */
const VALLEY_PAGE = `# Quiet Valley

A **small** pack for long evenings. See the [handbook](https://example.org/handbook).

- Lamps for every path
- No monsters near the houses

<center><iframe src="https://www.youtube.com/embed/dQw4w9WgXcQ" title="A walk"></iframe></center>
<iframe src="https://example.org/offer"></iframe>
<script>document.title = 'taken over'</script>
<style>body { display: none }</style>
<img src="x" onerror="document.title = 'taken over'">
<a href="javascript:document.title = 'taken over'" style="position: fixed; inset: 0">Win a prize</a>

| Mod | What for |
|---|---|
| Lantern Lights | \`lamps\` |
`;

/** Fills several pages of results. */
const VALLEYS: readonly Project[] = Array.from({ length: 14 }, (_, index) => ({
  id: `Valley${String(index + 1).padStart(2, '0')}`,
  slug: `valley-${index + 1}`,
  title: `Valley of ${index + 1} Winds`,
  type: 'modpack',
  downloads: 90_000 - index * 1_000,
  mods: [],
  versions: [
    {
      id: `ValleyV${String(index + 1).padStart(2, '0')}`,
      number: '1.0',
      // A pack may list more game versions; the first one is the version that the pack was made for.
      games: index % 2 === 0 ? ['1.21.1'] : ['1.20.1', '1.20.4'],
      loaders: [index % 3 === 0 ? 'quilt' : 'fabric'],
      published: '2025-04-01T12:00:00Z',
      fileName: `valley-${index + 1}.mrpack`,
    },
  ],
}));

/**
 * The order shows where download counts tie, because the sort in `search` is stable: projects
 * without a count keep this order, the mill mods before the pebbles.
 */
const PROJECTS: readonly Project[] = [
  ...VALLEYS,
  ...MILL,
  OWLS,
  ...PEBBLES,
  ALMANAC,
  {
    id: 'P7dR8mSH',
    slug: 'fabric-api',
    title: 'Fabric API',
    downloads: 90_000_000,
    versions: [
      {
        id: 'FApi1211',
        number: '0.116.7+1.21.1',
        games: ['1.21', '1.21.1'],
        loaders: ['fabric'],
        published: '2025-10-16T12:00:00Z',
        fileName: 'fabric-api-0.116.7+1.21.1.jar',
      },
      {
        id: 'FApi1201',
        number: '0.92.6+1.20.1',
        games: ['1.20.1'],
        loaders: ['fabric'],
        published: '2025-07-12T12:00:00Z',
        fileName: 'fabric-api-0.92.6+1.20.1.jar',
      },
    ],
  },
  {
    id: 'qvIfYCYJ',
    slug: 'qsl',
    title: 'Quilted Fabric API (QFAPI) / Quilt Standard Libraries (QSL)',
    versions: [
      {
        id: 'Qsl1211a',
        number: '11.0.0-alpha.3+0.102.0-1.21.1',
        games: ['1.21.1'],
        loaders: ['quilt'],
        published: '2024-08-20T12:00:00Z',
        fileName: 'qfapi-11.0.0-alpha.3_qsl-10.0.0-alpha.3_fapi-0.102.0_mc-1.21.1.jar',
      },
    ],
  },
  {
    id: 'Lantern1',
    slug: 'lantern-lights',
    title: 'Lantern Lights',
    downloads: 48_210,
    versions: [
      {
        id: 'LanternB',
        number: '2.1.0',
        games: ['1.20.1', '1.21.1'],
        loaders: ['fabric', 'forge', 'neoforge', 'quilt'],
        published: '2025-06-03T12:00:00Z',
        fileName: 'lantern-lights-2.1.0.jar',
      },
      {
        id: 'LanternA',
        number: '2.0.4',
        games: ['1.20.1'],
        loaders: ['fabric', 'forge'],
        published: '2024-03-09T12:00:00Z',
        fileName: 'lantern-lights-2.0.4.jar',
      },
    ],
  },
  {
    id: 'QuietVal',
    slug: 'quiet-valley',
    title: 'Quiet Valley',
    body: VALLEY_PAGE,
    type: 'modpack',
    downloads: 400_000,
    mods: ['FApi1211', 'LanternB'],
    versions: [
      {
        id: 'QuietV31',
        number: '3.1',
        games: ['1.21.1'],
        loaders: ['fabric'],
        published: '2025-11-02T12:00:00Z',
        fileName: 'Quiet Valley 3.1.mrpack',
      },
    ],
  },
  {
    id: 'wKkoqHrH',
    slug: 'geyser',
    title: 'Geyser',
    versions: [
      { number: '2.9.5-b1010', games: ['26.1'] },
      { number: '2.9.0-b985', games: ['1.21.10', '1.21.11'] },
      { number: '2.4.3-b690', games: ['1.21.1'] },
    ].flatMap(({ number, games }) =>
      ['fabric', 'neoforge'].map((loader) => ({
        id: `Gey${loader.slice(0, 3)}${number.slice(-2)}`,
        number,
        games,
        loaders: [loader],
        published: '2025-12-10T12:00:00Z',
        fileName: `geyser-${loader}-Geyser-${number}.jar`,
      })),
    ),
  },
  {
    id: 'bWrNNfkb',
    slug: 'floodgate',
    title: 'Floodgate',
    versions: ['fabric', 'neoforge'].map((loader) => ({
      id: `Flood${loader.slice(0, 3)}`,
      number: '2.2.5-b54',
      games: ['1.21.1', '1.21.10', '1.21.11', '26.1'],
      loaders: [loader],
      published: '2025-12-10T12:00:00Z',
      fileName: `floodgate-${loader}-2.2.5-b54.jar`,
    })),
  },
  {
    id: '9eGKb6K1',
    slug: 'simple-voice-chat',
    title: 'Simple Voice Chat',
    versions: ['fabric', 'paper'].map((loader) => ({
      id: `Voice${loader.slice(0, 3)}`,
      number: `${loader}-1.21.4-2.6.16`,
      games: ['1.21.4'],
      loaders: [loader],
      published: '2025-12-10T12:00:00Z',
      fileName: `voicechat-${loader}-1.21.4-2.6.16.jar`,
    })),
  },
  {
    id: 'P1OZGk5p',
    slug: 'viaversion',
    title: 'ViaVersion',
    versions: [
      {
        id: 'ViaVer56',
        number: '5.6.0',
        games: ['1.20.6', '1.21.1', '1.21.4', '1.21.8', '1.21.10', '1.21.11'],
        loaders: ['paper', 'spigot', 'fabric'],
        published: '2025-12-10T12:00:00Z',
        fileName: 'ViaVersion-5.6.0.jar',
      },
    ],
  },
  CONTENT_MOD,
];

/**
 * Flattened once when the module loads, so `releaseOf` would not find a version that is added to a
 * project afterwards.
 */
const RELEASES = PROJECTS.flatMap((project) => project.versions.map((version) => ({ project, version })));
/**
 * Takes an id or a slug in exact case. The first match wins, so no slug may equal the id or slug
 * of another project.
 */
const projectOf = (id: string) => PROJECTS.find((project) => [project.id, project.slug].includes(id));
/**
 * Geyser's ids keep just the last two digits of the build: 2.9.0-b985 for Fabric is `Geyfab85`.
 * Another Fabric build that ends in 85 would stay hidden behind the first one.
 */
const releaseOf = (id: string) => RELEASES.find(({ version }) => version.id === id);

type Release = (typeof RELEASES)[number];

/** Whether a version matches a list in the query. Without a list, every version matches. */
const matchesList = (own: readonly string[], query: string | null) =>
  query === null || own.some((name) => (JSON.parse(query) as string[]).includes(name));

const AUTHOR = { id: 'LampMkr1', username: 'lampmaker' };

/**
 * The full form of a project, which `search` reshapes for its hits. Loaders and games are united
 * over the versions without duplicates, so Lantern Lights lists 1.20.1 once although both of its
 * versions support it.
 */
const describeProject = ({ id, slug, title, body, type = 'mod', downloads = 100, versions }: Project) => ({
  slug,
  title,
  description: `${title}, as the sandbox has it`,
  body,
  icon_url: null,
  downloads,
  project_type: type,
  categories: ['utility'],
  id,
  loaders: [...new Set(versions.flatMap(({ loaders }) => loaders))],
  game_versions: [...new Set(versions.flatMap(({ games }) => games))],
});

/** Whether a project matches one facet of a search. */
function hasFacet(project: Project, facet: string): boolean {
  // Splits "categories:fabric" into name, operator and value. A text that does not fit, such as
  // "downloads>=100", leaves the operator undefined and the name without values; the last line
  // then compares false with false, and the project matches.
  const [, name = '', operator, value = ''] = /^(\w+)(:|!=)(.*)$/.exec(facet) ?? [];
  const { id, type = 'mod', isForPlayers, versions } = project;
  // The values of the project under each facet name. The categories are loaders here. Games and
  // loaders are collected over all versions, so two facets may be met by two different versions of
  // the project.
  const own: Readonly<Record<string, readonly string[]>> = {
    project_id: [id],
    // A mod with files for plugin platforms is also found as a plugin.
    project_type: [type, ...(versions.some(({ loaders }) => loaders.includes('paper')) ? ['plugin'] : [])],
    server_side: [isForPlayers ? 'unsupported' : 'required'],
    versions: versions.flatMap(({ games }) => games),
    categories: versions.flatMap(({ loaders }) => loaders),
  };
  // With ":" the value must be present, with "!=" it must be absent. Almanac has "unsupported" as
  // its `server_side`, so "server_side!=unsupported" leaves it out. An unknown name has no values
  // and thus fails ":" but passes "!=".
  return (own[name] ?? []).includes(value) === (operator === ':');
}

/**
 * Filters and sorts the whole catalogue before it cuts out a page, so pages do not overlap and
 * `total_hits` counts all matches. A search for "pebble" finds 45 projects; with an offset of 40
 * and the default limit it returns the last five.
 */
function search(query: URLSearchParams) {
  // The outer list means "and", each inner list means "or": [["project_type:modpack"],
  // ["versions:1.20.1", "versions:1.20.4"]] asks for packs that support either game version.
  // Without facets nothing is excluded, since `every` holds for an empty list.
  const facets = JSON.parse(query.get('facets') ?? '[]') as readonly (readonly string[])[];
  const words = (query.get('query') ?? '').toLowerCase();
  // `Number(null)` is 0, so a missing offset means the first hit without further care, while a
  // missing limit needs its own default.
  const [offset, limit] = [Number(query.get('offset')), Number(query.get('limit') ?? 10)];
  // The query is looked for in the title as one piece, not word by word: "winds valley" finds
  // nothing, although "Valley of 1 Winds" contains both words.
  const found = PROJECTS.filter(
    (project) =>
      project.title.toLowerCase().includes(words) &&
      facets.every((group) => group.some((facet) => hasFacet(project, facet))),
  ).toSorted((one, other) => (other.downloads ?? 0) - (one.downloads ?? 0));
  const hits = found.slice(offset, offset + limit).map((project) => {
    // A hit uses other names than a full project: the id becomes `project_id`, the game versions
    // become `versions`, and the loaders join the categories. The long `body` is left out.
    const { id, game_versions, loaders, body, ...rest } = describeProject(project);
    const categories = [...rest.categories, ...loaders];
    return { ...rest, project_id: id, author: AUTHOR.username, categories, versions: game_versions };
  });
  return { hits, offset, limit, total_hits: found.length };
}

/** Modrinth, with its files on the same address. */
export function modrinth() {
  const digest = (algorithm: string, data: Buffer) => createHash(algorithm).update(data).digest('hex');

  // Hashes and size need the whole content, so a list of versions builds a zip for each version on
  // the page, and for a pack also the zips of its mods.
  async function describeFile({ project, version }: Release) {
    const content = await contentOf({ project, version });
    // The address escapes the file name, so "Quiet Valley 3.1.mrpack" ends in
    // "Quiet%20Valley%203.1.mrpack", while `filename` stays plain. `standIn` is declared further
    // down, which works because this code runs during requests.
    return {
      hashes: { sha1: digest('sha1', content), sha512: digest('sha512', content) },
      url: `${standIn.url}/data/${project.id}/versions/${version.id}/${encodeURIComponent(version.fileName)}`,
      filename: version.fileName,
      primary: true,
      size: content.length,
    };
  }

  // Lists the mods of a pack with the same hashes and addresses that the version routes report, as
  // both come from `describeFile`.
  async function packIndex({ project, version }: Release) {
    // An id without a release drops out silently, because `flatMap` adds nothing for an empty
    // list.
    const mods = (project.mods ?? []).flatMap((id) => releaseOf(id) ?? []);
    const files = mods.map(async (mod) => {
      const { hashes, url, filename, size } = await describeFile(mod);
      const env = { client: 'required', server: 'required' };
      return { path: `mods/${filename}`, hashes, env, downloads: [url], fileSize: size };
    });
    // "Valley of 2 Winds" lists 1.20.1 and 1.20.4, so it asks for 1.20.1, and for the Fabric
    // loader. "Valley of 1 Winds" has "quilt" among its loaders and asks for `quilt-loader`
    // instead.
    return {
      formatVersion: 1,
      game: 'minecraft',
      versionId: version.number,
      name: project.title,
      files: await Promise.all(files),
      dependencies: {
        minecraft: version.games[0],
        ...(version.loaders.includes('quilt') ? { 'quilt-loader': '0.28.1' } : { 'fabric-loader': '0.17.3' }),
      },
    };
  }

  async function contentOf(release: Release): Promise<Buffer> {
    const { project, version } = release;
    // An empty list is truthy, so the valleys with `mods: []` become packs with no files. In this
    // pack format `overrides` is meant for clients and servers, `client-overrides` for clients
    // alone.
    if (project.mods) {
      return zipOf({
        'modrinth.index.json': JSON.stringify(await packIndex(release)),
        'overrides/config/valley.toml': 'quiet = true\n',
        'client-overrides/options.txt': 'fov:0.5\n',
      });
    }
    // Must come before the general case: this jar describes itself in `quilt.mod.json`, with an id
    // that differs from the project's slug, and provides `fabric-api` to mods that depend on it.
    if (project.slug === 'qsl') return zipOf({ 'quilt.mod.json': JSON.stringify(QUILT_LIBRARIES) });
    // Jars name each other by mod id, so the required project ids are turned into slugs. "Water
    // Mill" depends on "gears" and "steam", each with "*". A version after an "@" is cut off here
    // and appears only in the `dependencies` of the response.
    const needs = (version.needs ?? []).flatMap((need) => projectOf(need.split('@')[0] ?? '')?.slug ?? []);
    const depends = Object.fromEntries(needs.map((slug) => [slug, '*']));
    const mod = { schemaVersion: 1, id: project.slug, version: version.number, name: project.title, depends };
    return zipOf({ 'fabric.mod.json': JSON.stringify(mod) });
  }

  const describe = async (release: Release) => ({
    id: release.version.id,
    project_id: release.project.id,
    name: `${release.project.title} ${release.version.number}`,
    version_number: release.version.number,
    version_type: 'release',
    date_published: release.version.published,
    game_versions: release.version.games,
    loaders: release.version.loaders,
    dependencies: (release.version.needs ?? []).map((need) => {
      // "AxlesMod@AxlesModV1" yields both ids. "GearsMod" has no second part, so its `version_id`
      // becomes null and no version is prescribed.
      const [project_id, version_id = null] = need.split('@');
      return { project_id, version_id, dependency_type: 'required' };
    }),
    files: [await describeFile(release)],
  });

  const standIn: StandIn = new StandIn(
    'modrinth',
    {
      'GET /v2/version/:id': async (_request, { id = '' }) => {
        const release = releaseOf(id);
        return release ? { json: await describe(release) } : { status: 404 };
      },
      'GET /v2/search': ({ query }) => ({ json: search(query) }),
      'GET /v2/user/:id': (_request, { id = '' }) =>
        [AUTHOR.id, AUTHOR.username].includes(id) ? { json: AUTHOR } : { status: 404 },
      'GET /v2/project/:id': (_request, { id = '' }) => {
        const project = projectOf(id);
        return project ? { json: describeProject(project) } : { status: 404 };
      },
      'GET /v2/project/:id/version': async ({ query }, { id = '' }) => {
        const project = projectOf(id);
        if (!project) return { status: 404 };
        // A version must match both lists, but one common entry is enough for each: loaders
        // ["fabric", "quilt"] accept a version for Fabric alone.
        const wanted = project.versions.filter(
          ({ loaders, games }) =>
            matchesList(loaders, query.get('loaders')) && matchesList(games, query.get('game_versions')),
        );
        const offset = Number(query.get('offset'));
        // Counted after the filter. Almanac has 240 versions for 1.21.1, so an offset of 200 with
        // a limit of 100 gives the last 40. Without a limit the page runs to the end.
        const page = wanted.slice(offset, offset + Number(query.get('limit') ?? wanted.length));
        return { json: await Promise.all(page.map((version) => describe({ project, version }))) };
      },
      'GET /data/:project/versions/:id/:file': async (_request, { id = '' }) => {
        // The version id alone picks the file; the project and the file name in the address are
        // not compared.
        const release = releaseOf(id);
        return release ? { body: await contentOf(release) } : { status: 404 };
      },
    },
    (url) => ({ modrinth: url, contentModProject: CONTENT_MOD.id }),
  );
  return standIn;
}
