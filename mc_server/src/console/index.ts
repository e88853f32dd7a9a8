export { readLines } from './lines';
export { attachPromptAutoAnswer } from './prompts';
export { answerCommand, registerConsoleRoutes } from './routes';
export {
  addLine,
  broadcastEvent,
  clearBuffer,
  connectGameInput,
  getBuffer,
  getGameVersion,
  getOnlinePlayers,
  setContentComplete,
  subscribe,
} from './stream';
