import type { PlayitCreationRegion } from '#shared/rules/tunnel-regions';
import type { ServerRecord } from '#shared/types/server-record';
import { useServerListStore } from '../../../stores/useServerListStore';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import { waitForStore } from '../../../stores/wait-for-store';
import { needsPremium } from '../add/kind-choices';
import { computePlayitLimits } from '../limits/playit-limits';
import { addTunnel, moveTunnel } from '../tab/tunnel-work';
import { fetchAgentData } from '../tunnel-requests';

/**
 * The tunnels for the companions of a Java server, Geyser and the voice chat, with the field that marks each as
 * the main one in the server's record.
 */
const MAIN_FLAGS = { nethernet: 'mainBedrock', 'mc-simple-voice-chat': 'mainVoiceChat' } as const;

export type CompanionTunnelType = keyof typeof MAIN_FLAGS;

const knownTunnel = (id: string) =>
  useTunnelsStore.getState().tunnels.find(({ tunnelId }) => tunnelId === id);

export function hasCompanionTunnel(serverId: string, kind: CompanionTunnelType): boolean {
  const { tunnels = [] } = useServerListStore.getState().servers.find(({ id }) => id === serverId) ?? {};
  return tunnels.some(
    (link) => link[MAIN_FLAGS[kind]] === true && knownTunnel(link.tunnelId)?.tunnelType === kind,
  );
}

/** How long to wait for the account data after the application's start, if the tunnel service is slow. */
const ACCOUNT_MS = 5000;

/** Reads the account's quotas. Right after the application's start, it first waits for the account data. */
export async function readQuotas(): Promise<void> {
  const isKnown = () => {
    const { hasPremium, accountStatus, agentFailure } = useTunnelsStore.getState().meta;
    return hasPremium !== undefined || accountStatus === 'unlinked' || Boolean(agentFailure);
  };
  await waitForStore(useTunnelsStore, isKnown, ACCOUNT_MS);
  await fetchAgentData().catch(() => {});
}

/** Whether the user has to choose: a suitable tunnel exists already, or no new one can be created. */
export function shouldPromptForQuickSetupTunnel(kind: CompanionTunnelType): boolean {
  const { tunnels, meta } = useTunnelsStore.getState();
  const limits = computePlayitLimits(tunnels, meta);
  return (
    tunnels.some(({ tunnelType }) => tunnelType === kind) ||
    meta.accountStatus === 'unlinked' ||
    // Until the plan is known, it is assumed to allow this type.
    (meta.hasPremium === false && needsPremium(kind, limits)) ||
    limits.isAtLimit(kind)
  );
}

/** Creates a tunnel and makes it the server's main one. Resolves with true on success. */
export const makeCompanionTunnel = (
  server: ServerRecord,
  kind: CompanionTunnelType,
  region?: PlayitCreationRegion,
): Promise<boolean> => addTunnel(server, kind, { region, isMain: true });

/** Makes an existing tunnel the server's main one, also if it belongs to another server. */
export async function takeCompanionTunnel(server: ServerRecord, tunnelId: string): Promise<boolean> {
  const tunnel = knownTunnel(tunnelId);
  return tunnel !== undefined && moveTunnel(server, tunnel, { isMain: true });
}
