import { createHash } from 'node:crypto';
import type { HostedBackend } from '../backend';
import { type Routes, type SeenRequest, StandIn } from '../stand-in';
import {
  CURSEFORGE_FILES,
  CURSEFORGE_PROJECTS,
  type CurseForgeFile,
  type CurseForgeProject,
} from './curseforge-files';
import type { TunnelService } from './tunnel-service';
import { accountRoutes } from './web-api-account';
import { ObjectStorage, PRESIGN_KEY, worldRoutes } from './web-api-worlds';

const KEY = 'sandbox-key';
const SIGNATURE = 'by-the-web-api';

/** The path of a file on the file host. The second number is not padded with zeros. */
const placeOf = ({ id, fileName }: CurseForgeFile) =>
  `/files/${Math.floor(id / 1000)}/${id % 1000}/${encodeURIComponent(fileName)}`;

const signed = (file: CurseForgeFile) => `${placeOf(file)}?signature=${SIGNATURE}`;
const fileOf = (id: string | undefined) => CURSEFORGE_FILES.find((file) => file.id === Number(id));

/** The page of a list that the query requests. */
function pageOf<Row>(rows: readonly Row[], query: URLSearchParams) {
  const [index, pageSize] = [Number(query.get('index')), Number(query.get('pageSize') ?? 50)];
  const data = rows.slice(index, index + pageSize);
  return { data, pagination: { index, pageSize, resultCount: data.length, totalCount: rows.length } };
}

const CLASSES: Readonly<Record<string, CurseForgeProject['kind']>> = {
  4471: 'modpacks',
  5: 'bukkit-plugins',
};

/** A page that starts the download automatically, with a link to start the download again. */
const downloadPage = (file: CurseForgeFile) => `<!doctype html>
<title>Download ${file.fileName}</title>
<style>body { font: 16px/1.5 system-ui, sans-serif; margin: 3rem; }</style>
<h1>Your download begins in a moment</h1>
<p>If it does not, <a id="download" href="${signed(file)}">download ${file.fileName}</a>.</p>
<script>setTimeout(() => { location.href = document.querySelector('#download').href; }, 100);</script>`;

/** Codes that users copy from the tunnel service's site, and the types of their accounts. */
const SETUP_CODES: Readonly<
  Record<string, { readonly plan: 'free' | 'premium'; readonly isFull?: boolean }>
> = {
  FREE: { plan: 'free' },
  PREMIUM: { plan: 'premium' },
  FULL: { plan: 'free', isFull: true },
};

/** The web API requests the keys of new agents from the tunnel service. */
const agentRoutes = (tunnels: TunnelService): Routes => ({
  'POST /api/playit/create-guest': () =>
    tunnels.settings.refusesGuests
      ? { status: 400, json: { status: 'fail', data: 'NoLongerSupported' } }
      : { json: { data: { agent_secret_key: tunnels.issueKey('guest') } } },
  'POST /api/playit/create-agent': ({ body }) => {
    const account = SETUP_CODES[JSON.parse(body.toString()).account_setup_code];
    if (!account) return { status: 400, json: { status: 'fail', data: 'InvalidSetupCode' } };
    const { plan, isFull = false } = account;
    return { json: { data: { agent_secret_key: tunnels.issueKey(plan), agent_over_limit: isFull } } };
  },
});

/**
 * The product's own web API with its CurseForge routes. CurseForge's site and files have the same address here, and
 * files need a key or a signed address. With a tunnel service, the stand-in also creates agents there. With the hosted
 * backend, it also has the routes for accounts and shared worlds, and keeps the worlds for later runs if there is a folder.
 */
