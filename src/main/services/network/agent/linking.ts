import { randomUUID } from 'node:crypto';
import { throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { failureOf } from '#node/failure';
import { SerialQueue } from '#node/serial-queue';
import type { FailureCode } from '#shared/texts/failures';
import type { AccountLink, AccountUnlink, KeyInstallation } from '#shared/types/contract/network/tunnels';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { sendToRenderer } from '../../app/broadcast';
import { classifyPlayitError, PlayitApiError, PlayitApiService } from '../tunnel-service';
import {
  fetchAgentData,
  getAgentId,
  removeLostTunnels,
  setTunnelsAuthoritative,
  tunnelsSnapshot,
} from '../tunnels';
import { agentKeys, agentProcess, ensureAgentStarted, haltAgent, markUnlinked } from './agent';
import { claimAgent } from './claim';
import { createLinkedAgent, type NewAgent } from './new-agent';
import { findAgentProgram } from './program';
import { recommendDefaultPlayitRegion } from './settings';

const INVALIDATED = 'Playit agent key is no longer valid. The agent was deleted or revoked on Playit.gg.';

/** One change of account at a time, because two at once could undo parts of each other. */
const changes = new SerialQueue();

const toFailureAnswer = (error: unknown, before = '') => ({
  success: false as const,
  message: before + messageOf(error),
  failure: error instanceof PlayitApiError ? classifyPlayitError(error).failure : failureOf(error),
});

/** Asks the service with a key that may not be the one in use. */
function readAccountWithKey(key: string) {
  const service = new PlayitApiService();
  service.setAgentKey(key);
  return service.ask('agents_rundata', {});
}

/** Removes the tunnels of the previous account, which can no longer be used. */
async function removeOldTunnels(): Promise<void> {
  setTunnelsAuthoritative([]);
  await removeLostTunnels(() => true, { code: 'tunnelAccountChanged', values: {} }).catch((error) =>
    console.error("[Playit] Could not remove the old account's tunnels from servers:", messageOf(error)),
  );
}

/** Runs the agent with another key. When that fails, the previous key is restored. */
async function installKey(given: string): Promise<KeyInstallation> {
  const key = given.trim();
  if (key === (await agentKeys.read()) && agentProcess.isAlive) return { success: true, alreadyLinked: true };
  await findAgentProgram();
  const account = await readAccountWithKey(key);
  const before = getAgentId();
  // While the account type is unknown, the key is treated as a guest's.
  const isGuest = (tunnelsSnapshot().meta.accountStatus ?? 'guest') === 'guest';

  await haltAgent();
  let restore = async () => {};
  try {
    restore = await agentKeys.replace(key, { isGuest });
    await ensureAgentStarted(2).catch((error) => {
      // A blocked connection does not make the key invalid.
      if (failureOf(error).code !== 'tunnelConnectionBlocked') throw error;
    });
  } catch (error) {
    await haltAgent();
    await restore().catch((cause) =>
      console.error('[Playit] Could not restore the previous key:', messageOf(cause)),
    );
    void ensureAgentStarted().catch(() => {});
    throw error;
  }
  if (account.agent_id !== before) await removeOldTunnels();
  await fetchAgentData().catch((error) =>
    console.warn('[Playit] Could not load the tunnels yet:', messageOf(error)),
  );
  const premium = account.account_features?.regional_tunnels === true;
  void recommendDefaultPlayitRegion(account.agent_id, premium).catch((error) =>
    console.warn('[Playit] Could not recommend default region:', messageOf(error)),
  );
  return { success: true };
}

interface UnusedAgent extends NewAgent {
  /** What the window gets instead of the key. */
  readonly id: string;
}

/**
 * New agents until this computer uses them, by the code that they were created with; '' for the browser. Another try
 * with the code uses the same agent, because each counts against the account's limit.
 */
const unusedAgents = new Map<string, UnusedAgent>();

/** Problems of an agent or its account that another try with the same agent cannot solve. */
const LASTING_FAILURES: readonly FailureCode[] = [
  'tunnelKeyRejected',
  'tunnelAgentDisabled',
  'tunnelAccountBanned',
];

async function installNewAgent(code: string, { agent_secret_key }: NewAgent): Promise<KeyInstallation> {
  try {
    const installed = await installKey(agent_secret_key);
    unusedAgents.delete(code);
    return installed;
  } catch (error) {
    if (LASTING_FAILURES.includes(classifyPlayitError(error).failure.code)) unusedAgents.delete(code);
    throw error;
  }
}

export const linkAgentToVezorIvarive = (agentSecretKey: string): Promise<KeyInstallation> =>
  changes
    .run(() => {
      const [code, agent] = [...unusedAgents].find(([, { id }]) => id === agentSecretKey) ?? [];
      return agent ? installNewAgent(code ?? '', agent) : installKey(agentSecretKey);
    })
    .catch(toFailureAnswer);

/** Aborted when the user cancels the link in the browser. */
let browserLink = new AbortController();

/** Cancels a link in the browser: accepting on a page that is still open has no effect. */
export function cancelPlayitLink(): void {
  browserLink.abort();
  browserLink = new AbortController();
}

/**
 * Links an account of the user with a code from the service's website. Without a code, a page opens in the
 * browser, where the user accepts this computer.
 */
export async function linkPlayitAccount(
  accountSetupCode: string | undefined,
  openLink: (url: string) => Promise<void>,
): Promise<AccountLink> {
  // Not inside `changes.run`, because the user may take long to accept.
  const { signal } = browserLink;
  const code = accountSetupCode?.trim() ?? '';
  try {
    if (code) await findAgentProgram(); // the service must not create an agent that this computer cannot run
    // On the page, the user may choose another account than before.
    const claimed = code
      ? undefined
      : { agent_secret_key: await claimAgent(openLink, signal), agent_over_limit: false };
    return await changes.run(async () => {
      if (!code) throwIfAborted(signal);
      const created = claimed ?? unusedAgents.get(code) ?? (await createLinkedAgent(code));
      const agent = { id: randomUUID(), ...created };
      unusedAgents.set(code, agent);
      if (agent.agent_over_limit) {
        const message = 'Agent over limit. Please remove an existing agent from your Playit.gg account.';
        return { success: true, message, agent_over_limit: true, agent_secret_key: agent.id };
      }
      await installNewAgent(code, agent);
      return { success: true, message: 'Playit account linked successfully', agent_over_limit: false };
    });
  } catch (error) {
    const refused = toFailureAnswer(error, 'Failed to link account: ');
    return {
      ...refused,
      agent_over_limit: refused.failure.code === 'tunnelAgentLimitReached',
      agent_secret_key: unusedAgents.get(code)?.id,
    };
  }
}

let isUnlinking = false;

/** Removes this computer from its account. */
export async function unlinkPlayitAccount(): Promise<AccountUnlink> {
  if (isUnlinking) return { success: true, message: 'Unlink operation already in progress' };
  isUnlinking = true;
  try {
    return await changes.run(async () => {
      const hasKey = (await agentKeys.read()) ?? (await agentKeys.readOld());
      const isShownAsUnlinked = tunnelsSnapshot().meta.accountStatus === 'unlinked';
      if (!hasKey && isShownAsUnlinked && (await agentKeys.isUnlinked()))
        return { success: true, alreadyUnlinked: true };
      await unlink(() => agentKeys.remove());
      return { success: true };
    });
  } catch (error) {
    return toFailureAnswer(error);
  } finally {
    isUnlinking = false;
  }
}

async function unlink(removeKey: () => Promise<void>): Promise<void> {
  await haltAgent();
  try {
    await removeKey();
  } catch (error) {
    void ensureAgentStarted().catch(() => {});
    throw error;
  }
  markUnlinked();
  await removeOldTunnels();
}

/**
 * Handles a key that the service has rejected. The computer is unlinked only if the key is still in use and
 * the service rejects it again.
 */
export const handleAgentInvalidated = (rejected: string, keepKey: () => void): Promise<void> =>
  changes.run(async () => {
    if ((await agentKeys.read()) !== rejected) return;
    const isInvalid = await readAccountWithKey(rejected).then(
      () => false,
      (error) => classifyPlayitError(error).kind === 'auth-invalid',
    );
    if (!isInvalid) return keepKey();
    await unlink(() => agentKeys.markRejected());
    sendToRenderer(IPC_CHANNELS.PLAYIT_AGENT_INVALIDATED, { reason: INVALIDATED });
  });
