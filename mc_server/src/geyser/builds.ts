import { requestJson } from '#node/http';
import { reliableRetry } from '#node/retry';
import { services } from '#node/services';
import { type FetchOptions, fetchFile, type OnStage, progressTexts } from '../jars';
import { logWarn } from '../log';

export type Project = 'geyser' | 'floodgate';

/** What the download service says about the newest build of a project. */
export interface GeyserBuild {
  readonly version: string;
  readonly build: number;
  /** By platform. */
  readonly downloads?: Readonly<Record<string, { readonly sha256?: string } | undefined>>;
}

const newestOf = (project: Project) =>
  `${services().geyser}/projects/${project}/versions/latest/builds/latest`;

/** The newest build of a project, or nothing when nobody tells. */
export async function fetchLatestGeyserBuild(
  project: Project,
  signal?: AbortSignal,
): Promise<GeyserBuild | undefined> {
  const ask = () => requestJson(newestOf(project), { signal });
  try {
    return (await reliableRetry(ask, { signal })) as GeyserBuild | undefined;
  } catch (error) {
    if (signal?.aborted) throw error;
    logWarn(`[Geyser] The newest build of ${project} is unknown:`, error);
    return undefined;
  }
}

const LABELS: Readonly<Record<Project, string>> = { geyser: 'Geyser', floodgate: 'Floodgate' };

/** Puts the newest build for a platform into a file, which stays as it was until the new one is whole. */
export async function downloadGeyserFile(
  project: Project,
  platform: string,
  file: string,
  { onProgress = () => {}, ...options }: FetchOptions & { readonly onProgress?: OnStage } = {},
): Promise<void> {
  const prefix = `Downloading ${LABELS[project]}`;
  onProgress(`${prefix} 0%`);
  await fetchFile(`${newestOf(project)}/downloads/${platform}`, file, {
    ...options,
    refusal: (status) => `HTTP ${status}`,
    onProgress: progressTexts(prefix, onProgress),
  });
}
