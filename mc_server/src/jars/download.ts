import { basename, join } from 'node:path';
import { type Digests, type DownloadProgress, download } from '#node/download';
import { FailureError } from '#node/failure';
import { HttpError } from '#node/http';
import { checkJar } from '#node/jar-identity';
import { type OnStage, type Stage, stageOf } from '#shared/texts/stages';

export interface FetchOptions {
  /** What the source says the file must have. */
  readonly digests?: Digests;
  readonly size?: number;
  /** A jar or an archive of a server. What turns out to be something else does not take its place. */
  readonly isServerPart?: boolean;
  readonly signal?: AbortSignal;
}

interface RequestOptions extends FetchOptions {
  /** What the failure says when the other side refuses. */
  readonly refusal: (status: number) => string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly onProgress?: (progress: DownloadProgress) => void;
  readonly onTry?: (number: number) => void;
}

/** Ten times the largest server. */
const LARGEST_SERVER_PART = 512 * 1024 * 1024;

/** Some networks answer everything with the page on which one signs in. */
const refusePages = (url: string, file: string) => (path: string) =>
  checkJar(path).catch((cause) => {
    const values = { service: new URL(url).host, file: basename(file) };
    throw new FailureError('downloadIsOther', values, { cause });
  });

/** Puts a whole and right file in its place, or leaves what is there. */
export async function fetchFile(
  url: string,
  file: string,
  { refusal, isServerPart, ...options }: RequestOptions,
): Promise<void> {
  const isProven = Object.values(options.digests ?? {}).some(Boolean);
  try {
    await download(url, file, {
      ...options,
      ...(isServerPart && { maxBytes: options.size ?? LARGEST_SERVER_PART }),
      ...(isServerPart && !isProven && { check: refusePages(url, file) }),
    });
  } catch (error) {
    throw error instanceof HttpError ? new Error(refusal(error.status), { cause: error }) : error;
  }
}

const BLOCK = 256 * 1024;
const MEGABYTE = 1024 * 1024;

/** Tells how far a download is: each new percent or, while nobody says how long the file is, each further block. */
export function tellProgress(stage: Stage, onStage: OnStage): (progress: DownloadProgress) => void {
  let told: number | undefined;
  return ({ received, total }) => {
    const step = total ? Math.min(100, Math.round((received / total) * 100)) : Math.floor(received / BLOCK);
    if (step === told) return;
    told = step;
    onStage({ ...stage, progress: total ? { percent: step } : { megabytes: received / MEGABYTE } });
  };
}

/** Fetches one file of an installation. A refusal fails with its bare status. */
export async function downloadWithProgress(
  url: string,
  file: string,
  stage: Stage,
  onStage: OnStage,
  options: FetchOptions = {},
): Promise<void> {
  onStage({ ...stage, progress: { percent: 0 } });
  await fetchFile(url, file, { ...options, refusal: String, onProgress: tellProgress(stage, onStage) });
}

/** Some hosts of mods answer only what looks like a browser. */
const BROWSER_HEADERS = {
  'user-agent': 'Mozilla/5.0 (compatible; VezorIvarive/1.0)',
  accept: 'application/octet-stream,*/*',
};

/** Fetches a file into a folder and answers its path. An older file of that name stays until the new one is whole. */
export async function downloadToFolder(
  url: string,
  name: string,
  folder: string,
  onStage: OnStage,
  { headers, ...options }: FetchOptions & { readonly headers?: Readonly<Record<string, string>> } = {},
): Promise<string> {
  const fileName = basename(name.replaceAll('\\', '/'));
  if (['', '.', '..'].includes(fileName)) throw new Error(`${JSON.stringify(name)} is not a file name`);
  const path = join(folder, fileName);
  const progress = tellProgress(stageOf('downloading', { name: fileName }), onStage);
  onStage(stageOf('downloadingFile', { name: fileName }));
  await fetchFile(url, path, {
    ...options,
    refusal: (status) => `HTTP ${status} downloading ${fileName}`,
    headers: { ...BROWSER_HEADERS, ...headers },
    onProgress(state) {
      if (state.received === 0) throw new Error(`Empty response body downloading ${fileName}`);
      progress(state);
    },
  });
  onStage(stageOf('downloadedFile', { name: fileName }));
  return path;
}
