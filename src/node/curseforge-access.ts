import { HttpError } from './http';
import { services } from './services';

type Headers = Readonly<Record<string, string>>;

/** Returns the status of a failed request, also from the causes of an error. */
export function statusOf(error: unknown): number | undefined {
  if (error instanceof HttpError) return error.status;
  return error instanceof Error && error.cause !== undefined ? statusOf(error.cause) : undefined;
}

/**
 * Requests a file of CurseForge, whose hosts require a key. Without a valid key of our own, the product's web API
 * forwards the file.
 */
export async function askForCurseForgeFile<Answer>(
  fileId: number,
  address: string,
  ask: (url: string, headers?: Headers) => Promise<Answer>,
): Promise<Answer> {
  const { webApi, curseForgeFiles } = services();
  const { hosts, apiKey } = curseForgeFiles;
  const url = new URL(address);
  const isGuarded = hosts.includes(url.origin);
  if (isGuarded) url.pathname = url.pathname.replaceAll('+', '%2B'); // these hosts read a bare plus sign as a space
  try {
    return await ask(url.href, isGuarded && apiKey ? { 'x-api-key': apiKey } : undefined);
  } catch (error) {
    const isRefused = [401, 403].includes(statusOf(error) ?? 0);
    if (!isRefused || !isGuarded || webApi === '') throw error;
  }
  return ask(`${webApi}/api/curseforge/files/${fileId}/download`);
}
