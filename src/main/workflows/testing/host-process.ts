import type { Step } from '#node/steps';
import type { StoredServer } from '#shared/types/server-record';
import { registerServerListHandlers, upsertServerInList } from '../../services/servers/list';
import * as live from '../../services/servers/live';
import * as running from '../../services/servers/running';
import { serverWorkflows } from '..';

/* A host without a window, in a process that a test can kill. It starts servers on request and reports the results. */

export interface StartRequest {
  readonly server: StoredServer;
  /** The start pauses after this step until the process is killed. */
  readonly holdAfter?: string;
}

export type HostReport =
  { readonly held: string } | { readonly started: string; readonly error?: string; readonly ms: number };

const report = (message: HostReport) => process.send?.(message);
const pausedSteps = new Map<string, string>();

const pauseAfter = (step: Step<running.Run>): readonly Step<running.Run>[] => [
  step,
  {
    name: `after ${step.name}`,
    run: ({ serverId }) => {
      if (pausedSteps.get(serverId) !== step.name) return;
      report({ held: serverId });
      return new Promise(() => {});
    },
  },
];

registerServerListHandlers({ ...live, ...running });
running.registerServerRunHandlers({
  workflows: { ...serverWorkflows, start: serverWorkflows.start.flatMap(pauseAfter) },
  mainWindow: () => undefined,
  desktop: { openPath: async () => {}, openLink: async () => {} },
});

process.on('message', async ({ server, holdAfter }: StartRequest) => {
  if (holdAfter) pausedSteps.set(server.id, holdAfter);
  await upsertServerInList(server);
  const startedAt = performance.now();
  const result = await running.startExistingServer(server.id);
  const error = result.success ? undefined : result.error;
  report({ started: server.id, error, ms: performance.now() - startedAt });
});
process.on('SIGTERM', async () => {
  await running.stopAllServers();
  process.exit(0);
});
// The parent process has ended.
process.on('disconnect', () => process.exit(1));
