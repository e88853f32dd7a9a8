export { registerBackupRoutes } from './routes';
