/*
 * Runs the agent, a program of the tunnel service Playit that connects this computer with its tunnels, and links it to
 * the user's account there.
 */
import { FailureError } from '#node/failure';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import type { Desktop } from '../../../shell';
import { playitApiService, playitQueue, withPlayerMessage } from '../tunnel-service';
import { tunnelsSnapshot } from '../tunnels';
import { refreshAccount } from './agent';
import { agentLog } from './diagnostics';
import {
  cancelPlayitLink,
  handleAgentInvalidated,
  linkAgentToVezorIvarive,
  linkPlayitAccount,
  unlinkPlayitAccount,
} from './linking';
import { changePlayitTunnelRegions } from './region-change';
import { getPlayitAgentSettings, updatePlayitAgentSettings } from './settings';

export { startTunnelAgent, stopTunnelAgent } from './agent';
export { agentDiagnostics, agentLog } from './diagnostics';

/** A guest account counts as linked. */
const isLinked = (): boolean => {
  const { accountStatus, hasKey = false } = tunnelsSnapshot().meta;
  return accountStatus ? accountStatus !== 'unlinked' : hasKey;
};

/** Registers the handlers for this computer's tunnel agent and its account at the tunnel service. */
export function registerAgentHandlers({ openLink }: Pick<Desktop, 'openLink'>): void {
  playitApiService.setOnAuthInvalid(({ key }) =>
    handleAgentInvalidated(key, () => playitApiService.setAgentKey(key)),
  );
  handle(IPC_CHANNELS.LINK_PLAYIT_ACCOUNT, (_event, { accountSetupCode }) =>
    linkPlayitAccount(accountSetupCode, openLink),
  );
  handle(IPC_CHANNELS.CANCEL_PLAYIT_LINK, () => cancelPlayitLink());
  handle(IPC_CHANNELS.LINK_AGENT_TO_VEZORIVARIVE, (_event, { agentSecretKey }) =>
    linkAgentToVezorIvarive(agentSecretKey),
  );
  handle(IPC_CHANNELS.UNLINK_PLAYIT_ACCOUNT, () => unlinkPlayitAccount());
  handle(IPC_CHANNELS.LOGIN_GUEST, async () => {
    const { session_key } = await withPlayerMessage(
      playitQueue.add(() => playitApiService.ask('login_guest', {})),
    );
    return session_key;
  });
  handle(IPC_CHANNELS.GET_AGENT_DATA, () => withPlayerMessage(refreshAccount()));
  handle(IPC_CHANNELS.GET_LOGS, () => agentLog());
  handle(IPC_CHANNELS.PLAYIT_AGENT_SETTINGS_GET, () => getPlayitAgentSettings(isLinked()));
  handle(IPC_CHANNELS.PLAYIT_AGENT_SETTINGS_SET, (_event, settings) => {
    if (!isLinked()) throw new FailureError('tunnelAgentMissing');
    return withPlayerMessage(updatePlayitAgentSettings(settings));
  });
  handle(IPC_CHANNELS.PLAYIT_TUNNEL_REGION_SET, (_event, change) =>
    withPlayerMessage(changePlayitTunnelRegions(change)),
  );
}
