/*
 * Loads the details and the version list of one modpack side by side, each with its own state, so
 * a failure of one leaves the other usable. Both loads depend on one attempt counter; retry raises
 * it, which clears both states and starts both loads again.
 */
import { useEffect, useReducer, useState } from 'react';
import { host } from '../../../lib/host';
import { detailsOfModrinth, type ProjectDetails } from '../shared/project-details';
import { loadPackVersions, type PackVersion } from './pack-versions';

/** Both are undefined while loading. */
interface Loaded<Value> {
  readonly value?: Value;
  readonly problem?: unknown;
}

function useLoaded<Value>(load: () => Promise<Value>, attempt: number): Loaded<Value> {
  const [loaded, setLoaded] = useState<Loaded<Value>>({});
  // biome-ignore lint/correctness/useExhaustiveDependencies: each instance shows one modpack.
  useEffect(() => {
    // The cleanup clears this flag, so an answer that arrives after a retry or an unmount is
    // dropped instead of overwriting newer state.
    let isWanted = true;
    setLoaded({});
    load().then(
      (value) => isWanted && setLoaded({ value }),
      (problem: unknown) => isWanted && setLoaded({ problem }),
    );
    return () => {
      isWanted = false;
    };
  }, [attempt]);
  return loaded;
}

async function detailsOf(searchResult: ProjectDetails): Promise<ProjectDetails> {
  // CurseForge's search results already contain all details.
  if (searchResult.project.source === 'curseforge') return searchResult;
  const answer = await host().modrinthProjectDetails({ projectIdOrSlug: searchResult.project.id });
  // The whole unsuccessful answer is thrown, so useLoaded stores it as the problem.
  if (!answer.success) throw answer;
  return detailsOfModrinth(answer.data);
}

/** The details and versions of a modpack from the search results. */
export function usePackDetails(searchResult: ProjectDetails) {
  const [attempt, retry] = useReducer((count: number) => count + 1, 0);
  const details = useLoaded(() => detailsOf(searchResult), attempt);
  const versions = useLoaded<readonly PackVersion[]>(() => loadPackVersions(searchResult.project), attempt);
  return { details, versions, retry };
}
