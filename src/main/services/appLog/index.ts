/*
 * Creates the shared console logger from the user data folder and a redacting function.
 */
import { application } from '../../application';
import { redactText } from '../failures';
import { AppConsoleLogger } from './consoleLogger';

export { cleanupOldLogs } from './cleanup';

export const appConsoleLogger = new AppConsoleLogger(application.userDataDir, redactText);
