/*
 * Turns the pack named in a request into the path of an archive on disk. A local path wins over an
 * id, and an id leads to Modrinth or CurseForge depending on isModrinth. Input that names no
 * usable pack throws before any download starts.
 */
import type { PrepareRequest } from '#shared/types/prepare-request';
import { fetchCurseForgeFile, fetchModrinthVersion } from '../content';
import { downloadToFolder, type OnStage } from '../jars';

/** The path of a requested pack's archive, which is downloaded into a folder if necessary. */
export async function resolveModpackArchivePath(
  { modpackPath, modpackVersionId, modpackZipUrl, isModrinth }: PrepareRequest,
  folder: string,
  onStage: OnStage,
  signal?: AbortSignal,
): Promise<string> {
  // A path of spaces counts as absent, and the id is used instead. The path is returned without
  // checking that it exists.
  const path = modpackPath?.trim();
  if (path) return path;
  const id = String(modpackVersionId ?? '').trim();
  if (id === '') {
    throw new Error(
      'Modpack setup requires modpackPath (.mrpack/.zip) or modpackVersionId (Modrinth version id or CurseForge server pack file id).',
    );
  }
  if (isModrinth) return downloadModrinthPack(id, folder, onStage, signal);
  const fileId = Number(id);
  // Number('abc') is NaN and Number('1.5') is a fraction, so both are refused here.
  if (!Number.isSafeInteger(fileId)) {
    throw new Error(`CurseForge server pack file id must be numeric; got: ${id}`);
  }
  const file = { fileId, fileName: `cf-server-pack-${id}.zip`, downloadUrl: modpackZipUrl };
  return fetchCurseForgeFile(file, folder, onStage, { signal });
}

async function downloadModrinthPack(
  versionId: string,
  folder: string,
  onStage: OnStage,
  signal?: AbortSignal,
): Promise<string> {
  const refusal = (status: number) => `Modrinth version API HTTP ${status}`;
  const { files = [] } = await fetchModrinthVersion(versionId, refusal, signal);
  const packs = files.filter(({ filename }) => filename?.toLowerCase().endsWith('.mrpack'));
  // The primary file is preferred among the .mrpack files only, then the first of them. The empty
  // object lets the check below handle a version without any.
  const { url, filename, hashes } = packs.find(({ primary }) => primary) ?? packs[0] ?? {};
  if (!url || !filename) throw new Error(`Modrinth version ${versionId} has no .mrpack file`);
  const options = { digests: { sha512: hashes?.sha512 }, signal };
  return downloadToFolder(url, filename, folder, onStage, options);
}
