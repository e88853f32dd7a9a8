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

/** The product's own web interface, as far as it asks CurseForge, whose files lie on the same address. */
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
      downloadUrl: isClosed ? null : `${standIn.url}/files/${id}/${encodeURIComponent(fileName)}`,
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
      'GET /files/:id/:file': async (_request, { id }) => {
        const file = CURSEFORGE_FILES.find((candidate) => candidate.id === Number(id));
        return file ? { body: await file.content() } : { status: 404 };
      },
    },
    (url) => ({ webApi: url }),
  );
  return standIn;
}
