/*
 * Loads the files of one project and keeps those that fit the server. A reader for each catalogue
 * subscribes to progress events, requests the full list and ends the subscription when the request
 * settles. Until then, each reported page is merged into a map and shown; the final answer then
 * replaces what was collected. If the request fails, the files gathered so far stay visible beside
 * the problem.
 */
import { useEffect, useState } from 'react';
import { fileOfCurseForge, fileOfModrinth, fits, loadersFor } from '#shared/rules/catalogue-records';
import type { ContentFile, ContentFit } from '#shared/types/content';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../../lib/host';
import type { FoundProject } from '../shared/found-project';

export interface ProjectFiles {
  /** The matching files, the newest first. They load page by page. */
  readonly files: readonly ContentFile[];
  readonly isLoading: boolean;
  /** The number of files read so far, including those that do not match. */
  readonly loaded?: number;
  /**
   * Only CurseForge reports a total, and both counts disappear once loading ends.
   */
  readonly total?: number;
  /** Why the list may be incomplete. */
  readonly problem?: unknown;
}

/**
 * Receives the files of one page, not yet checked against the server's requirements.
 */
type Report = (files: readonly ContentFile[], progress: Pick<ProjectFiles, 'loaded' | 'total'>) => void;

async function loadFromModrinth(
  id: string,
  fit: ContentFit,
  report: Report,
): Promise<readonly ContentFile[]> {
  // Subscribing comes before the request, so that no early page is missed.
  const end = host().ipc.on(
    IPC_CHANNELS.MODRINTH_PROJECT_VERSIONS_LOAD_PROGRESS,
    ({ projectIdOrSlug, pageVersions, loaded }) => {
      // The channel carries the progress of any project, so pages of others must be skipped.
      if (projectIdOrSlug === id)
        report(
          pageVersions.flatMap((version) => fileOfModrinth(version) ?? []),
          { loaded },
        );
    },
  );
  try {
    // Only the loader narrows this request; the game version is checked later by `fits`.
    const answer = await host().getModpackVersions(id, { loaders: loadersFor(fit.loader) });
    if ('error' in answer) throw answer;
    return answer.flatMap((version) => fileOfModrinth(version) ?? []);
  } finally {
    // Runs after success and failure alike; otherwise each load would leave a listener behind.
    end();
  }
}

async function loadFromCurseForge(
  id: string,
  fit: ContentFit,
  report: Report,
): Promise<readonly ContentFile[]> {
  const end = host().ipc.on(
    IPC_CHANNELS.CF_MOD_FILES_LOAD_PROGRESS,
    ({ modId, pageFiles, loaded, total }) => {
      // The event has a numeric id, while `id` is text.
      if (String(modId) === id) report(pageFiles.map(fileOfCurseForge), { loaded, total });
    },
  );
  try {
    const answer = await host().getCfModFiles(Number(id), fit);
    if (!answer.success) throw answer;
    return answer.data.map(fileOfCurseForge);
  } finally {
    end();
  }
}

const READERS = { modrinth: loadFromModrinth, curseforge: loadFromCurseForge } as const;

/** The files of a project that fit a server. */
export function useProjectFiles(
  { project: { source, id }, latestFiles }: FoundProject,
  { gameVersion, isExact, loader }: ContentFit,
): ProjectFiles {
  const [state, setState] = useState<ProjectFiles>({ files: [], isLoading: true });

  // biome-ignore lint/correctness/useExhaustiveDependencies: `latestFiles` only changes with the project.
  useEffect(() => {
    // Belongs to this run of the effect. The cleanup clears it, so late pages or answers for an
    // earlier project cannot overwrite the state of the current one.
    let isWanted = true;
    const fit = { gameVersion, isExact, loader };
    const fitting = (files: readonly ContentFile[]) => files.filter((file) => fits(file, fit));
    const filesById = new Map<string, ContentFile>();
    const report: Report = (files, progress) => {
      if (!isWanted) return;
      // Keyed by version, so a file that is reported twice appears once and keeps its first
      // position.
      for (const file of fitting(files)) filesById.set(file.versionId, file);
      setState({ files: [...filesById.values()], isLoading: true, ...progress });
    };
    // Removes the files of the previous project or requirements before the new ones arrive.
    setState({ files: [], isLoading: true });
    READERS[source](id, fit, report).then(
      (files) => isWanted && setState({ files: fitting(files), isLoading: false }),
      (problem) => {
        // If two pages arrived before the failure, their fitting files stay. If no fitting file
        // was collected, the latest files known from the search are used, filtered in the same
        // way.
        const files = filesById.size > 0 ? [...filesById.values()] : fitting(latestFiles ?? []);
        if (isWanted) setState({ files, isLoading: false, problem });
      },
    );
    return () => {
      isWanted = false;
    };
  }, [source, id, gameVersion, isExact, loader]);

  return state;
}
