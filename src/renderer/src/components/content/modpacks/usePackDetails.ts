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

async function detailsOf(found: ProjectDetails): Promise<ProjectDetails> {
  // CurseForge's search results already contain all details.
  if (found.project.source === 'curseforge') return found;
  const answer = await host().modrinthProjectDetails({ projectIdOrSlug: found.project.id });
  if (!answer.success) throw answer;
  return detailsOfModrinth(answer.data);
}

/** The details and versions of a modpack from the search results. */
export function usePackDetails(found: ProjectDetails) {
  const [attempt, retry] = useReducer((count: number) => count + 1, 0);
  const details = useLoaded(() => detailsOf(found), attempt);
  const versions = useLoaded<readonly PackVersion[]>(() => loadPackVersions(found.project), attempt);
  return { details, versions, retry };
}