export function webApi(tunnels?: TunnelService, cloud?: HostedBackend, worldsFolder?: string) {
  const describe = async (file: CurseForgeFile) => {
    const { id, modId, fileName, gameVersions, fileDate = '2023-06-01T12:00:00.5Z', isClosed } = file;
    const content = await file.content();
    const hash = (algorithm: string) =>
      createHash(algorithm)
        .update(file.hasWrongDigest ? 'another' : content)
        .digest('hex');
    return {
      id,
      modId,
      fileName,
      displayName: fileName.replace(/\.\w+$/, ''),
      gameVersions,
      fileDate,
      releaseType: 1,
      fileLength: content.length,
      hashes: [
        { algo: 1, value: hash('sha1') },
        { algo: 2, value: hash('md5') },
      ],
      serverPackFileId: file.serverPack ?? null,
      dependencies: (file.needs ?? []).map((needed) => ({ modId: needed, relationType: 3 })),
      downloadUrl: isClosed ? null : standIn.url + placeOf(file),
    };
  };

  const describeProject = ({ id, slug, name, kind = 'mc-mods' }: CurseForgeProject) => ({
    id,
    slug,
    name,
    summary: `${name}, as the sandbox has it`,
    downloadCount: id,
    links: { websiteUrl: `${standIn.url}/minecraft/${kind}/${slug}` },
    authors: [{ name: 'lampmaker' }],
    latestFilesIndexes: CURSEFORGE_FILES.filter(({ modId }) => modId === id)
      .slice(0, 3)
      .map((file) => ({
        gameVersion: file.gameVersions[0],
        fileId: file.id,
        filename: file.fileName,
        modLoader: kind === 'bukkit-plugins' ? undefined : 1,
      })),
  });

  const idsIn = ({ body }: SeenRequest, field: string) =>
    (JSON.parse(body.toString()) as Readonly<Record<string, readonly number[]>>)[field] ?? [];

  const forgetBody = (request: SeenRequest) => {
    const { requests } = standIn;
    requests[requests.lastIndexOf(request)] = { ...request, body: Buffer.alloc(0) };
  };

  /** Which user has signed in at Microsoft as which player, for tests. By default, the first user who sends a request. */
  const playerOwners = new Map<string, string>();

  const objects = cloud && new ObjectStorage(worldsFolder);

  const standIn: StandIn = new StandIn(
    'web-api',
    {
      ...(tunnels && agentRoutes(tunnels)),
      ...(cloud && accountRoutes(cloud, () => standIn.url, playerOwners)),
      ...(cloud && objects && worldRoutes(cloud, () => standIn.url, forgetBody, objects)),
      'GET /api/curseforge/search': ({ query }) => {
        const words = (query.get('searchFilter') ?? '').toLowerCase();
        const kind = CLASSES[query.get('classId') ?? ''];
        const found = CURSEFORGE_PROJECTS.filter(
          (project) => project.kind === kind && project.name.toLowerCase().includes(words),
        );
        return { json: pageOf(found.map(describeProject), query) };
      },
      'GET /api/curseforge/mod-files': async ({ query }) => {
        const wanted = query.get('gameVersion');
        const page = pageOf(
          CURSEFORGE_FILES.filter(
            ({ modId, gameVersions }) =>
              modId === Number(query.get('modId')) && (!wanted || gameVersions.includes(wanted)),
          ),
          query,
        );
        return { json: { ...page, data: await Promise.all(page.data.map(describe)) } };
      },
      'POST /api/curseforge/batch-files': async (request) => {
        const ids = idsIn(request, 'fileIds');
        const found = CURSEFORGE_FILES.filter(({ id }) => ids.includes(id));
        return { json: { data: await Promise.all(found.map(describe)) } };
      },
      'POST /api/curseforge/mods': (request) => {
        const ids = idsIn(request, 'modIds');
        return {
          json: { data: CURSEFORGE_PROJECTS.filter(({ id }) => ids.includes(id)).map(describeProject) },
        };
      },
      'GET /api/curseforge/files/:id/download': (_request, { id }) => {
        const file = fileOf(id);
        return !file || file.isClosed
          ? { status: 404 }
          : { status: 302, headers: { location: signed(file) } };
      },
      'GET /files/:thousands/:rest/:file': async ({ path, query, headers }) => {
        const file = CURSEFORGE_FILES.find((candidate) => placeOf(candidate) === path);
        const isKnown = headers['x-api-key'] === KEY || query.get('signature') === SIGNATURE;
        if (!isKnown) return { status: 401 };
        return file ? { body: await file.content() } : { status: 404 };
      },
      'GET /minecraft/:kind/:slug/download/:id': (_request, { id }) => {
        const file = fileOf(id);
        return file
          ? { body: downloadPage(file), headers: { 'content-type': 'text/html; charset=utf-8' } }
          : { status: 404 };
      },
    },
    (url) => ({
      webApi: url,
      presignKey: PRESIGN_KEY,
      curseForgeSite: url,
      curseForgeFiles: { hosts: [url], apiKey: '' },
    }),
  );
  return Object.assign(standIn, { key: KEY, playerOwners, objects });
}
