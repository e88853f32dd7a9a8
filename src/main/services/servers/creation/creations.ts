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
import { isRendererOpen, sendToRenderer } from '../../app/broadcast';
import { holdCurseForgeFiles } from '../../content/curseforge';
import { getServerListSnapshot, getServerRecord, readServerList } from '../list';
import { isServerActive, stopExistingServer } from '../running';
import type { Creation } from './creation-steps';
import { newServerRecord } from './new-server';
import { runWizardCreationPipeline } from './pipeline';
import { CreationProgress } from './progress';

type Outcome = Result<WizardCreationPipelineResult>;

interface KnownCreation {
  readonly request: CompactWizardRequest;
  readonly folder: string;
  readonly progress: CreationProgress;
  readonly cancellation: AbortController;
  /** Allows the deletion of the downloaded files, which another attempt would need. */
  readonly releaseFiles: () => void;
  readonly outcome: Promise<Outcome>;
  /** "ready": the server is in the list. */
  state: 'running' | 'failed' | 'ready';
}

/**
 * By server id: running creations, failed ones that the user has not dealt with yet, and finished ones with a failure
 * that no page has shown yet.
 */
const creations = new Map<string, KnownCreation>();

/** Forgets an ended creation, because the user has dealt with its failure. */
function forgetCreation(serverId: string): void {
  creations.get(serverId)?.releaseFiles();
  creations.delete(serverId);
}

/** Announces the creations to a new page, which then follows each of them. */
export function broadcastCreations(): void {
  const listed = new Set(getServerListSnapshot().map(({ id }) => id));
  for (const [serverId, { request, state, cancellation }] of creations) {
    if (cancellation.signal.aborted) continue;
    if (state === 'ready' && !listed.has(serverId)) forgetCreation(serverId);
    else sendToRenderer(IPC_CHANNELS.WIZARD_CREATION_UI_UPDATE, { kind: 'known', ...request });
  }
}

/** Sends all progress of a creation again, and resolves with its end. */
export async function followCreation(serverId: string): Promise<Outcome> {
  const creation = creations.get(serverId);
  if (!creation) throw new FailureError('serverNotFound', { serverId });
  creation.progress.resend();
  if (creation.state === 'ready') forgetCreation(serverId);
  return creation.outcome;
}

/** Creates a server. A second request for the same server shares the running creation. */
export function createServer(
  request: CompactWizardRequest,
  workflow: readonly Step<Creation>[],
): Promise<Outcome> {
  const { serverId, config, tunnelSelection, stripLauncherScriptsForLoaderInstall } = request;
  if (application.isQuiting) throw new FailureError('appClosing', { app: application.name });
  const earlier = creations.get(serverId);
  if (earlier?.progress.goesOn && earlier.state !== 'failed') {
    earlier.progress.resend();
    return earlier.outcome;
  }
  const folder = normalizeDir(config.serverDirectory);
  const running = [...creations.values()].filter(({ state }) => state === 'running');
  // The user may try again while the failed attempt is still being undone.
  const undone = running.filter(
    (other) => other === earlier || (!other.progress.goesOn && other.folder === folder),
  );
  const begunFolders = running.filter((other) => !undone.includes(other)).map((other) => other.folder);
  const cancellation = new AbortController();
  const { signal } = cancellation;
  const progress = new CreationProgress(serverId, signal);
  const releaseFiles = holdCurseForgeFiles();
  forgetCreation(serverId);

  const create = async (): Promise<Outcome> => {
    await Promise.allSettled(undone.map(({ outcome }) => outcome));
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
      userJars: [],
      hasFetchedJava: false,
      port: 0,
      warnings: [],
    };
    return runWizardCreationPipeline(creation, workflow, signal);
  };
  const createAndNote = async (): Promise<Outcome> => {
    let end: Outcome | undefined;
    try {
      end = await create();
      return end;
    } finally {
      creation.state = end?.success ? 'ready' : 'failed';
      if (end?.success) releaseFiles();
      const isDone = signal.aborted || (end?.success && (!end.value.tunnelFailure || isRendererOpen()));
      if (isDone && creations.get(serverId) === creation) forgetCreation(serverId);
    }
  };
  const creation: KnownCreation = {
    ...{ request, folder, progress, cancellation, releaseFiles },
    state: 'running',
    outcome: createAndNote(),
  };
  creations.set(serverId, creation);
  return creation.outcome;
}

/**
 * Cancels a creation and resolves after its cleanup. A server that is already in the list stays, because players may
 * have joined it. Returns whether it does.
 */
export async function cancelCreation(serverId: string): Promise<boolean> {
  const creation = creations.get(serverId);
  creation?.cancellation.abort();
  await creation?.outcome.catch(() => {});
  if (creation && creations.get(serverId) === creation) forgetCreation(serverId);
  const isListed = (await getServerRecord(serverId)) !== undefined;
  if (isServerActive(serverId) && !isListed) await stopExistingServer(serverId, { waitForFullState: true });
  return isListed;
}

/** Cancels all creations when the application quits. */
export async function endCreations(): Promise<void> {
  const ending = [...creations.values()];
  for (const { cancellation } of ending) cancellation.abort();
  await Promise.allSettled(ending.map(({ outcome }) => outcome));
}
