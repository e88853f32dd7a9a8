import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { rm } from 'node:fs/promises';
import { STATUS_CODES } from 'node:http';
import { basename, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { type DownloadOptions, type DownloadProgress, download, HttpError } from '#node/http';
import { reliableRetry } from '#node/retry';
import { renameWithRetry } from '#node/safe-file';

/** Hears what is being done, in the words that the player reads. */
export type OnStage = (text: string) => void;

export type Digests = NonNullable<DownloadOptions['digests']>;

export interface FetchOptions {
  /** What the source says the file must have. */
  readonly digests?: Digests;
  readonly signal?: AbortSignal;
}

interface RequestOptions extends FetchOptions {
  /** What the failure says when the other side refuses. */
  readonly refusal: (status: number) => string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly onProgress?: (progress: DownloadProgress) => void;
  readonly retries?: number;
}

/**
 * Puts a whole and right file in its place, or leaves what is there. The request is repeated until an answer begins;
 * an answer that breaks off or turns out wrong is the caller's to repeat.
 */
export async function fetchFile(
  url: string,
  file: string,
  { retries = 4, refusal, onProgress, ...options }: RequestOptions,
): Promise<void> {
  const partial = `${file}.partial`;
  const ask = async (): Promise<{ readonly failure?: unknown }> => {
    let hasBegun = false;
    const tell = (progress: DownloadProgress) => {
      hasBegun = true;
      onProgress?.(progress);
    };
    try {
      await download(url, partial, { ...options, onProgress: tell });
      return {};
    } catch (error) {
      if (!hasBegun) throw error;
      return { failure: error };
    }
  };
  try {
    const { failure } = await reliableRetry(ask, { maxRetries: retries, signal: options.signal });
    if (failure) throw failure;
    throwIfAborted(options.signal);
    await renameWithRetry(partial, file); // a jar that somebody runs stays busy for long
  } catch (error) {
    throw error instanceof HttpError ? new Error(refusal(error.status), { cause: error }) : error;
  } finally {
    await rm(partial, { force: true }).catch(() => {});
  }
}

const BLOCK = 256 * 1024;
const MEGABYTE = 1024 * 1024;

/** Tells how far a download is: each new percent or, while nobody says how long the file is, each further block. */
export function progressTexts(prefix: string, onStage: OnStage): (progress: DownloadProgress) => void {
  let told: number | undefined;
  return ({ received, total }) => {
    const step = total ? Math.min(100, Math.round((received / total) * 100)) : Math.floor(received / BLOCK);
    if (step === told) return;
    told = step;
    onStage(total ? `${prefix} ${step}%` : `${prefix} (${(received / MEGABYTE).toFixed(1)} MB)`);
  };
}

const ATTEMPTS = 3;

/**
 * Fetches a jar that a server cannot do without: three attempts, a second and then two apart, unless another one is of
 * no use. `prefix` begins the progress texts, `failure` the text of a failure.
 */
export async function downloadJar(
  url: string,
  file: string,
  failure: string,
  {
    onStage,
    prefix = '',
    ...options
  }: FetchOptions & { readonly onStage?: OnStage; readonly prefix?: string },
): Promise<void> {
  let attempts = 0;
  const attempt = () => {
    attempts += 1;
    return fetchFile(url, file, {
      ...options,
      refusal: (status) => `HTTP ${status}`,
      onProgress: onStage && progressTexts(prefix, onStage),
    });
  };
  try {
    await reliableRetry(attempt, {
      maxRetries: ATTEMPTS - 1,
      initialDelayMs: 1000,
      backoffStrategy: 'steady',
      jitterRatio: 0,
      disableDefaultHealthCheck: true, // every request asks for itself
      signal: options.signal,
    });
  } catch (error) {
    throwIfAborted(options.signal);
    const after = attempts > 1 ? ` after ${attempts} attempts` : '';
    throw new Error(`${failure}${after}: ${messageOf(error)}`, { cause: error });
  }
}

/** Fetches one file of an installation. A refusal fails with its bare status. */
export async function downloadWithProgress(
  url: string,
  file: string,
  label: string,
  onStage: OnStage,
  options: FetchOptions = {},
): Promise<void> {
  const prefix = `Downloading ${label}`;
  onStage(`${prefix} 0%`);
  await fetchFile(url, file, { ...options, refusal: String, onProgress: progressTexts(prefix, onStage) });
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
  options: FetchOptions = {},
): Promise<string> {
  const fileName = basename(name.replaceAll('\\', '/'));
  if (['', '.', '..'].includes(fileName)) throw new Error(`${JSON.stringify(name)} is not a file name`);
  const path = join(folder, fileName);
  const progress = progressTexts(`Downloading ${fileName}`, onStage);
  onStage(`Downloading: ${fileName}`);
  await fetchFile(url, path, {
    ...options,
    refusal: (status) => `HTTP ${status} downloading ${fileName}`,
    headers: BROWSER_HEADERS,
    retries: 3,
    onProgress(state) {
      if (state.received === 0) throw new Error(`Empty response body downloading ${fileName}`);
      progress(state);
    },
  });
  onStage(`Downloaded: ${fileName}`);
  return path;
}

/** Fetches a file for which the caller has further addresses: it is asked for once and without a word. */
export async function downloadFileStreaming(
  url: string,
  file: string,
  options: FetchOptions = {},
): Promise<void> {
  const address = url.split('?', 1)[0]; // keys stand in the query
  await fetchFile(url, file, {
    ...options,
    refusal: (status) => `Failed to download ${address}: ${status} ${STATUS_CODES[status] ?? ''}`.trimEnd(),
    retries: 0,
  });
}

/** Whether a file is there already and is the right one. False when nothing tells what is right. */
export async function isInPlace(file: string, digests: Digests): Promise<boolean> {
  const [algorithm, digest] = Object.entries(digests).find(([, value]) => value) ?? [];
  if (!algorithm || !digest) return false;
  const hash = createHash(algorithm);
  try {
    await pipeline(createReadStream(file), hash);
  } catch {
    return false;
  }
  return hash.digest('hex') === digest.toLowerCase();
}
