import { throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { knownFailureOf } from '#node/failure';
import { reliableRetry } from '#node/retry';
import { services } from '#node/services';
import { SingleFlight } from '#node/single-flight';
import type { Failure } from '#shared/texts/failures';
import { application } from '../../../application';
import { errorRingBufferService, generateCorrelationId } from '../../app/failures';
import { broadcastNetworkStatus, runNetworkDiagnostics } from '../diagnosis';
import {
  accountObstacle,
  classifyPlayitError,
  isWorthAnotherTry,
  needsUser,
  PlayitApiError,
  playitApiService,
} from '../tunnel-service';
import { accountMetaOf, fetchAgentData, setAgentId, setTunnelGlobalMeta, tunnelsSnapshot } from '../tunnels';
import { AgentKeys } from './keys';
import { createGuestAccount, makeSelfManaged } from './new-agent';
import { AgentProcess } from './process';
import { applyPlayitAgentSettings } from './settings';

const CHECK_MS = 5 * 60 * 1000;
/** After network trouble it is soon seen whether that has passed. */
const SECOND_LOOK_MS = 10_000;
/** While the service cannot be reached, the agent itself tries all the time. */
const OFFLINE_MS = 30_000;
/** The user may have put the account in order on the service's site. */
const ACCOUNT_MS = 60_000;
/** An agent that lived so long did not fail at its start. */
const HEALTHY_MS = 60_000;
const SHORTEST_PAUSE_MS = 500;

export const agentKeys = new AgentKeys(application.userDataDir);
export const agentProcess = new AgentProcess(application.userDataDir, {
  onConnected: () => {
    if (!obstacle()) setTunnelGlobalMeta({ connectionState: 'online', agentFailure: null });
  },
  onEnd: startAgain,
  onNetworkTrouble: lookIntoTrouble,
});

/** A start under way, with its repetitions. */
let attempt: Promise<void> | undefined;
/** Aborted when the agent is halted: what was asked for the former account is of no interest any more. */
let present = new AbortController();
let nextCheck: NodeJS.Timeout | undefined;
let hasShutDown = false;
/** In a row: agents that ended soon, and starts that failed. */
let [earlyEnds, failedStarts] = [0, 0];
/** The last start failed for a reason that does not pass by itself. */
let isRefused = false;

/** What the service has against this computer's account. */
const obstacle = () => accountObstacle(tunnelsSnapshot().meta.accountStatus);
const isUnlinked = () => tunnelsSnapshot().meta.accountStatus === 'unlinked';

/** From now on this computer has no account, and whoever needs one is told so at once. */
export function enterUnlinked(): void {
  playitApiService.clearAgentKey();
  setAgentId(null);
  setTunnelGlobalMeta({
    accountStatus: 'unlinked',
    hasPremium: false,
    connectionState: 'offline',
    agentType: null,
    agentFailure: null,
  });
}

/** The key to run with: the present one, that of an older version, or that of a new guest. */
async function findKey(signal: AbortSignal): Promise<string | undefined> {
  const key = await agentKeys.read();
  if (key) return key;
  const old = await agentKeys.readOld();
  if (old) {
    await makeSelfManaged(old, signal);
    throwIfAborted(signal);
    await agentKeys.adoptOld();
    return old;
  }
  if (await agentKeys.isUnlinked()) return undefined;
  const guest = await createGuestAccount(signal);
  throwIfAborted(signal);
  if (guest) await agentKeys.replace(guest);
  return guest;
}

const isProgramMissing = (failure: Failure | undefined) => failure?.code === 'tunnelProgramMissing';
const stateWithout = (failure: Failure | undefined) => (needsUser(failure) ? 'offline' : 'reconnecting');

/** Asks the service for this computer's account, and whether its agent may connect. */
export async function readAccount(limit?: AbortSignal): Promise<void> {
  const signal = limit ? AbortSignal.any([limit, present.signal]) : present.signal;
  const account = await playitApiService.ask('agents_rundata', {}, signal);
  throwIfAborted(signal);
  setAgentId(account.agent_id || null);
  const isPast = agentProcess.isConnected || obstacle() !== undefined;
  const agentFailure =
    accountObstacle(account.account_status) ?? (isPast ? undefined : tunnelsSnapshot().meta.agentFailure);
  setTunnelGlobalMeta({
    ...accountMetaOf(account),
    connectionState: agentProcess.isConnected && !agentFailure ? 'online' : stateWithout(agentFailure),
    agentFailure: agentFailure ?? null,
  });
  void applyPlayitAgentSettings(account.agent_id).catch((error) =>
    console.warn('[Playit] The way to the service stays as it was:', messageOf(error)),
  );
}

async function bringUp(signal: AbortSignal): Promise<void> {
  const key = await findKey(signal);
  if (!key) return enterUnlinked();
  playitApiService.setAgentKey(key);
  const connected = agentProcess.start(signal);
  connected.catch(() => {});
  // Without a connected agent the tunnels can still be seen and changed.
  await readAccount();
  void fetchAgentData({ isAccountRead: true }).catch(() => {});
  const failure = obstacle();
  if (failure)
    throw new PlayitApiError(`The agent may not connect: ${failure.code}`, {
      kind: 'deterministic',
      failure,
    });
  await connected;
}

const mayStartLater = (error: unknown) => isWorthAnotherTry(error) && !needsUser(knownFailureOf(error));

/** Resolves once the agent runs, or the user wants none. Whoever asks meanwhile shares the start. */
export function ensureAgentStarted(maxRetries = 10): Promise<void> {
  if (hasShutDown) return Promise.resolve();
  attempt ??= start(maxRetries).finally(() => {
    attempt = undefined;
    checkIn(pauseAfterStart());
  });
  return attempt;
}

function pauseAfterStart(): number {
  if (obstacle()) return ACCOUNT_MS;
  if (isRefused) return CHECK_MS;
  if (failedStarts > 0) return Math.min(CHECK_MS, OFFLINE_MS * 2 ** (failedStarts - 1));
  // It may have ended again while its account was read.
  return agentProcess.isAlive || isUnlinked() ? CHECK_MS : pauseAfterEnd();
}

const pauseAfterEnd = (): number => Math.min(SECOND_LOOK_MS, SHORTEST_PAUSE_MS * 2 ** earlyEnds);

async function start(maxRetries: number): Promise<void> {
  const { signal } = present;
  playitApiService.expectAgentKey();
  try {
    await reliableRetry(() => bringUp(signal), {
      maxRetries,
      signal,
      shouldRetry: mayStartLater,
      onRetry: ({ error, attempt, nextDelayMs, healthOk }) => {
        console.warn(`[Playit] The agent is started again in ${nextDelayMs} ms:`, messageOf(error));
        // Once, since the user may have closed the notice, and when the window has had time to open.
        if (healthOk === false && attempt === 5 && failedStarts === 0) inspectWay();
      },
    });
    [failedStarts, isRefused] = [0, false];
    setTunnelGlobalMeta({ agentFailure: null });
  } catch (error) {
    if (!signal.aborted) {
      isRefused = !isWorthAnotherTry(error);
      failedStarts = isRefused ? 0 : failedStarts + 1;
      await noteFailure(error);
    }
    throw error;
  }
}

async function noteFailure(error: unknown): Promise<void> {
  const { failure } = classifyPlayitError(error);
  if (isProgramMissing(failure) && !isProgramMissing(tunnelsSnapshot().meta.agentFailure)) {
    errorRingBufferService.recordFailure({
      category: 'tunnel_setup',
      code: 'TUNNEL_PROGRAM_MISSING',
      correlationId: generateCorrelationId('tunnel'),
      error,
    });
  }
  const connectionState = isWorthAnotherTry(error) ? stateWithout(failure) : 'offline';
  setTunnelGlobalMeta({ connectionState, agentFailure: failure });
  const hasKey = await agentKeys.read().catch(() => undefined);
  if (!hasKey) playitApiService.clearAgentKey(failure);
}

/** Ends the agent, and a start that is under way. Never fails. */
export async function haltAgent(): Promise<void> {
  clearTimeout(nextCheck);
  present.abort();
  await attempt?.catch(() => {});
  clearTimeout(nextCheck);
  await agentProcess.stop();
  present = new AbortController();
}

/** An agent that has ended by itself leaves friends before a closed door. */
function startAgain(livedMs: number): void {
  setTunnelGlobalMeta({ connectionState: 'reconnecting' });
  earlyEnds = livedMs > HEALTHY_MS ? 0 : earlyEnds + 1;
  checkIn(pauseAfterEnd());
}

const inspections = new SingleFlight<string, void>();

function lookIntoTrouble(): void {
  if (tunnelsSnapshot().meta.connectionState === 'reconnecting') return; // one look at a time
  setTunnelGlobalMeta({ connectionState: 'reconnecting' });
  checkIn(SECOND_LOOK_MS);
  inspectWay();
}

/** Tells the user what keeps this computer from the service, if they can mend it. */
function inspectWay(): void {
  const { hostname } = new URL(services().tunnels.api);
  void inspections.run(hostname, () => runNetworkDiagnostics(hostname).then(broadcastNetworkStatus));
}

function checkIn(ms: number): void {
  clearTimeout(nextCheck);
  if (!hasShutDown) nextCheck = setTimeout(() => void check(), ms).unref();
}

/** Starts an agent that is not there, and finds out what has changed at the service. */
async function check(): Promise<void> {
  checkIn(CHECK_MS);
  if (isUnlinked() || attempt) return;
  const { signal } = present;
  try {
    await (agentProcess.isAlive ? readAccount() : ensureAgentStarted(3));
  } catch (error) {
    if (signal.aborted) return;
    console.warn('[Playit]', messageOf(error));
    if (agentProcess.isAlive) checkIn(OFFLINE_MS);
  }
}

/** Starts the agent, which is looked after from then on. */
export const startTunnelAgent = (): Promise<void> => ensureAgentStarted();

/** Ends the agent for good. */
export async function stopTunnelAgent(): Promise<void> {
  hasShutDown = true;
  await haltAgent();
}
