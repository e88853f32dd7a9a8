export { registerJobRoutes } from './routes';
