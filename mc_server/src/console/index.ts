export { readLines } from './lines';
export { attachPromptAutoAnswer } from './prompts';
export { answerCommand, registerConsoleRoutes } from './routes';
export {
  addLine,
  addStage,
  broadcastEvent,
  clearBuffer,
  connectGameInput,
  getGameVersion,
  getOnlinePlayers,
  onBedrockPlayer,
  onLine,
  setContentComplete,
} from './stream';
