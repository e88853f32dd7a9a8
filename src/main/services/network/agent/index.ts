import { FailureError } from '#node/failure';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import type { Desktop } from '../../../shell';
import { inWords, playitApiService, playitQueue } from '../tunnel-service';
import { tunnelsSnapshot } from '../tunnels';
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

/** A guest has an account, too. */
const isLinked = () => (tunnelsSnapshot().meta.accountStatus ?? 'unlinked') !== 'unlinked';

/** Answers what the window wants of this computer's account at the tunnel service. */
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
    const { session_key } = await inWords(playitQueue.add(() => playitApiService.ask('login_guest', {})));
    return session_key;
  });
  handle(IPC_CHANNELS.GET_LOGS, () => agentLog());
  handle(IPC_CHANNELS.PLAYIT_AGENT_SETTINGS_GET, () => getPlayitAgentSettings(isLinked()));
  handle(IPC_CHANNELS.PLAYIT_AGENT_SETTINGS_SET, (_event, settings) => {
    if (!isLinked()) throw new FailureError('tunnelAgentMissing');
    return inWords(updatePlayitAgentSettings(settings));
  });
  handle(IPC_CHANNELS.PLAYIT_TUNNEL_REGION_SET, (_event, change) =>
    inWords(changePlayitTunnelRegions(change)),
  );
}
