import { join } from 'node:path';
import { entryPath } from '#node/archive';
import { abortable, throwIfAborted } from '#node/cancellation';
import { download } from '#node/download';
import { FailureError } from '#node/failure';
import { primaryFileOf } from '#shared/rules/catalogue-records';
import { type OnStage, stageOf } from '#shared/texts/stages';
import type { ModrinthVersion } from '#shared/types/contract/content/modrinth';
import type { RequiredModRow } from '#shared/types/server-record';
import { modrinthGet } from '../../content/catalogues';
import { getVezorIvariveDir } from './folders';
import { isCatalogueId, tellingGone } from './found-jars';
import { type ClientPack, contentOf, type PackFile } from './pack-kind';
import type { PackRecord } from './pack-record';

/** Comes from outside. */
interface IndexFile {
  readonly path?: string;
  readonly downloads?: readonly string[];
  readonly fileSize?: number;
  readonly hashes?: { readonly sha1?: string; readonly sha512?: string };
  readonly env?: { readonly client?: string };
}

/** Authors give several addresses: the next one may have what the first one has not. */
async function fetchFile(
  { downloads = [], hashes = {}, fileSize }: IndexFile,
  path: string,
  target: string,
  signal: AbortSignal,
): Promise<boolean> {
  let cause: unknown;
  for (const url of downloads) {
    try {
      const { sha512, sha1 } = hashes;
      await download(url, target, { digests: { sha512, sha1 }, size: fileSize || undefined, signal });
      return true;
    } catch (error) {
      throwIfAborted(signal);
      cause = error;
    }
  }
  throw new FailureError('clientPackFileFailed', { path }, { cause });
}

function filesOf({ files }: PackRecord): readonly PackFile[] {
  if (!Array.isArray(files)) throw new FailureError('packDamaged');
  return (files as readonly IndexFile[])
    .filter(({ env }) => env?.client !== 'unsupported')
    .map((file) => {
      const path = entryPath(String(file.path ?? ''));
      const fetch: PackFile['fetch'] = (target, signal) => fetchFile(file, path, target, signal);
      return { path, size: file.fileSize, fetch };
    });
}

/** What a pack of this kind says of its content, wherever it is from. */
export const modrinthContent = {
  filesOf: async (record: PackRecord) => filesOf(record),
  overridesOf: () => [contentOf('client-overrides'), contentOf('overrides')],
} as const;

/** Whether a row names a version of a pack that Modrinth has. */
export const isModrinthPack = ({ projectId, versionId }: RequiredModRow): boolean =>
  isCatalogueId(projectId) && isCatalogueId(versionId);

export function modrinthPack(
  { projectId = '', versionId = '', name }: RequiredModRow,
  onStage: OnStage,
): ClientPack {
  return {
    ...modrinthContent,
    id: versionId,
    recordName: 'modrinth.index.json',
    archive: join(getVezorIvariveDir(), 'modpack-cache', `${projectId}-${versionId}.mrpack`),
    async fetchArchive(target, signal) {
      const version = await abortable(modrinthGet(`version/${versionId}`), signal).catch((error) => {
        throw tellingGone(name || projectId, error);
      });
      const file = primaryFileOf(Object(version) as Partial<ModrinthVersion>);
      if (!file?.url) throw new FailureError('clientPackWithoutFile');
      onStage(stageOf('downloadingClientMrpack'));
      const { sha512, sha1 } = file.hashes ?? {};
      await download(file.url, target, { digests: { sha512, sha1 }, size: file.size || undefined, signal });
    },
  };
}
