import { updateServerInList } from '../../servers/list';
import {
  batchTimeOf,
  type IsSharedFile,
  MULTIHOST_NEVER_UPLOADED_SENTINEL,
  type WorldNoteFile,
} from '../world-files';

/** The copy of a shared world on this computer. */
export interface SharedWorld {
  /** The id of the local server record. */
  readonly serverId: string;
  readonly cloudServerId: string;
  readonly folder: string;
  readonly isSharedFile: IsSharedFile;
  readonly note: WorldNoteFile;
}

/** Copies the version from the note, which is authoritative, to the server record. Safe to repeat after an interruption. */
export async function copyVersionToRecord({
  serverId,
  note,
}: Pick<SharedWorld, 'serverId' | 'note'>): Promise<void> {
  const { version } = await note.read();
  const lastUploaded = version === undefined ? MULTIHOST_NEVER_UPLOADED_SENTINEL : batchTimeOf(version);
  await updateServerInList(serverId, (server) => ({ ...server, lastUploaded }));
}
