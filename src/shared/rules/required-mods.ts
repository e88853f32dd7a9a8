/*
 * Turns the request for a new server into one flat list of rows for the server's record. The pack
 * comes first, then the Modrinth mods, then the CurseForge mods, each in the order of the request;
 * duplicates are kept. Both kinds of mod share their common fields and add the identifiers of
 * their catalogue, with numeric ids turned into text.
 */
import type { CurseForgeMod, ModrinthMod, PrepareRequest } from '../types/prepare-request';
import type { RequiredModRow } from '../types/server-record';
import { belongsToGeyser } from './geyser-compatibility';

/** A row of the server's record with its download address. */
interface WantedMod extends RequiredModRow {
  readonly fileUrl?: string;
  readonly sha512?: string;
}

/**
 * Null and undefined become '', while a number keeps its digits: 7 gives '7' and 0 gives '0'.
 */
const text = (value: string | number | null | undefined): string => String(value ?? '');
/**
 * Trims the text; a blank one counts as missing, so that callers can use `??` for a default.
 */
const filled = (value: string | undefined): string | undefined => value?.trim() || undefined;

/** The common fields of mods from both catalogues. Players do not need Geyser and Floodgate. */
function commonOf(mod: ModrinthMod | CurseForgeMod, gameVersion: string) {
  // `||` rather than `??`, so that an empty `mcVersion` also falls back to the server's version.
  return {
    type: 'mod',
    fileName: text(mod.fileName),
    mcVersion: mod.mcVersion || gameVersion,
    icon_url: mod.icon_url,
    loader: filled(mod.loader),
    supportedMcVersions: mod.supportedMcVersions?.length ? mod.supportedMcVersions : undefined,
    modScope: belongsToGeyser(mod) ? 'server' : undefined,
  } as const;
}

const modrinthRow = (mod: ModrinthMod, gameVersion: string): WantedMod => ({
  ...commonOf(mod, gameVersion),
  source: 'modrinth',
  id: text(mod.id),
  projectId: mod.projectId,
  name: text(mod.name),
  versionId: mod.versionId,
  modVersion: mod.versionId,
  fileUrl: filled(mod.fileUrl),
  sha512: mod.sha512,
});

function curseForgeRow(mod: CurseForgeMod, gameVersion: string): WantedMod {
  // A missing or empty file id leaves `versionId` and `fileID` undefined, while `modVersion`
  // becomes ''.
  const fileID = text(mod.fileID) || undefined;
  return {
    ...commonOf(mod, gameVersion),
    source: 'curseforge',
    id: text(mod.projectId),
    projectId: text(mod.projectId),
    name: text(mod.modName),
    versionId: fileID,
    modVersion: text(fileID),
    fileID,
    fileUrl: filled(mod.downloadUrl),
  };
}

/** The pack of a new server. A CurseForge pack has separate files for the server and for players. */
function modpackRows(gameVersion: string, request: PrepareRequest): readonly WantedMod[] {
  const { modpackProjectId: projectId, modpackName, modpackClientFileId: clientFileId } = request;
  const pack = { type: 'modpack', mcVersion: gameVersion } as const;
  // A pack from a local path wins over any catalogue ids in the same request.
  if (filled(request.modpackPath)) {
    const name = filled(modpackName) ?? 'Imported modpack';
    return [{ ...pack, source: 'local', id: 'local-modpack', name, fileName: name, projectId: '' }];
  }
  // A name without a project id is enough for a row, which then has the id 'modpack' and an empty
  // `projectId`.
  if (!projectId && !modpackName) return [];
  // Only an explicit false selects CurseForge; when `isModrinth` is missing, the pack counts as
  // one of Modrinth.
  const isCurseForge = request.isModrinth === false && Boolean(projectId);
  const ofFile = (fileID: string, modScope?: 'server' | 'client'): WantedMod => ({
    ...pack,
    source: isCurseForge ? 'curseforge' : 'modrinth',
    id: projectId || 'modpack',
    projectId: text(projectId),
    name: modpackName || 'Modpack',
    fileName: modpackName || 'Modpack',
    versionNumber: filled(request.modpackVersionName),
    icon_url: request.modpackIconUrl,
    versionId: fileID,
    modVersion: fileID,
    fileID,
    modScope,
  });
  const fileID = text(request.modpackVersionId);
  // For version 7 and client file 8, a CurseForge pack gives a row '7' for the server and a row
  // '8' for the client. Without a client file there is one row with no `modScope`.
  return isCurseForge && clientFileId
    ? [ofFile(fileID, 'server'), ofFile(text(clientFileId), 'client')]
    : [ofFile(fileID)];
}

/** All mods requested for a new server. */
export const requiredModsOf = (gameVersion: string, request: PrepareRequest): readonly WantedMod[] => [
  ...modpackRows(gameVersion, request),
  ...(request.additionalMods ?? []).map((mod) => modrinthRow(mod, gameVersion)),
  ...(request.curseForgeAdditionalMods ?? []).map((mod) => curseForgeRow(mod, gameVersion)),
];
