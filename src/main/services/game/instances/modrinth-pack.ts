/*
 * Turns a Modrinth pack's index into files to download and folders to unpack, and describes how to
 * get the archive itself. `modrinthContent` needs only a record, so it also serves packs that come
 * from a file; `modrinthPack` adds the id, the cache path and the request to Modrinth. Building
 * either downloads nothing: that happens when `fetchArchive`, or the `fetch` of a listed file, is
 * called.
 */
import { join } from 'node:path';
import { entryPath } from '#node/archive';
import { abortable, throwIfAborted } from '#node/cancellation';
import { download } from '#node/download';
import { FailureError } from '#node/failure';
import { downloadPackFile } from '#node/pack-download';
import { primaryFileOf } from '#shared/rules/catalogue-records';
import { type OnStage, stageOf } from '#shared/texts/stages';
import type { ModrinthVersion } from '#shared/types/contract/content/modrinth';
import type { RequiredModRow } from '#shared/types/server-record';
import { modrinthGet } from '../../content/catalogues';
import { getVezorIvariveDir } from './folders';
import { explainDeletedFile, isCatalogueId } from './found-jars';
import { type ClientPack, contentOfFolder, type ListedPackFile } from './pack-kind';
import type { PackRecord } from './pack-record';

/** From the pack's index, which is not trusted. */
interface IndexFile {
  readonly path?: string;
  readonly downloads?: readonly string[];
  readonly fileSize?: number;
  readonly hashes?: { readonly sha1?: string; readonly sha512?: string };
  readonly env?: { readonly client?: string };
}

/** Tries each address that the pack's author gives. */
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
      await downloadPackFile(url, target, {
        digests: { sha512, sha1 },
        size: fileSize || undefined,
        signal,
      });
      return true;
    } catch (error) {
      // A cancelled download lands here too. Without this check the loop would go on to the next
      // address and report the cancellation as a failed file.
      throwIfAborted(signal);
      cause = error;
    }
  }
  // Also reached when the index gives no addresses; `cause` is then undefined. Otherwise it is the
  // error of the last address.
  throw new FailureError('clientPackFileFailed', { path }, { cause });
}

function filesOf({ files }: PackRecord): readonly ListedPackFile[] {
  // `Object(file) === file` holds only for objects, so null, strings and numbers are refused
  // before their fields are read below.
  if (!Array.isArray(files) || !files.every((file) => Object(file) === file)) {
    throw new FailureError('packDamaged');
  }
  // Only an explicit 'unsupported' leaves a file out; one without `env`, or marked 'optional',
  // stays in the list.
  return (files as readonly IndexFile[])
    .filter(({ env }) => env?.client !== 'unsupported')
    .map((file) => {
      const path = entryPath(String(file.path ?? ''));
      const fetch: ListedPackFile['fetch'] = (target, signal) => fetchFile(file, path, target, signal);
      const { sha512, sha1 } = file.hashes ?? {};
      return { path, size: file.fileSize, digests: { sha512, sha1 }, fetch };
    });
}

/** How a Modrinth pack lists its content, wherever the archive comes from. */
export const modrinthContent = {
  filesOf: async (record: PackRecord) => filesOf(record),
  // The order decides which file wins: `readOverrides` goes through the list backwards and later
  // entries replace earlier ones. Of `overrides/config/a.txt` and `client-overrides/config/a.txt`,
  // both meant for `config/a.txt`, the second is kept.
  overridesOf: () => [contentOfFolder('client-overrides'), contentOfFolder('overrides')],
} as const;

/** Whether a row names a pack version on Modrinth. */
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
        throw explainDeletedFile(name || projectId, error);
      });
      // `Object` turns an empty answer into an object without fields, so a missing file ends in
      // the failure below.
      const file = primaryFileOf(Object(version) as Partial<ModrinthVersion>);
      if (!file?.url) throw new FailureError('clientPackWithoutFile');
      onStage(stageOf('downloadingClientMrpack'));
      const { sha512, sha1 } = file.hashes ?? {};
      // A size of 0 counts as unknown.
      await download(file.url, target, { digests: { sha512, sha1 }, size: file.size || undefined, signal });
    },
  };
}
