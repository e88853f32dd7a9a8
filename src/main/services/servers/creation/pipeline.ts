import { type Step, walk } from '#node/steps';
import type { WizardCreationPipelineResult } from '#shared/types/contract/servers/creation';
import { type AppError, failure, type Result, success } from '#shared/types/result';
import { saveDefaultServerIcon } from '../icons';
import { clearLogCacheForServer, startWatchers } from '../live';
import { releaseListenPort, stopExistingServer } from '../running';
import {
  addToList,
  beginFolder,
  type Creation,
  chooseVersion,
  fillFolder,
  findJava,
  protectLog,
  startFirstTime,
  trackSuccess,
  writeSettings,
} from './creation-steps';
import { explainPreparation, explainStart } from './explain';
import { discardServerFolder } from './server-folder';

/** What the player sees as one step. */
interface Stage {
  readonly label: string;
  readonly steps: readonly Step[];
  /** Says why it failed. */
  readonly explain: (creation: Creation, cause: unknown) => AppError | Promise<AppError>;
}

/** The road of a new server. Where a step `ends` it by its failure, everything is taken back. */
const stagesOf = (creation: Creation): readonly Stage[] => [
  {
    label: 'Preparing server files',
    explain: explainPreparation,
    steps: [
      { name: 'folder', run: () => beginFolder(creation), onFailure: 'ends' },
      { name: 'game version', run: () => chooseVersion(creation), onFailure: 'ends' },
      { name: 'Java', run: () => findJava(creation), onFailure: 'ends' },
      { name: 'server files', run: () => fillFolder(creation), onFailure: 'ends' },
      { name: 'protection of the log', run: () => protectLog(creation), onFailure: 'ends' },
      { name: 'icon', run: () => saveDefaultServerIcon(creation.server.serverPath) },
    ],
  },
  {
    label: 'Starting Minecraft server',
    explain: explainStart,
    steps: [
      { name: 'settings', run: () => writeSettings(creation), onFailure: 'ends' },
      { name: 'first start', run: () => startFirstTime(creation), onFailure: 'ends' },
      { name: 'place in the list', run: () => addToList(creation), onFailure: 'ends' },
      { name: 'files to follow', run: () => startWatchers(creation.server.id) },
      { name: 'analytics', run: () => trackSuccess(creation) },
    ],
  },
];

/** Leaves nothing of a server that will not be. What was in the way of its folder is none of it. */
async function takeBack({ server, hasFolder }: Creation): Promise<void> {
  await stopExistingServer(server.id, { force: true, waitForFullState: true });
  releaseListenPort(server.id); // a server that has started keeps its port until it stops
  if (hasFolder) await discardServerFolder(server.serverPath);
}

/** Makes a server that runs and stands in the list, or nothing at all. The player can follow how it goes on. */
export async function runWizardCreationPipeline(
  creation: Creation,
): Promise<Result<WizardCreationPipelineResult>> {
  const { progress, signal } = creation;
  const { id, name } = creation.server;
  const stages = stagesOf(creation);
  clearLogCacheForServer(id); // of an earlier attempt
  progress.tell({ kind: 'layout', stepLabels: stages.map(({ label }) => label) });
  for (const [stepIndex, { steps, explain }] of stages.entries()) {
    try {
      await walk(`Creation of ${name}`, steps, { on: creation, signal });
    } catch (thrown) {
      const cause = signal.aborted ? signal.reason : thrown; // what a cancellation breaks is no failure
      const error = await explain(creation, cause);
      const errorMessage = error.userMessage ?? error.message;
      progress.tell({ kind: 'step_done', stepIndex, success: false, errorMessage });
      await takeBack(creation);
      return failure(error);
    }
    progress.tell({ kind: 'step_done', stepIndex, success: true });
  }
  const { server, port, hasFetchedJava } = creation;
  return success({
    alignedListenPort: port,
    resolvedJavaPath: server.javaPath ?? '',
    javaDownloaded: hasFetchedJava,
    startedPid: server.pid,
  });
}
