export { registerSyncRoute } from './routes';
export type { SyncConfigRequest, SyncConfigResult, SyncFailure } from './sync-config';
