export type { ConsoleEntry, ConsoleLineEvent, ServerStatus, ServerStatusEvent } from './events';
export { readLines } from './lines';
export { attachPromptAutoAnswer } from './prompts';
export { answerCommand, registerConsoleRoutes } from './routes';
export {
  addLine,
  broadcastEvent,
  clearBuffer,
  connectGameInput,
  getBuffer,
  getOnlinePlayers,
  setContentComplete,
  subscribe,
} from './stream';
