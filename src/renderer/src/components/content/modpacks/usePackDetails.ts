import { useEffect, useReducer, useState } from 'react';
import { host } from '../../../lib/host';
import { detailsOfModrinth, type ProjectDetails } from '../shared/project-details';
import { loadPackVersions, type PackVersion } from './pack-versions';

/** One of the two is missing while it is on its way. */
interface Loaded<Value> {
  readonly value?: Value;
  readonly problem?: unknown;
}

function useLoaded<Value>(load: () => Promise<Value>, attempt: number): Loaded<Value> {
  const [loaded, setLoaded] = useState<Loaded<Value>>({});
  // biome-ignore lint/correctness/useExhaustiveDependencies: the component stands for one pack as long as it lives.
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
  // A search of CurseForge tells everything.
  if (found.project.source === 'curseforge') return found;
  const answer = await host().modrinthProjectDetails({ projectIdOrSlug: found.project.id });
  if (!answer.success) throw answer;
  return detailsOfModrinth(answer.data);
}

/** What there is to know of a pack that a search has found. */
export function usePackDetails(found: ProjectDetails) {
  const [attempt, retry] = useReducer((count: number) => count + 1, 0);
  const details = useLoaded(() => detailsOf(found), attempt);
  const versions = useLoaded<readonly PackVersion[]>(() => loadPackVersions(found.project), attempt);
  return { details, versions, retry };
}
