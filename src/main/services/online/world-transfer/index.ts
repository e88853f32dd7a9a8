/**
 * Shared worlds on their way into the cloud and out of it. What a transfer does with each file is decided in
 * `world-files`; who may begin one, and when, by those who call this.
 */
export { fetchCloudVersion, fetchCloudWorld } from './cloud-index';
export { type Downloaded, type DownloadOptions, downloadWorld } from './download';
export { sendEarlyNotes, tellPlayer } from './notes';
export {
  broadcastCloudTransferProgress,
  broadcastMultihostSetupProgress,
  onTransferProgress,
  resolveCloudTransferServerName,
} from './progress';
export type { OwnEvents } from './report';
export { settlePost } from './settle-post';
export { noteAndRestore } from './settle-restore';
export { type SharedWorld, showVersion } from './shared-world';
export { type Uploaded, type UploadOptions, uploadWorld } from './upload';
export { deleteBackup, refusalIn } from './web-api';
