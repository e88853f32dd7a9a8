/*
 * Sends the user's region and IPv6 choice for the Playit agent to the service, and picks a default
 * region for new tunnels. A change by the user goes to the service first and into the preferences
 * afterwards. Stored settings go out again when they no longer match the text remembered from the
 * last accepted call. That text lives in memory, and writeRouting updates it for both paths.
 */
import { networkInterfaces } from 'node:os';
import { FailureError } from '#node/failure';
import { getTunnelPingTargetId } from '#shared/rules/playit-ping';
import {
  isPlayitAgentRegion,
  PLAYIT_CREATION_REGIONS,
  type PlayitCreationRegion,
  toServiceRegion,
} from '#shared/rules/tunnel-regions';
import type { PlayitAgentSettings, PlayitAgentSettingsState } from '#shared/types/contract/network/tunnels';
import { userPreferencesService } from '../../app/preferences';
import { testPlayitTarget } from '../latency';
import { playitApiService } from '../tunnel-service';
import { hasUsablePublicIpv6 } from './ipv6';

const ipv6Available = () =>
  hasUsablePublicIpv6(Object.values(networkInterfaces()).flatMap((addresses) => addresses ?? []));

const stateOf = (
  { region, allowIpv6 }: PlayitAgentSettings,
  available: boolean,
  linked: boolean,
): PlayitAgentSettingsState => ({
  region,
  allowIpv6,
  ipv6Available: available,
  effectiveAllowIpv6: allowIpv6 && available,
  linked,
});

export async function getPlayitAgentSettings(linked: boolean): Promise<PlayitAgentSettingsState> {
  const { playitAgentRegion: region, playitAllowIpv6 } = await userPreferencesService.getAll();
  // An unknown stored region becomes automatic. IPv6 is allowed unless the preference is exactly
  // false, so a missing value also allows it.
  const stored = {
    region: isPlayitAgentRegion(region) ? region : 'automatic',
    allowIpv6: playitAllowIpv6 !== false,
  } as const;
  return stateOf(stored, ipv6Available(), linked);
}

/** The settings that the service has accepted last, to avoid sending them again. */
let lastApplied = '';

/**
 * Availability is part of the text, so a computer that gains IPv6 turns a1|automatic|true|false
 * into a1|automatic|true|true, and the settings are sent again.
 */
const routingText = (agentId: string, { region, allowIpv6 }: PlayitAgentSettings, available: boolean) =>
  [agentId, region, allowIpv6, available].join('|');

async function writeRouting(agentId: string, settings: PlayitAgentSettings): Promise<boolean> {
  // Read once, so that the flag sent, the text remembered and the value returned agree even if the
  // network changes during the call.
  const available = ipv6Available();
  const { region, allowIpv6 } = settings;
  const answer = await playitApiService.call('agents_routing_set', {
    agent_id: agentId,
    routing:
      region === 'automatic'
        ? { type: 'Automatic', details: null }
        : { type: 'Region', details: toServiceRegion(region) },
    disable_ip6: !(allowIpv6 && available),
  });
  if (answer.status !== 'success') {
    throw new FailureError('tunnelRoutingRefused', { detail: JSON.stringify(answer) });
  }
  // Set after the success check, so that refused settings do not pass for accepted ones.
  lastApplied = routingText(agentId, settings, available);
  return available;
}

/** Sends the user's routing settings to the service, and stores them once the service has accepted them. */
export async function updatePlayitAgentSettings(
  settings: PlayitAgentSettings,
): Promise<PlayitAgentSettingsState> {
  const { region, allowIpv6 } = settings;
  if (!isPlayitAgentRegion(region) || typeof allowIpv6 !== 'boolean') {
    throw new Error('Invalid Playit agent settings');
  }
  const account = await playitApiService.call('agents_rundata', {});
  if (account.status !== 'success') throw new FailureError('tunnelAccountUnread');
  // Throws on a refusal, which leaves both preferences as they were.
  const available = await writeRouting(account.data.agent_id, settings);
  await userPreferencesService.set('playitAgentRegion', region);
  await userPreferencesService.set('playitAllowIpv6', allowIpv6);
  return stateOf(settings, available, true);
}

/** Sends the stored settings to the service if they or this computer's network have changed since the last time. */
export async function applyPlayitAgentSettings(agentId: string): Promise<void> {
  const settings = await getPlayitAgentSettings(true);
  if (lastApplied !== routingText(agentId, settings, settings.ipv6Available)) {
    await writeRouting(agentId, settings);
  }
}

/** Measures three regions at a time and returns the nearest one. */
async function findNearestRegion(): Promise<PlayitCreationRegion> {
  // The three workers share one iterator, so each region is measured once and a slow answer holds
  // up just one worker.
  const regions = PLAYIT_CREATION_REGIONS.filter((region) => region !== 'global').values();
  let best: PlayitCreationRegion = 'global';
  let latency = Number.POSITIVE_INFINITY;
  const work = async () => {
    for (const region of regions) {
      const result = await testPlayitTarget(getTunnelPingTargetId(region)).catch(() => undefined);
      // The negated comparison also drops a latency that is not a number. With equal values the
      // region that finished first stays, and if every measurement fails the result is global.
      if (!result || result.error || !(result.latencyAvg < latency)) continue;
      best = region;
      latency = result.latencyAvg;
    }
  };
  await Promise.all([work(), work(), work()]);
  return best;
}

/** Chooses the default region for new tunnels once per agent, unless the user chooses one meanwhile. */
export async function recommendDefaultPlayitRegion(agentId: string, premium: boolean): Promise<void> {
  const before = await userPreferencesService.getAll();
  if (before.playitRegionalDefaultAgentId === agentId) return;
  const nearest = premium ? await findNearestRegion() : 'global';

  const account = await playitApiService.call('agents_rundata', {});
  // The agent may have changed during the measurement. Returning without the mark below lets a
  // later call try again.
  if (account.status !== 'success' || account.data.agent_id !== agentId) return;
  const best = account.data.account_features?.regional_tunnels ? nearest : 'global';
  // A default that differs from the one read before the measurement was set meanwhile, and it
  // stays.
  if ((await userPreferencesService.get('defaultPlayitRegion')) === before.defaultPlayitRegion) {
    await userPreferencesService.set('defaultPlayitRegion', best);
  }
  await userPreferencesService.set('playitRegionalDefaultAgentId', agentId);
}
