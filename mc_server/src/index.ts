import { killIfExitHangs } from '#node/exit';
import { reserveFolders } from '#node/paths';
import { startIdleWatchdog } from './activity';
import { buildApp } from './app';
import { config, configure, readConfiguration } from './configuration';
import { isServerRunning, reportOrphanedState } from './game';
import { logError } from './log';
import { endAllWork } from './shutdown';

const configuration = readConfiguration(process.argv.slice(2), process.env);
delete process.env.MC_SERVER_TOKEN; // the game and its plugins inherit the environment
if (configuration.serverDir === '') {
  console.error('mc_server: --dir argument is required');
  process.exit(1);
}
configure(configuration);
reserveFolders((folder) => folder === configuration.serverDir);

const app = await buildApp();
let isShuttingDown = false;

async function shutdownService(reason: string): Promise<void> {
  if (isShuttingDown) return;
  isShuttingDown = true;
  console.log(`[mc_server] Received ${reason}, shutting down`);
  await endAllWork();
  const exit = (code: number) => {
    killIfExitHangs();
    process.exit(code);
  };
  // Open connections that do not respond must not delay the end.
  setTimeout(() => exit(0), 2000);
  try {
    await app.close();
    exit(0);
  } catch (error) {
    console.error('[mc_server] The shutdown failed:', error);
    exit(1);
  }
}

for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) {
  process.on(signal, () => shutdownService(signal));
}
// The host may have ended while players are still on the server.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
process.on('uncaughtException', (error) => {
  logError('[mc_server] Unexpected failure:', error);
  // Our own error must not end a running game. Without a game, the host can start a new service.
  if (!isServerRunning()) process.exit(1);
});

try {
  await app.listen({ port: config().port, host: config().host });
  await reportOrphanedState();
  startIdleWatchdog(isServerRunning, () => {
    console.log('[mc_server] Idle timeout reached — shutting down');
    void shutdownService('idle-timeout');
  });
  const address = app.server.address();
  const port = typeof address === 'object' && address ? address.port : config().port;
  process.stdout.write(`${JSON.stringify({ ready: true, port })}\n`);
} catch (error) {
  app.log.error(error);
  process.exit(1);
}
