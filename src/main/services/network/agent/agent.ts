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
  accountFailureOf,
  classifyPlayitError,
  isRetryable,
  needsUserAction,
  PlayitApiError,
  playitApiService,
} from '../tunnel-service';
import {
  accountMetaOf,
  fetchAgentData,
  getAgentId,
  setAgentId,
  setTunnelGlobalMeta,
  tunnelsSnapshot,
} from '../tunnels';
import { AgentKeys } from './keys';
import { createGuestAccount, makeSelfManaged } from './new-agent';
import { AgentProcess } from './process';
import { applyPlayitAgentSettings } from './settings';

const CHECK_MS = 5 * 60 * 1000;
/** Shows soon after network trouble whether it has passed. */
const RECHECK_MS = 10_000;
/** While the service cannot be reached, the agent retries by itself. */
const OFFLINE_CHECK_MS = 30_000;
/** The user may have solved the problem on the service's website. */
const ACCOUNT_CHECK_MS = 60_000;
/** An agent that ran this long did not fail at its start. */
const HEALTHY_MS = 60_000;
const MIN_PAUSE_MS = 500;

export const agentKeys = new AgentKeys(application.userDataDir);
export const agentProcess = new AgentProcess(application.userDataDir, {
  onConnected: () => {
    if (!accountFailure()) setTunnelGlobalMeta({ connectionState: 'online', agentFailure: null });
  },
  onEnd: restartAfterExit,
  onNetworkTrouble: handleNetworkTrouble,
});

/** The current start of the agent, with its retries. */
let currentStart: Promise<void> | undefined;
/** Aborted when the agent is stopped, so that answers for the previous account are ignored. */
let lifetime = new AbortController();
let nextCheck: NodeJS.Timeout | undefined;
let hasShutDown = false;
/** How many agents in a row ended soon, and how many starts in a row failed. */
let [earlyEnds, failedStarts] = [0, 0];
/** Whether the last start failed for a reason that a retry cannot change. */
let isRefused = false;

/** The failure that the account's state causes, such as too many agents. */
const accountFailure = () => accountFailureOf(tunnelsSnapshot().meta.accountStatus);
const isUnlinked = () => tunnelsSnapshot().meta.accountStatus === 'unlinked';

/** Marks this computer as unlinked, so that calls that need an account fail at once. */
export function markUnlinked(): void {
  playitApiService.clearAgentKey();
  setAgentId(null);
  setTunnelGlobalMeta({
    accountStatus: 'unlinked',
    hasKey: false,
    hasPremium: false,
    connectionState: 'offline',
    agentType: null,
    agentFailure: null,
  });
}

/** Returns the current key, the key of an older version of the application, or the key of a new guest account. */
async function findKey(signal: AbortSignal): Promise<string | undefined> {
  const key = await agentKeys.read();
  if (key) return key;
  const old = await agentKeys.readOld();
  if (old) {
    await makeSelfManaged(old, signal);
    throwIfAborted(signal);
    await agentKeys.migrateOldKey();
    return old;
  }
  if (await agentKeys.isUnlinked()) return undefined;
  const guest = await createGuestAccount(signal);
  throwIfAborted(signal);
  if (guest) await agentKeys.replace(guest);
  return guest;
}

const isProgramMissing = (failure: Failure | undefined) => failure?.code === 'tunnelProgramMissing';
const disconnectedState = (failure: Failure | undefined) =>
  needsUserAction(failure) ? 'offline' : 'reconnecting';

/** Reads this computer's account from the service, and whether the account lets the agent connect. */
export async function readAccount(limit?: AbortSignal): Promise<void> {
  const signal = limit ? AbortSignal.any([limit, lifetime.signal]) : lifetime.signal;
  const account = await playitApiService.ask('agents_rundata', {}, signal);
  throwIfAborted(signal);
  setAgentId(account.agent_id || null);
  const isOldFailureOver = agentProcess.isConnected || accountFailure() !== undefined;
  const agentFailure =
    accountFailureOf(account.account_status) ??
    (isOldFailureOver ? undefined : tunnelsSnapshot().meta.agentFailure);
  setTunnelGlobalMeta({
    ...accountMetaOf(account),
    connectionState: agentProcess.isConnected && !agentFailure ? 'online' : disconnectedState(agentFailure),
    agentFailure: agentFailure ?? null,
  });
  void applyPlayitAgentSettings(account.agent_id).catch((error) =>
    console.warn("[Playit] Could not apply the agent's routing settings:", messageOf(error)),
  );
}

/** Reads the account again with its tunnels, at the user's request. Throws if the service has not answered yet. */
export async function refreshAccount(): Promise<{ readonly success: true }> {
  if (getAgentId() === null && tunnelsSnapshot().meta.hasKey) await readAccount();
  return fetchAgentData();
}

async function startAndConnect(signal: AbortSignal): Promise<void> {
  const key = await findKey(signal);
  if (!key) return markUnlinked();
  playitApiService.setAgentKey(key);
  setTunnelGlobalMeta({ hasKey: true });
  const connected = agentProcess.start(signal);
  connected.catch(() => {});
  // Tunnels can be listed and changed even when the agent is not connected.
  await readAccount();
  void fetchAgentData({ isAccountRead: true }).catch(() => {});
  const failure = accountFailure();
  if (failure)
    throw new PlayitApiError(`The agent may not connect: ${failure.code}`, {
      kind: 'deterministic',
      failure,
    });
  await connected;
}

