/*
 * Creates the console logger from the user data folder and the redaction function, and re-exports
 * log cleanup.
 */
import { application } from '../../../application';
import { redactText } from '../redaction';
import { AppConsoleLogger } from './console-logger';

export { removeOldLogs, shortenTunnelLog } from './cleanup';

export const appConsoleLogger = new AppConsoleLogger(application.userDataDir, redactText);
