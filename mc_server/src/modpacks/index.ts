export { prepareMrpack } from './prepare-mrpack';
export { registerModpackRoutes } from './routes';