const isStartRetryable = (error: unknown) => isRetryable(error) && !needsUserAction(knownFailureOf(error));

/** Resolves when the agent runs, or when the user wants no account. Simultaneous callers share one start. */
export function ensureAgentStarted(maxRetries = 10): Promise<void> {
  if (hasShutDown) return Promise.resolve();
  currentStart ??= start(maxRetries).finally(() => {
    currentStart = undefined;
    scheduleCheck(pauseAfterStart());
  });
  return currentStart;
}

function pauseAfterStart(): number {
  if (accountFailure()) return ACCOUNT_CHECK_MS;
  if (isRefused) return CHECK_MS;
  if (failedStarts > 0) return Math.min(CHECK_MS, OFFLINE_CHECK_MS * 2 ** (failedStarts - 1));
  // The agent may have ended again while its account was read.
  return agentProcess.isAlive || isUnlinked() ? CHECK_MS : pauseAfterEnd();
}

const pauseAfterEnd = (): number => Math.min(RECHECK_MS, MIN_PAUSE_MS * 2 ** earlyEnds);

async function start(maxRetries: number): Promise<void> {
  const { signal } = lifetime;
  playitApiService.expectAgentKey();
  try {
    await reliableRetry(() => startAndConnect(signal), {
      maxRetries,
      signal,
      shouldRetry: isStartRetryable,
      onRetry: ({ error, attempt, nextDelayMs, healthOk }) => {
        console.warn(`[Playit] The agent will be started again in ${nextDelayMs} ms:`, messageOf(error));
        // Only once, because the user may have closed the notice; and at the fifth attempt, when the window is open.
        if (healthOk === false && attempt === 5 && failedStarts === 0) diagnoseConnection();
      },
    });
    [failedStarts, isRefused] = [0, false];
    setTunnelGlobalMeta({ agentFailure: null });
  } catch (error) {
    if (!signal.aborted) {
      isRefused = !isRetryable(error);
      failedStarts = isRefused ? 0 : failedStarts + 1;
      await reportStartFailure(error);
    }
    throw error;
  }
}

async function reportStartFailure(error: unknown): Promise<void> {
  const { failure } = classifyPlayitError(error);
  if (isProgramMissing(failure) && !isProgramMissing(tunnelsSnapshot().meta.agentFailure)) {
    errorRingBufferService.recordFailure({
      category: 'tunnel_setup',
      code: 'TUNNEL_PROGRAM_MISSING',
      correlationId: generateCorrelationId('tunnel'),
      error,
    });
  }
  const connectionState = isRetryable(error) ? disconnectedState(failure) : 'offline';
  setTunnelGlobalMeta({ connectionState, agentFailure: failure });
  const hasKey = await agentKeys.read().catch(() => undefined);
  if (!hasKey) playitApiService.clearAgentKey(failure);
}

/** Stops the agent, or a start in progress. Never fails. */
export async function haltAgent(): Promise<void> {
  clearTimeout(nextCheck);
  lifetime.abort();
  await currentStart?.catch(() => {});
  clearTimeout(nextCheck);
  await agentProcess.stop();
  lifetime = new AbortController();
}

/** Restarts an agent that ended by itself, because without it friends cannot join. */
function restartAfterExit(livedMs: number, reason: Error | undefined): void {
  const failure = knownFailureOf(reason);
  setTunnelGlobalMeta({ connectionState: disconnectedState(failure), agentFailure: failure });
  earlyEnds = livedMs > HEALTHY_MS ? 0 : earlyEnds + 1;
  scheduleCheck(pauseAfterEnd());
}

const inspections = new SingleFlight<string, void>();

function handleNetworkTrouble(): void {
  if (tunnelsSnapshot().meta.connectionState === 'reconnecting') return; // a check is running already
  setTunnelGlobalMeta({ connectionState: 'reconnecting' });
  scheduleCheck(RECHECK_MS);
  diagnoseConnection();
}

/** Tells the user what blocks the connection to the service, if the user can change it. */
function diagnoseConnection(): void {
  const { hostname } = new URL(services().tunnels.api);
  void inspections.run(hostname, () => runNetworkDiagnostics(hostname).then(broadcastNetworkStatus));
}

function scheduleCheck(ms: number): void {
  clearTimeout(nextCheck);
  if (!hasShutDown) nextCheck = setTimeout(() => void check(), ms).unref();
}

/** Starts the agent if it is not running, and otherwise reads its account again. */
async function check(): Promise<void> {
  scheduleCheck(CHECK_MS);
  if (isUnlinked() || currentStart) return;
  const { signal } = lifetime;
  try {
    await (agentProcess.isAlive ? readAccount() : ensureAgentStarted(3));
  } catch (error) {
    if (signal.aborted) return;
    console.warn('[Playit]', messageOf(error));
    if (agentProcess.isAlive) scheduleCheck(OFFLINE_CHECK_MS);
  }
}

/** Starts the agent, and restarts it whenever it ends. */
export const startTunnelAgent = (): Promise<void> => ensureAgentStarted();

/** Stops the agent until the application ends. */
export async function stopTunnelAgent(): Promise<void> {
  hasShutDown = true;
  await haltAgent();
}
