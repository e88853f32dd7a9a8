export { registerPlayerRoutes } from './routes';
