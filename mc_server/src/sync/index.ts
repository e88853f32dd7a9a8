export { registerSyncRoute } from './routes';
