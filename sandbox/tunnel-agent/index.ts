import { resolve } from 'node:path';

/**
 * Leads the application to the stand-in agent in place of the real one. Tests and tools, which may be built to any
 * place, run in the project's folder.
 */
export const TUNNEL_AGENT = { VEZORIVARIVE_TUNNEL_AGENT: resolve('sandbox/tunnel-agent/playit') };
