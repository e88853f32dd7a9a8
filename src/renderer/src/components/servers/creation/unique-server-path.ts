import { toServerFolderName } from '#shared/rules/server-names';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../../lib/host';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';

const MAX_NUMBER = 1000;

/** The last part of a Windows or POSIX path. */
export const folderNameOf = (path: string): string => path.split(/[/\\]/).filter(Boolean).at(-1) ?? '';

/** The wanted name, or the first numbered one that is free. Letter case is ignored. */
function freeName(baseName: string, taken: readonly string[]): string {
  const names = new Set(taken.map((name) => name.toLowerCase()));
  for (let number = 0; number <= MAX_NUMBER; number++) {
    const name = number === 0 ? baseName : `${baseName}_${number}`;
    if (!names.has(name.toLowerCase())) return name;
  }
  throw new Error(`All numbers after ${baseName} are taken`);
}

/**
 * A free folder for a new server inside `baseDirectory`: it neither exists nor belongs to a creation in
 * progress.
 */
export async function generateUniqueServerPath(
  baseDirectory: string,
  name: string,
  /** Further names to avoid. */
  alsoTaken: readonly string[] = [],
): Promise<{ readonly fullPath: string; readonly uniqueName: string }> {
  const { ipc } = host();
  const existing = await ipc.invoke(IPC_CHANNELS.GET_EXISTING_SERVERS, baseDirectory);
  const installing = useServerStartupStore.getState().getInstallingServers();
  const begun = installing.map(({ savedConfigSnapshot }) =>
    folderNameOf(savedConfigSnapshot.serverDirectory),
  );
  const uniqueName = freeName(toServerFolderName(name), [...existing, ...begun, ...alsoTaken]);
  return { fullPath: await ipc.invoke(IPC_CHANNELS.JOIN_PATH, baseDirectory, uniqueName), uniqueName };
}
