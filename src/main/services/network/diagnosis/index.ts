/* Finds out why this computer cannot reach the internet. */
import type { NetworkDiagnosis } from '#shared/types/contract/network/reachability';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import { sendToRenderer } from '../../app/broadcast';
import { getPlayitPingSnapshot } from '../latency';
import { tunnelsSnapshot } from '../tunnels';
import { inspectNetwork } from './inspect';

/**
 * Checks the connection to a host, to the hosts that the application needs, and to the tunnels' addresses.
 * Never fails.
 */
export async function runNetworkDiagnostics(targetHost?: string): Promise<NetworkDiagnosis> {
  const domains = tunnelsSnapshot().tunnels.flatMap(({ domain }) => domain ?? []);
  return { ...(await inspectNetwork(targetHost, domains)), playitPing: getPlayitPingSnapshot() };
}

const BLOCKING: readonly NetworkDiagnosis['state'][] = ['dns_sinkholed', 'security_blocked', 'offline'];

/** Shows the user a network problem that only the user can solve. */
export function broadcastNetworkStatus(diagnosis: NetworkDiagnosis): void {
  if (BLOCKING.includes(diagnosis.state)) sendToRenderer(IPC_CHANNELS.NETWORK_STATUS_CHANGED, diagnosis);
}

export function registerNetworkDiagnosisHandlers(): void {
  handle(IPC_CHANNELS.NETWORK_DIAGNOSE, (_event, targetHost) => runNetworkDiagnostics(targetHost));
}
