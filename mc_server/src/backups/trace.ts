/*
 * Writes a debug line with the prefix shared by backup steps.
 */
import { logDebug } from '../log';

export const trace = (step: string, details: object = {}): void =>
  logDebug(`[Backup][mc_server] ${step}`, details);
