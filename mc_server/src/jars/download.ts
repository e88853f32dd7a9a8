import { basename, join } from 'node:path';
import { type Digests, type DownloadProgress, download } from '#node/download';
import { FailureError } from '#node/failure';
import { HttpError } from '#node/http';
import { checkJar } from '#node/jar-identity';
import { type OnStage, type Stage, stageOf } from '#shared/texts/stages';

export interface FetchOptions {
  /** The expected digests of the file. */
  readonly digests?: Digests;
  readonly size?: number;
  /** Whether the file is a jar or an archive of a server. Other content, such as a web page, is rejected. */
  readonly isServerPart?: boolean;
  readonly signal?: AbortSignal;
}

interface RequestOptions extends FetchOptions {
  /** Returns the error text for a failed status. */
  readonly refusal: (status: number) => string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly onProgress?: (progress: DownloadProgress) => void;
  readonly onTry?: (number: number) => void;
}

/** Ten times the size of the largest server. */
const LARGEST_SERVER_PART = 512 * 1024 * 1024;

/** Some networks answer every request with a sign-in page. */
const rejectWebPages = (url: string, file: string) => (path: string) =>
  checkJar(path).catch((cause) => {
    const values = { service: new URL(url).host, file: basename(file) };
    throw new FailureError('downloadIsOther', values, { cause });
  });

/** Downloads a file. The old file stays until the download is complete and verified. */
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
      ...(isServerPart && !isProven && { check: rejectWebPages(url, file) }),
    });
  } catch (error) {
    throw error instanceof HttpError ? new Error(refusal(error.status), { cause: error }) : error;
  }
}

const BLOCK = 256 * 1024;
const MEGABYTE = 1024 * 1024;

/** Reports the progress of a download: each new percent or, when the length is unknown, each further block. */
export function reportProgress(stage: Stage, onStage: OnStage): (progress: DownloadProgress) => void {
  let lastStep: number | undefined;
  return ({ received, total }) => {
    const step = total ? Math.min(100, Math.round((received / total) * 100)) : Math.floor(received / BLOCK);
    if (step === lastStep) return;
    lastStep = step;
    onStage({ ...stage, progress: total ? { percent: step } : { megabytes: received / MEGABYTE } });
  };
}

/** Downloads one file of an installation. A failed request throws only its status. */
export async function downloadWithProgress(
  url: string,
  file: string,
  stage: Stage,
  onStage: OnStage,
  options: FetchOptions = {},
): Promise<void> {
  onStage({ ...stage, progress: { percent: 0 } });
  await fetchFile(url, file, { ...options, refusal: String, onProgress: reportProgress(stage, onStage) });
}

/** Some hosts of mods answer only browsers. */
const BROWSER_HEADERS = {
  'user-agent': 'Mozilla/5.0 (compatible; VezorIvarive/1.0)',
  accept: 'application/octet-stream,*/*',
};

/**
 * Downloads a file into a folder and returns its path. An older file of that name stays until the new one is
 * complete.
 */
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
  const progress = reportProgress(stageOf('downloading', { name: fileName }), onStage);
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
