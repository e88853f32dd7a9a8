import { HttpError, requestJson } from '#node/http';
import { reliableRetry } from '#node/retry';
import { services } from '#node/services';

/** What the catalogue says may lack anything. */
interface ModrinthFile {
  readonly url?: string;
  readonly filename?: string;
  readonly primary?: boolean;
  readonly hashes?: { readonly sha512?: string };
}

export interface ModrinthVersion {
  readonly id?: string;
  readonly files?: readonly ModrinthFile[];
}

const isGone = (error: unknown) =>
  error instanceof Error && error.cause instanceof HttpError && error.cause.status === 404;

/** Asks Modrinth; `path` begins behind the version of its interface. `refusal` words the failure of a status. */
export function askModrinth(
  path: string,
  refusal: (status: number) => string,
  signal?: AbortSignal,
): Promise<unknown> {
  const ask = async () => {
    try {
      return await requestJson(`${services().modrinth}/v2/${path}`, {
        headers: { 'user-agent': 'Mozilla/5.0 (compatible; VezorIvarive/1.0)' },
        signal,
      });
    } catch (error) {
      throw error instanceof HttpError ? new Error(refusal(error.status), { cause: error }) : error;
    }
  };
  return reliableRetry(ask, { maxRetries: 3, signal, shouldRetry: (error) => !isGone(error) });
}

/** One version of a project, with its files. */
export const fetchModrinthVersion = (
  versionId: string,
  refusal: (status: number) => string,
  signal?: AbortSignal,
) => askModrinth(`version/${encodeURIComponent(versionId)}`, refusal, signal) as Promise<ModrinthVersion>;

/** The jar of a version, or nothing when there is none. */
export async function fetchModrinthPrimaryJar(
  versionId: string,
  signal?: AbortSignal,
): Promise<{ readonly fileUrl: string; readonly fileName: string; readonly sha512?: string } | undefined> {
  if (versionId.trim() === '') return undefined;
  const { files = [] } = await fetchModrinthVersion(versionId, String, signal).catch((error) => {
    if (isGone(error)) return {} as ModrinthVersion;
    throw error;
  });
  const jars = files.filter(({ filename }) => filename?.toLowerCase().endsWith('.jar'));
  const jar = jars.find(({ primary }) => primary) ?? jars[0];
  if (!jar?.url || !jar.filename) return undefined;
  return { fileUrl: jar.url, fileName: jar.filename, sha512: jar.hashes?.sha512 };
}
