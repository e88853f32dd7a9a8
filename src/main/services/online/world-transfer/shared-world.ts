import { updateServerInList } from '../../servers/list';
import {
  batchTimeOf,
  type IsShared,
  MULTIHOST_NEVER_UPLOADED_SENTINEL,
  type WorldNoteFile,
} from '../world-files';

/** The copy of a shared world on this computer. */
export interface SharedWorld {
  /** Of the local record. */
  readonly serverId: string;
  readonly cloudServerId: string;
  readonly folder: string;
  readonly isShared: IsShared;
  readonly note: WorldNoteFile;
}

/** The record shows which version this copy is. The note decides: whatever interrupts this, it can be done again. */
export async function showVersion({ serverId, note }: Pick<SharedWorld, 'serverId' | 'note'>): Promise<void> {
  const { version } = await note.read();
  const lastUploaded = version === undefined ? MULTIHOST_NEVER_UPLOADED_SENTINEL : batchTimeOf(version);
  await updateServerInList(serverId, (server) => ({ ...server, lastUploaded }));
}
