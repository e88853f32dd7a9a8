import { killIfExitHangs } from '#node/exit';
import { runSteps, type Step } from '#node/steps';
import { application } from '../application';
import type { Host, QuitReason } from '../lifecycle/host';
import { currentMainWindow } from '../lifecycle/main-window';
import { analyticsService } from '../services/app/analytics';
import { engagementService } from '../services/app/engagement';
import { errorRingBufferService } from '../services/app/failures';
import { shutdownDiscordRPC } from '../services/app/presence';
import { installPreparedUpdate } from '../services/app/updates';
import { endLaunchPreparation } from '../services/game/launch';
import { stopTunnelAgent } from '../services/network/agent';
import { closeExposures } from '../services/network/exposure';
import { waitForClosedTunnels } from '../services/network/tunnels';
import { endPresence } from '../services/online/account';
import { publishServers } from '../services/online/server-rows';
import { hasPendingTransfers, waitForUploads } from '../services/online/shared-worlds';
import { stopAllMcServers } from '../services/servers/control-service';
import { endCreations } from '../services/servers/creation';
import { isFolderWorkUnderWay, untilFolderWorkEnds } from '../services/servers/list';
import { stopAllServers } from '../services/servers/running';

interface Quit extends Host {
  readonly reason: QuitReason;
  /** Aborted when the user asks to quit a second time: from then on, no step waits for outside services. */
  readonly secondRequest: AbortSignal;
}

/** When the system shuts down, only the worlds are saved; the next start does the rest. */
const skipFor: readonly QuitReason[] = ['system'];

/** Runs several steps at the same time. The workflow continues when all of them have ended. */
const inParallel = (name: string, ...steps: readonly Step<Quit>[]): Step<Quit> => ({
  name,
  run: (context) =>
    Promise.all(steps.map((step) => runSteps('Quit', [step], { context, reason: context.reason }))),
});

/** Stops waiting for a step when the user asks to quit a second time. */
const endsOnSecondRequest = (step: Step<Quit>): Step<Quit> => ({
  ...step,
  run: (context, signal, msLeft) =>
    Promise.race([
      step.run(context, signal, msLeft),
      new Promise<void>((resolve) => {
        if (context.secondRequest.aborted) resolve();
        else context.secondRequest.addEventListener('abort', () => resolve(), { once: true });
      }),
    ]),
});

export const quitSteps: readonly Step<Quit>[] = [
  inParallel(
    'end games and creations',
    { name: 'save worlds and stop servers', run: stopAllServers, limitMs: 310_000 },
    endsOnSecondRequest({ name: 'end unfinished creations', run: endCreations, limitMs: 20_000, skipFor }),
    // Runs at the same time, so that waiting for worlds does not count as use of the window.
    {
      name: 'finish usage statistics',
      run: ({ reason }) => engagementService.finalizeForQuit(reason === 'system' ? 'shutdown' : 'quit'),
      limitMs: 1000,
    },
  ),
  endsOnSecondRequest({
    name: 'finish uploads and backups',
    run: finishWork,
    after: ['end games and creations'],
    limitMs: 60 * 60_000, // usually ends earlier, unless an upload still makes progress
    skipFor,
  }),
  endsOnSecondRequest({
    name: 'publish offline state',
    run: () => Promise.all([waitForClosedTunnels(), closeExposures(), publishServers(), endPresence()]),
    after: ['end games and creations'],
    limitMs: 5000,
    skipFor,
  }),
  { name: 'disconnect Discord', run: shutdownDiscordRPC, limitMs: 1000, skipFor },
  // Players can continue a running game. Only a launcher that is still preparing one is ended, after two seconds by
  // force.
  { name: 'cancel launch preparation', run: endLaunchPreparation, limitMs: 5000, skipFor },
  // Ends after the games are saved, because players are connected through it.
  {
    name: 'stop tunnel agent',
    run: stopTunnelAgent,
    after: ['end games and creations'],
    limitMs: 3000,
    skipFor,
  },
  {
    name: 'stop control services',
    run: stopAllMcServers,
    after: ['end games and creations'],
    limitMs: 10_000,
    skipFor,
  },
  // Also sends the remaining events of the session.
  endsOnSecondRequest({
    name: 'send analytics',
    run: () => analyticsService.shutdown(),
    limitMs: 3000,
    skipFor,
  }),
  { name: 'save failure log', run: () => errorRingBufferService.flush(), limitMs: 3000, skipFor },
  { name: 'close window', run: () => currentMainWindow()?.destroy(), limitMs: 6000, skipFor },
  { name: 'close desktop integration', run: ({ desktop }) => desktop.close(), limitMs: 5000, skipFor },
  // Runs after all file access, so that a new start of the application finds no file in use.
  { name: 'release instance lock', run: ({ lock }) => lock.release(), limitMs: 5000 },
  // Runs last, because the new version takes the lock as soon as it starts.
  {
    name: 'install new version',
    run: installPreparedUpdate,
    after: ['release instance lock'],
    limitMs: 30_000,
    skipFor,
  },
];

/** Shows the window, so that a user who quits from the tray sees the wait and can skip it. */
async function finishWork({ secondRequest }: Quit): Promise<void> {
  const folderWork = isFolderWorkUnderWay() ? untilFolderWorkEnds() : undefined;
  if ((hasPendingTransfers() || folderWork) && !secondRequest.aborted) {
    currentMainWindow()
      ?.show()
      .catch((error) => console.error('[Window] Could not show the window:', error));
  }
  await waitForUploads('Closing App', secondRequest, undefined, folderWork);
}

const secondRequest = new AbortController();

/**
 * Ends the application. All requests to quit (tray, window, signal, dialog) use this function, and the workflow runs
 * once. A second request shortens the waits.
 */
export async function quit(host: Host, reason: QuitReason = 'user'): Promise<void> {
  if (application.isQuiting) return secondRequest.abort();
  application.isQuiting = true;
  await runSteps('Quit', quitSteps, {
    context: { ...host, reason, secondRequest: secondRequest.signal },
    reason,
  });
  killIfExitHangs();
  process.exit(0);
}
