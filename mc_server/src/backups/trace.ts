import { logDebug } from '../log';

/** Logs a step of a backup for support. */
export const trace = (step: string, details: object = {}): void =>
  logDebug(`[Backup][mc_server] ${step}`, details);
