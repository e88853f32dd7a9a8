import { randomUUID } from 'node:crypto';
import { throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { failureOf } from '#node/failure';
import { SerialQueue } from '#node/serial-queue';
import type { AccountLink, AccountUnlink, KeyInstallation } from '#shared/types/contract/network/tunnels';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { sendToRenderer } from '../../app/broadcast';
import { changeServerList } from '../../servers/list';
import { classifyPlayitError, PlayitApiService } from '../tunnel-service';
import { fetchAgentData, getAgentId, setTunnelsAuthoritative, tunnelsSnapshot } from '../tunnels';
import { agentKeys, agentProcess, ensureAgentStarted, enterUnlinked, haltAgent } from './agent';
import { claimAgent } from './claim';
import { createLinkedAgent } from './new-agent';
import { findAgentProgram } from './program';
import { recommendDefaultPlayitRegion } from './settings';

const INVALIDATED = 'Playit agent key is no longer valid. The agent was deleted or revoked on Playit.gg.';

/** What gives this computer another account, or none: one after another, so that none undoes half of another. */
const changes = new SerialQueue();

const refusal = (error: unknown, before = '') => ({
  success: false as const,
  message: before + messageOf(error),
  failure: failureOf(error),
});

/** Asks the service with a key that is not, or may no longer be, the one in use. */
function tryKey(key: string) {
  const service = new PlayitApiService();
  service.setAgentKey(key);
  return service.ask('agents_rundata', {});
}

/** The tunnels of the former account are out of reach. */
async function forgetTunnels(): Promise<void> {
  setTunnelsAuthoritative([]);
  await changeServerList((servers) =>
    servers.map((server) => (server.tunnels?.length ? { ...server, tunnels: [] } : server)),
  ).catch((error) => console.error('[Playit] Servers keep tunnels that are gone:', messageOf(error)));
}

/** Runs the agent with another key. When it does not work, everything is as it was. */
async function install(given: string): Promise<KeyInstallation> {
  const key = given.trim();
  if (key === (await agentKeys.read()) && agentProcess.isAlive) return { success: true, alreadyLinked: true };
  await findAgentProgram();
  const account = await tryKey(key);
  const before = getAgentId();
  // While nobody knows, it may be one.
  const isGuest = (tunnelsSnapshot().meta.accountStatus ?? 'guest') === 'guest';

  await haltAgent();
  const restore = await agentKeys.replace(key, { isGuest });
  try {
    await ensureAgentStarted(2).catch((error) => {
      // The key is good all the same.
      if (failureOf(error).code !== 'tunnelConnectionBlocked') throw error;
    });
  } catch (error) {
    await haltAgent();
    await restore();
    void ensureAgentStarted().catch(() => {});
    throw error;
  }
  if (account.agent_id !== before) await forgetTunnels();
  await fetchAgentData().catch((error) => console.warn('[Playit] The tunnels come later:', messageOf(error)));
  const premium = account.account_features?.regional_tunnels === true;
  void recommendDefaultPlayitRegion(account.agent_id, premium).catch((error) =>
    console.warn('[Playit] Could not recommend default region:', messageOf(error)),
  );
  return { success: true };
}

/** Keys of agents that wait until the user has made room for them. The window only gets what stands for them. */
const waitingKeys = new Map<string, string>();

export const linkAgentToVezorIvarive = (agentSecretKey: string): Promise<KeyInstallation> =>
  changes.run(() => install(waitingKeys.get(agentSecretKey) ?? agentSecretKey)).catch(refusal);

/** Aborted when the user does not want to be linked in the browser any more. */
let inBrowser = new AbortController();

/** A page that is still open there links nothing from now on. */
export function cancelPlayitLink(): void {
  inBrowser.abort();
  inBrowser = new AbortController();
}

/**
 * Links an account of the user's, with a code from the service's site. Without one the user accepts this computer
 * there, on a page that opens in the browser.
 */
export async function linkPlayitAccount(
  accountSetupCode: string | undefined,
  openLink: (url: string) => Promise<void>,
): Promise<AccountLink> {
  // Outside the chain: the user may take their time, or forget it.
  const { signal } = inBrowser;
  try {
    await findAgentProgram(); // before the service makes an agent that nobody could run
    const code = accountSetupCode?.trim();
    const claimed = code ? undefined : await claimAgent(openLink, signal);
    return await changes.run(async () => {
      if (!code) throwIfAborted(signal);
      const agent = code
        ? await createLinkedAgent(code)
        : { agent_secret_key: claimed ?? '', agent_over_limit: false };
      if (agent.agent_over_limit) {
        const message = 'Agent over limit. Please remove an existing agent from your Playit.gg account.';
        const agent_secret_key = randomUUID();
        waitingKeys.set(agent_secret_key, agent.agent_secret_key);
        return { success: true, message, agent_over_limit: true, agent_secret_key };
      }
      await install(agent.agent_secret_key);
      return { success: true, message: 'Playit account linked successfully', agent_over_limit: false };
    });
  } catch (error) {
    const refused = refusal(error, 'Failed to link account: ');
    return { ...refused, agent_over_limit: refused.failure.code === 'tunnelAgentLimitReached' };
  }
}

let isUnlinking = false;

/** The user wants no account any more. */
export async function unlinkPlayitAccount(): Promise<AccountUnlink> {
  if (isUnlinking) return { success: true, message: 'Unlink operation already in progress' };
  isUnlinking = true;
  try {
    return await changes.run(async () => {
      const hasKey = (await agentKeys.read()) ?? (await agentKeys.readOld());
      const knowsIt = tunnelsSnapshot().meta.accountStatus === 'unlinked';
      if (!hasKey && knowsIt && (await agentKeys.isUnlinked()))
        return { success: true, alreadyUnlinked: true };
      await unlink(() => agentKeys.remove());
      return { success: true };
    });
  } catch (error) {
    return refusal(error);
  } finally {
    isUnlinking = false;
  }
}

async function unlink(putKeyAway: () => Promise<void>): Promise<void> {
  await haltAgent();
  try {
    await putKeyAway();
  } catch (error) {
    void ensureAgentStarted().catch(() => {});
    throw error;
  }
  enterUnlinked();
  await forgetTunnels();
}

/** The service has refused a key. Only when it says so again, and of the key in use, is the account lost. */
export const handleAgentInvalidated = (rejected: string, askAgain: () => void): Promise<void> =>
  changes.run(async () => {
    if ((await agentKeys.read()) !== rejected) return;
    const isDead = await tryKey(rejected).then(
      () => false,
      (error) => classifyPlayitError(error).kind === 'auth-invalid',
    );
    if (!isDead) return askAgain();
    await unlink(() => agentKeys.setAside());
    sendToRenderer(IPC_CHANNELS.PLAYIT_AGENT_INVALIDATED, { reason: INVALIDATED });
  });
