import { resolve } from 'node:path';

/**
 * Environment of an application that uses the stand-in agent. The path is relative to the project folder, because
 * tests and tools are built elsewhere but run there.
 */
export const TUNNEL_AGENT = { VEZORIVARIVE_TUNNEL_AGENT: resolve('sandbox/tunnel-agent/playit') };
