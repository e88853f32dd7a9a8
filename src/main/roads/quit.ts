import { spawn } from 'node:child_process';
import { type Step, walk } from '#node/steps';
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
import { exposuresClosed } from '../services/network/exposure';
import { tunnelsClosed } from '../services/network/tunnels';
import { endPresence } from '../services/online/account';
import { publishServers } from '../services/online/server-rows';
import { areWorldsMoving, worldsSettled } from '../services/online/shared-worlds';
import { stopAllMcServers } from '../services/servers/control-service';
import { endCreations } from '../services/servers/creation';
import { stopAllServers } from '../services/servers/running';

interface Quit extends Host {
  readonly reason: QuitReason;
  /** Aborted when somebody asks a second time: from then on nothing waits for the world outside. */
  readonly hurry: AbortSignal;
}

/** When the system ends, only worlds count; the next start makes up for the rest. */
const notFor: readonly QuitReason[] = ['system'];

/** What belongs together in time: the road goes on when the last of them is over. */
const sideBySide = (name: string, ...steps: readonly Step<Quit>[]): Step<Quit> => ({
  name,
  run: (on) => Promise.all(steps.map((step) => walk('Quit', [step], { on, reason: on.reason }))),
});

/** A step that is worth waiting for, but not for somebody who asks a second time. */
const unlessInHurry = (step: Step<Quit>): Step<Quit> => ({
  ...step,
  run: (on, signal, msLeft) =>
    Promise.race([
      step.run(on, signal, msLeft),
      new Promise<void>((resolve) => {
        if (on.hurry.aborted) resolve();
        else on.hurry.addEventListener('abort', () => resolve(), { once: true });
      }),
    ]),
});

export const quitSteps: readonly Step<Quit>[] = [
  sideBySide(
    'games and creations',
    { name: 'worlds saved', run: stopAllServers, limitMs: 310_000 },
    unlessInHurry({ name: 'unfinished creations', run: endCreations, limitMs: 20_000, notFor }),
    // Waiting for worlds is no use of the window.
    {
      name: 'engagement',
      run: ({ reason }) => engagementService.finalizeForQuit(reason === 'system' ? 'shutdown' : 'quit'),
      limitMs: 1000,
    },
  ),
  unlessInHurry({
    name: 'last uploads',
    run: uploadWorlds,
    after: ['games and creations'],
    limitMs: 60 * 60_000, // ends long before, unless an upload moves
    notFor,
  }),
  unlessInHurry({
    name: 'publish offline state',
    run: () => Promise.all([tunnelsClosed(), exposuresClosed(), publishServers(), endPresence()]),
    after: ['games and creations'],
    limitMs: 5000,
    notFor,
  }),
  { name: 'Discord', run: shutdownDiscordRPC, limitMs: 1000, notFor },
  // A game that is being played goes on.
  // A launcher that does not end when it is asked to has two seconds before it is forced.
  { name: 'game on its way', run: endLaunchPreparation, limitMs: 5000, notFor },
  // Players hang on it until their games are saved.
  { name: 'tunnel agent', run: stopTunnelAgent, after: ['games and creations'], limitMs: 3000, notFor },
  {
    name: 'control services',
    run: stopAllMcServers,
    after: ['games and creations'],
    limitMs: 10_000,
    notFor,
  },
  // Sends what the session has left, too.
  unlessInHurry({ name: 'analytics', run: () => analyticsService.shutdown(), limitMs: 3000, notFor }),
  { name: 'failures', run: () => errorRingBufferService.flush(), limitMs: 3000, notFor },
  { name: 'window', run: () => currentMainWindow()?.destroy(), limitMs: 6000, notFor },
  { name: 'desktop', run: ({ desktop }) => desktop.close(), limitMs: 5000, notFor },
  // Last: whoever starts now must not find files that this run still writes.
  { name: 'release instance lock', run: ({ lock }) => lock.release(), limitMs: 5000 },
  // The new version takes the lock as soon as it runs.
  {
    name: 'new version',
    run: installPreparedUpdate,
    after: ['release instance lock'],
    limitMs: 30_000,
    notFor,
  },
];

/** Whoever quits from the tray sees what is waited for, and can do without it. */
async function uploadWorlds({ hurry }: Quit): Promise<void> {
  if (areWorldsMoving() && !hurry.aborted) {
    currentMainWindow()
      ?.show()
      .catch((error) => console.error('[Window] It cannot be shown:', error));
  }
  await worldsSettled('Closing App', hurry);
}

const hurry = new AbortController();

/**
 * Ends the application. Whatever asks for it (the tray, the window, a signal, the dialog about closing) comes through
 * here, and the road is walked once.
 */
export async function quit(host: Host, reason: QuitReason = 'user'): Promise<void> {
  if (application.isQuiting) return hurry.abort();
  application.isQuiting = true;
  await walk('Quit', quitSteps, { on: { ...host, reason, hurry: hurry.signal }, reason });
  endDespiteHungFiles();
  process.exit(0);
}

const HUNG_MS = 2000;

/** Node's own exit waits for every file that is being read, also on a drive that never answers. */
function endDespiteHungFiles(): void {
  if (!process.getActiveResourcesInfo().some((resource) => resource.startsWith('FSReq'))) return;
  const kill = `setTimeout(() => { try { process.kill(${process.pid}, 'SIGKILL'); } catch {} }, ${HUNG_MS})`;
  spawn(process.execPath, ['-e', kill], { detached: true, stdio: 'ignore', windowsHide: true }).unref();
}
