/*
 * Connects the page's CurseForge channels to the search, the file lists and the dependency
 * resolver, and turns loosely typed request fields into numbers and trimmed text where needed.
 * Failures end in different ways: lookups of files by id answer with null or an empty list, the
 * file list answers with a refusal and empty data, and the remaining handlers let the error
 * through to the function that registered them.
 */
import { refusalOf } from '#node/failure';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, handlePlain, sendToWindow } from '../../../channels';
import { curseForgeCatalogue, getCfModFilesMerged } from './curseforge';
import { fetchCfFileRecords, fetchCfProjects } from './curseforge-client';
import { searchCurseForge } from './curseforge-search';
import { chosenFileOf, resolveDependencies } from './dependencies';
import { curseForgeRowOf } from './rows';

const textOf = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

export function registerCurseForgeCatalogue(): void {
  handlePlain(IPC_CHANNELS.CURSEFORGE_SEARCH, async (_event, search) => ({
    data: await searchCurseForge(search ?? {}),
  }));

  handlePlain(IPC_CHANNELS.GET_CF_MOD, async (_event, { modId }) => {
    const [data] = await fetchCfProjects([modId]);
    return { data };
  });

  handle(IPC_CHANNELS.GET_CF_MOD_FILES, async ({ window }, request) => {
    try {
      // A null id must become NaN here, because `Number(null)` is 0 and would pass the check
      // below.
      const modId = Number(request.modId ?? Number.NaN);
      if (!Number.isFinite(modId)) throw new Error('Invalid modId');
      const fit = { gameVersion: textOf(request.gameVersion), loader: textOf(request.loader) };
      const data = await getCfModFilesMerged(modId, fit, (page) =>
        sendToWindow(window, IPC_CHANNELS.CF_MOD_FILES_LOAD_PROGRESS, {
          modId,
          total: page.totalCount,
          ...page,
        }),
      );
      return { success: true, data };
    } catch (error) {
      return { ...refusalOf(error), data: [] };
    }
  });

  handle(IPC_CHANNELS.GET_CF_FILE, async (_event, { fileId }) => {
    // A failed request looks the same to the page as a deleted file: both give null.
    const files = await fetchCfFileRecords([Number(fileId)]).catch(() => []);
    return files[0] ?? null;
  });
  handle(IPC_CHANNELS.GET_CF_FILES, (_event, { fileIds }) =>
    fetchCfFileRecords(fileIds.map(Number)).catch(() => []),
  );

  handlePlain(IPC_CHANNELS.RESOLVE_CF_MOD_DEPENDENCIES, async (_event, request) => {
    const fileId = Number(request.fileId);
    if (!(Number.isFinite(fileId) && fileId > 0)) throw new Error('Invalid fileId');
    const root = await chosenFileOf(curseForgeCatalogue, String(fileId), 'Could not load root file');
    const fit = { gameVersion: textOf(request.mcVersion), loader: textOf(request.loader) || 'fabric' };
    // `others` holds the missing projects and, if a request failed on the way, `failure`. In that
    // case `deps` has only the projects resolved before it.
    const { needed, ...others } = await resolveDependencies(curseForgeCatalogue, root, fit, request.maxDepth);
    return { deps: needed.map(curseForgeRowOf), ...others };
  });
}
