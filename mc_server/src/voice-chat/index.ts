export { registerVoiceChatRoutes } from './routes';
