import { askForCurseForgeFile } from '#node/curseforge-access';
import { HttpError, openAnswer, runRequest } from '#node/http';
import { createLimiter } from '#node/limiter';
import { reliableRetry } from '#node/retry';
import { type CfContentFile, type CfProjectType, fetchCfFiles } from '../catalogues';

/** A file to install through the control service. */
export interface WantedFile {
  readonly fileId: number;
  /** The name for the user. */
  readonly name: string;
  readonly type: CfProjectType;
  /** The address at the time of the choice, which may be outdated. */
  readonly address?: string;
}

interface SourceParts {
  /** Finds a file that is already on this computer. */
  readonly find: (fileId: number) => Promise<string | undefined>;
  /** Lets the user download a file. Throws if the user cancels. */
  readonly fetchByHand: (request: WantedFile, file: CfContentFile) => Promise<string>;
}

const TIMEOUT_MS = 15_000;

async function openOnce(url: string, headers?: Readonly<Record<string, string>>): Promise<void> {
  await runRequest(url, undefined, async (deadline) => {
    deadline.setLimit(TIMEOUT_MS);
    const { body } = await openAnswer(url, { headers }, deadline.signal);
    body.on('error', () => {}).destroy(); // the response header is enough
  });
}

const isRefusal = (error: unknown): boolean =>
  error instanceof HttpError && error.status >= 400 && error.status < 500 && error.status !== 429;

/** Whether an address provides the file. Throws if the service is unreachable, because the file may still exist. */
async function tryFetchOk(fileId: number, address: string): Promise<boolean> {
  try {
    await reliableRetry(() => askForCurseForgeFile(fileId, address, openOnce), {
      maxRetries: 1,
      shouldRetry: (error) => !isRefusal(error),
    });
    return true;
  } catch (error) {
    if (isRefusal(error)) return false;
    throw error;
  }
}

const isWebAddress = (address: string | undefined): address is string => /^https?:\/\//i.test(address ?? '');

/**
 * Finds a working address or a local path for each file. The user downloads files that require a browser, one after
 * another. Throws the error from `refusal` for the first file that CurseForge does not have.
 */
export async function findSources(
  files: readonly WantedFile[],
  refusal: (file: WantedFile) => Error,
  { find, fetchByHand }: SourceParts,
): Promise<readonly string[]> {
  const present = await Promise.all(files.map(({ fileId }) => find(fileId)));
  const others = files.filter((_, index) => present[index] === undefined);
  if (others.length === 0) return present as readonly string[];

  let outage: unknown;
  const records = await fetchCfFiles(others.map(({ fileId }) => fileId)).catch((error) => {
    outage = error;
    return undefined;
  });
  const limit = createLimiter(8);
  const open = await Promise.all(
    files.map(({ fileId, address }, index) =>
      limit(async () => {
        if (present[index]) return present[index];
        const addresses = new Set([address?.trim(), records?.get(fileId)?.url].filter(isWebAddress));
        for (const one of addresses) if (await tryFetchOk(fileId, one)) return one;
        return undefined;
      }),
    ),
  );

  const sources: string[] = [];
  for (const [index, file] of files.entries()) {
    const source = open[index] ?? (outage ? undefined : await byHand(file));
    if (!source) throw outage ?? refusal(file);
    sources.push(source);
  }
  return sources;

  /** Lets the user download a file; undefined if it no longer exists on CurseForge. */
  async function byHand(file: WantedFile): Promise<string | undefined> {
    const record = records?.get(file.fileId);
    return record && fetchByHand(file, record);
  }
}
