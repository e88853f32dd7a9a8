import type { PlayitCreationRegion } from '#shared/rules/tunnel-regions';
import type { ServerRecord } from '#shared/types/server-record';
import { until } from '../../../stores/until';
import { useServerListStore } from '../../../stores/useServerListStore';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import { needsPremium } from '../add/kind-choices';
import { computePlayitLimits } from '../limits/playit-limits';
import { addTunnel, moveTunnel } from '../tab/tunnel-work';
import { fetchAgentData } from '../tunnel-requests';

/** What runs beside a Java server and has a tunnel of its own, with what the server's record calls that one. */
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

/** The account is read in the first seconds after the start. A silent service is not waited for any longer. */
const ACCOUNT_MS = 5000;

/** Reads what the account may have, and waits for the account when the application has only just started. */
export async function readAllowances(): Promise<void> {
  const isKnown = () => {
    const { hasPremium, accountStatus, agentFailure } = useTunnelsStore.getState().meta;
    return hasPremium !== undefined || accountStatus === 'unlinked' || Boolean(agentFailure);
  };
  await until(useTunnelsStore, isKnown, ACCOUNT_MS);
  await fetchAgentData().catch(() => {});
}

/** Whether the user decides: there is one already that would do, or the account gives no other one. */
export function shouldPromptForQuickSetupTunnel(kind: CompanionTunnelType): boolean {
  const { tunnels, meta } = useTunnelsStore.getState();
  const limits = computePlayitLimits(tunnels, meta);
  return (
    tunnels.some(({ tunnelType }) => tunnelType === kind) ||
    meta.accountStatus === 'unlinked' ||
    // As long as the account is not known, it may have it.
    (meta.hasPremium === false && needsPremium(kind, limits)) ||
    limits.isAtLimit(kind)
  );
}

/** Makes a tunnel and has the players of the server come through it. Returns whether they do. */
export const makeCompanionTunnel = (
  server: ServerRecord,
  kind: CompanionTunnelType,
  region?: PlayitCreationRegion,
): Promise<boolean> => addTunnel(server, kind, { region, isMain: true });

/** The same with a tunnel that is there, whoever has it now. */
export async function takeCompanionTunnel(server: ServerRecord, tunnelId: string): Promise<boolean> {
  const tunnel = knownTunnel(tunnelId);
  return tunnel !== undefined && moveTunnel(server, tunnel, { isMain: true });
}
