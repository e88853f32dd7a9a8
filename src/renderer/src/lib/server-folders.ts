import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { RequestAnswer } from '#shared/types/core/ipc-contract';
import { host } from './host';

type Verdict = RequestAnswer<typeof IPC_CHANNELS.VALIDATE_SERVER_DIRECTORY_PATH>;

/** Asks the host whether servers and their backups may be kept in a folder. */
export const validateServerDirectoryPath = (path: string): Promise<Verdict> =>
  host().ipc.invoke(IPC_CHANNELS.VALIDATE_SERVER_DIRECTORY_PATH, path);

const TITLES = {
  server: 'Invalid Server Location',
  backup: 'Invalid Backup Location',
  default: 'Invalid default directory',
} as const;

function reasonOf(label: string): string {
  if (!label) return 'This folder cannot be used for stored data here.';
  if (/spaces/i.test(label)) return `${label}. Please choose a path without spaces in any folder name.`;
  return `Blocked: ${label}. Choose a folder outside system, Documents, cloud-synced paths, and app install locations.`;
}

/** Tells the user why a folder was refused; true when it was not. */
export function toastIfDirectoryBlocked(verdict: Verdict, kind: keyof typeof TITLES): boolean {
  if (!verdict.ok) toast.error(TITLES[kind], { description: reasonOf(verdict.label), duration: 6000 });
  return verdict.ok;
}
