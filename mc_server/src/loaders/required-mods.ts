import type { RequiredModRow } from '#shared/types/control/sync';
import type { CurseForgeMod, ModrinthMod, PrepareRequest } from '#shared/types/prepare-request';
import { syncRequiredMods } from '../content';
import type { OnStage } from '../jars';

const text = (value: string | number | null | undefined): string => String(value ?? '');
const filled = (value: string | undefined): string | undefined => value?.trim() || undefined;

/** What both catalogues' mods have in common. Geyser and Floodgate are nothing for the players' side. */
function commonOf(mod: ModrinthMod | CurseForgeMod, gameVersion: string): RequiredModRow {
  const { name, modName, fileName, id, projectId, slug } = mod as ModrinthMod & CurseForgeMod;
  const names = [slug, name, modName, fileName, id, projectId].join(' ');
  return {
    type: 'mod',
    fileName,
    mcVersion: mod.mcVersion || gameVersion,
    icon_url: mod.icon_url,
    loader: filled(mod.loader),
    supportedMcVersions: mod.supportedMcVersions?.length ? mod.supportedMcVersions : undefined,
    modScope: /geyser|floodgate/i.test(names) ? 'server' : undefined,
  };
}

const modrinthRow = (mod: ModrinthMod, gameVersion: string): RequiredModRow => ({
  ...commonOf(mod, gameVersion),
  source: 'modrinth',
  id: mod.id,
  projectId: mod.projectId,
  name: mod.name,
  versionId: mod.versionId,
  modVersion: mod.versionId,
  fileUrl: filled(mod.fileUrl),
});

function curseForgeRow(mod: CurseForgeMod, gameVersion: string): RequiredModRow {
  const fileID = text(mod.fileID) || undefined;
  return {
    ...commonOf(mod, gameVersion),
    source: 'curseforge',
    id: text(mod.projectId),
    projectId: text(mod.projectId),
    name: mod.modName,
    versionId: fileID,
    modVersion: text(fileID),
    fileID,
    fileUrl: filled(mod.downloadUrl),
  };
}

/** The pack that the server is made of. One of CurseForge has a file for the server and one for the players. */
function modpackRows(gameVersion: string, request: PrepareRequest): RequiredModRow[] {
  const { modpackProjectId: projectId, modpackName, modpackClientFileId: clientFileId } = request;
  if (filled(request.modpackPath) || !(projectId || modpackName)) return [];
  const isCurseForge = request.isModrinth === false && Boolean(projectId);
  const ofFile = (fileID: string, modScope?: string): RequiredModRow => ({
    type: 'modpack',
    source: isCurseForge ? 'curseforge' : 'modrinth',
    id: projectId || 'modpack',
    projectId: text(projectId),
    name: modpackName || 'Modpack',
    fileName: modpackName || 'Modpack',
    mcVersion: gameVersion,
    versionNumber: filled(request.modpackVersionName),
    icon_url: request.modpackIconUrl,
    versionId: fileID,
    modVersion: fileID,
    fileID,
    modScope,
  });
  const fileID = text(request.modpackVersionId);
  return isCurseForge && clientFileId
    ? [ofFile(fileID, 'server'), ofFile(text(clientFileId), 'client')]
    : [ofFile(fileID)];
}

/** Everything that a new server with mods is asked to have. */
export const buildPrepareRequiredMods = (gameVersion: string, request: PrepareRequest): RequiredModRow[] => [
  ...modpackRows(gameVersion, request),
  ...(request.additionalMods ?? []).map((mod) => modrinthRow(mod, gameVersion)),
  ...(request.curseForgeAdditionalMods ?? []).map((mod) => curseForgeRow(mod, gameVersion)),
];

/** Puts the chosen mods, and the library of the loader, into a new server. */
export async function syncPrepareRequiredMods(
  request: PrepareRequest,
  onProgress: OnStage,
  signal: AbortSignal,
  options: { readonly skipStaleJarRemoval?: boolean } = {},
): Promise<void> {
  const { serverType, loaderType, minecraftVersion = '' } = request;
  await syncRequiredMods({
    ...options,
    rowsFrom: 'request',
    serverType,
    loaderType,
    minecraftVersion,
    required_mods: buildPrepareRequiredMods(minecraftVersion, request),
    onProgress,
    signal,
  });
}
