import { FailureError } from '#node/failure';
import { normalizeDir } from '#node/folders/journal';
import type { Step } from '#node/steps';
import type {
  CompactWizardRequest,
  WizardCreationPipelineResult,
} from '#shared/types/contract/servers/creation';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { Result } from '#shared/types/result';
import { application } from '../../../application';
import { sendToRenderer } from '../../app/broadcast';
import { holdCurseForgeFiles } from '../../content/curseforge';
import { getServerRecord, readServerList } from '../list';
import { isServerActive, stopExistingServer } from '../running';
import type { Creation } from './creation-steps';
import { newServerRecord } from './new-server';
import { runWizardCreationPipeline } from './pipeline';
import { CreationProgress } from './progress';

type Outcome = Result<WizardCreationPipelineResult>;

interface RunningCreation {
  readonly request: CompactWizardRequest;
  readonly folder: string;
  readonly progress: CreationProgress;
  readonly cancellation: AbortController;
  readonly outcome: Promise<Outcome>;
}

/** The running creations by server id. */
const running = new Map<string, RunningCreation>();

/** Announces running creations to a reloaded page, which then requests each again and receives its progress. */
export function broadcastRunningCreations(): void {
  for (const { request, progress } of running.values()) {
    if (!progress.goesOn) continue;
    sendToRenderer(IPC_CHANNELS.WIZARD_CREATION_UI_UPDATE, { kind: 'running', ...request });
  }
}

/** Creates a server. A second request for the same server shares the running creation. */
export function createServer(
  request: CompactWizardRequest,
  workflow: readonly Step<Creation>[],
): Promise<Outcome> {
  const { serverId, config, tunnelSelection, stripLauncherScriptsForLoaderInstall } = request;
  if (application.isQuiting) throw new FailureError('appClosing', { app: application.name });
  const known = running.get(serverId);
  if (known?.progress.goesOn) {
    known.progress.resend();
    return known.outcome;
  }
  // A new attempt may begin while the failed one is still being undone.
  const earlier = known?.outcome;
  running.delete(serverId);
  const begunFolders = Array.from(running.values(), ({ folder }) => folder);
  const cancellation = new AbortController();
  const { signal } = cancellation;
  const progress = new CreationProgress(serverId, signal);
  // Keeps the downloaded files, which closing another wizard would delete.
  const release = holdCurseForgeFiles();
  const create = async () => {
    await earlier?.catch(() => {});
    if (await getServerRecord(serverId)) throw new Error(`There is a server ${serverId} already`);
    const creation: Creation = {
      config,
      begunFolders,
      tunnelSelection: tunnelSelection ?? undefined,
      stripLauncherScriptsForLoaderInstall,
      progress,
      signal,
      server: await newServerRecord(serverId, config, await readServerList()),
      hasFolder: false,
      hasFetchedJava: false,
      port: 0,
    };
    return runWizardCreationPipeline(creation, workflow, signal);
  };
  const creation: RunningCreation = {
    request,
    folder: normalizeDir(config.serverDirectory),
    progress,
    cancellation,
    outcome: create().finally(() => {
      release();
      if (running.get(serverId) === creation) running.delete(serverId);
    }),
  };
  running.set(serverId, creation);
  return creation.outcome;
}

/**
 * Cancels a creation and resolves after its cleanup. A server that is already in the list stays, because players may
 * have joined it.
 */
export async function cancelCreation(serverId: string): Promise<void> {
  const creation = running.get(serverId);
  creation?.cancellation.abort();
  await creation?.outcome.catch(() => {});
  if (isServerActive(serverId) && !(await getServerRecord(serverId))) {
    await stopExistingServer(serverId, { waitForFullState: true });
  }
}

/** Cancels all creations when the application quits. */
export async function endCreations(): Promise<void> {
  const creations = [...running.values()];
  for (const { cancellation } of creations) cancellation.abort();
  await Promise.allSettled(creations.map(({ outcome }) => outcome));
}
