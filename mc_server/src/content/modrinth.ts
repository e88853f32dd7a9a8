import { HttpError, requestJson } from '#node/http';
import { reliableRetry } from '#node/retry';
import { services } from '#node/services';

/** All fields are optional, because the catalogue may omit any of them. */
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

/** Sends a request to Modrinth; `path` follows the API version. `refusal` returns the text for a failed status. */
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

export const fetchModrinthVersion = (
  versionId: string,
  refusal: (status: number) => string,
  signal?: AbortSignal,
) => askModrinth(`version/${encodeURIComponent(versionId)}`, refusal, signal) as Promise<ModrinthVersion>;

/** The primary jar of a version, or undefined when the version has none. */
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
