export { prepareMrpack } from './prepareMrpack';
export { registerModpackRoutes } from './routes';
