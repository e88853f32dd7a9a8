import { createHash } from 'node:crypto';
import { StandIn } from '../frame';
import { zipOf } from '../zip';

interface CurseForgeFile {
  readonly id: number;
  readonly modId: number;
  readonly fileName: string;
  readonly gameVersions: readonly string[];
  /** The author allows downloads by browsers alone. */
  readonly isClosed?: boolean;
  readonly content: () => Promise<Buffer>;
}

const modJar = (name: string) => () =>
  zipOf({ 'META-INF/mods.toml': `[[mods]]\nmodId = "${name}"\ndisplayName = "${name}"\n` });

const CURSEFORGE_FILES: readonly CurseForgeFile[] = [
  {
    id: 5_100_001,
    modId: 510_000,
    fileName: 'deep-caves-1.4.0.jar',
    gameVersions: ['1.20.1', 'Forge'],
    content: modJar('deepcaves'),
  },
  {
    id: 5_100_002,
    modId: 510_002,
    fileName: 'guarded-gates-0.9.jar',
    gameVersions: ['1.20.1', 'Forge'],
    isClosed: true,
    content: modJar('guardedgates'),
  },
  {
    id: 5_433_036,
    modId: 543_000,
    fileName: 'river-boats-1.2+1.20.1.jar',
    gameVersions: ['1.20.1', 'Forge', 'Server'],
    content: modJar('riverboats'),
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
      }),
  },
];

const KEY = 'sandbox-key';
const SIGNATURE = 'by-the-web-interface';

/** Where the file host keeps a file: the second number is not padded. */
const placeOf = ({ id, fileName }: CurseForgeFile) =>
  `/files/${Math.floor(id / 1000)}/${id % 1000}/${encodeURIComponent(fileName)}`;

/**
 * The product's own web interface, as far as it asks CurseForge, whose files lie on the same address. They are given to
 * those who have a key, or an address that the web interface has signed.
 */
export function webApi() {
  const describe = async (file: CurseForgeFile) => {
    const { id, modId, fileName, gameVersions, isClosed } = file;
    const content = await file.content();
    const hash = (algorithm: string) => createHash(algorithm).update(content).digest('hex');
    return {
      id,
      modId,
      fileName,
      displayName: fileName.replace(/\.\w+$/, ''),
      gameVersions,
      fileLength: content.length,
      hashes: [
        { algo: 1, value: hash('sha1') },
        { algo: 2, value: hash('md5') },
      ],
      dependencies: [],
      downloadUrl: isClosed ? null : standIn.url + placeOf(file),
    };
  };

  const standIn: StandIn = new StandIn(
    'web-api',
    {
      'POST /api/curseforge/batch-files': async ({ body }) => {
        const { fileIds } = JSON.parse(body.toString()) as { fileIds: readonly number[] };
        const found = CURSEFORGE_FILES.filter(({ id }) => fileIds.includes(id));
        return { json: { data: await Promise.all(found.map(describe)) } };
      },
      'GET /api/curseforge/files/:id/download': (_request, { id }) => {
        const file = CURSEFORGE_FILES.find((candidate) => candidate.id === Number(id));
        if (!file || file.isClosed) return { status: 404 };
        return { status: 302, headers: { location: `${placeOf(file)}?signature=${SIGNATURE}` } };
      },
      'GET /files/:thousands/:rest/:file': async ({ path, query, headers }) => {
        const file = CURSEFORGE_FILES.find((candidate) => placeOf(candidate) === path);
        const isKnown = headers['x-api-key'] === KEY || query.get('signature') === SIGNATURE;
        if (!isKnown) return { status: 401 };
        return file ? { body: await file.content() } : { status: 404 };
      },
    },
    (url) => ({ webApi: url, curseForgeFiles: { hosts: [url], apiKey: '' } }),
  );
  return Object.assign(standIn, { key: KEY });
}
