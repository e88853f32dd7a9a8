import { runSteps, type Step } from '#node/steps';
import type { Failure } from '#shared/texts/failures';
import { stageOf } from '#shared/texts/stages';
import type { WizardCreationPipelineResult } from '#shared/types/contract/servers/creation';
import { type AppError, failure, type Result, success } from '#shared/types/result';
import { clearLogCacheForServer } from '../live';
import type { Creation } from './creation-steps';
import { explainPreparation, explainStart } from './explain';
import { wantsTunnels } from './tunnels';

/** The steps that the user sees. */
const SHOWN_STEPS = [stageOf('preparingFiles'), stageOf('startingMinecraft')];

/**
 * Runs the steps of a creation, and reports progress and failures to the window. A failure removes everything again.
 */
export async function runWizardCreationPipeline(
  creation: Creation,
  workflow: readonly Step<Creation>[],
  signal: AbortSignal,
): Promise<Result<WizardCreationPipelineResult>> {
  const { progress } = creation;
  const { id, name } = creation.server;
  let problem: AppError | undefined;
  let reported: readonly Failure[] = [];
  clearLogCacheForServer(id); // of an earlier attempt
  const hasTunnels = wantsTunnels(creation.config, creation.tunnelSelection);
  progress.begin([...SHOWN_STEPS, ...(hasTunnels ? [stageOf('settingUpTunnel')] : [])]);
  try {
    reported = await runSteps(`Creation of ${name}`, workflow, {
      context: creation,
      signal,
      // Reports the failure before the cleanup, so that the user can try again at once.
      async onAbort(thrown) {
        const cause = signal.aborted ? signal.reason : thrown; // an error after a cancellation is only its consequence
        const explain = progress.finishedSteps === 0 ? explainPreparation : explainStart;
        problem = await explain(creation, cause);
        progress.fail(problem);
      },
    });
  } catch (error) {
    if (problem) return failure(problem);
    throw error;
  }
  const { server, port, hasFetchedJava, warnings, tunnelFailure } = creation;
  return success({
    alignedListenPort: port,
    resolvedJavaPath: server.javaPath ?? '',
    javaDownloaded: hasFetchedJava,
    startedPid: server.pid,
    warnings: [...warnings, ...reported],
    tunnelFailure,
  });
}
