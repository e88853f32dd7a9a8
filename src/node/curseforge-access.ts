import { HttpError } from './http';
import { services } from './services';

type Headers = Readonly<Record<string, string>>;

/** Of a refusal, whoever has put it into words since. */
function statusOf(error: unknown): number | undefined {
  if (error instanceof HttpError) return error.status;
  return error instanceof Error && error.cause !== undefined ? statusOf(error.cause) : undefined;
}

/**
 * Asks for a file of CurseForge by its address. The file hosts answer only who has a key: one of our own, or that of the
 * product's web interface, which hands the files out.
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
  if (isGuarded) url.pathname = url.pathname.replaceAll('+', '%2B'); // a bare one stands for a blank there
  try {
    return await ask(url.href, isGuarded && apiKey ? { 'x-api-key': apiKey } : undefined);
  } catch (error) {
    const isRefused = [401, 403].includes(statusOf(error) ?? 0);
    if (!isRefused || !isGuarded || webApi === '') throw error;
  }
  return ask(`${webApi}/api/curseforge/files/${fileId}/download`);
}
