import { logDebug } from '../log';

/** A step of a backup, for whoever looks into what happened. */
export const trace = (step: string, details: object = {}): void =>
  logDebug(`[Backup][mc_server] ${step}`, details);
