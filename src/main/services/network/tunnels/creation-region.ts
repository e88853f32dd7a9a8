/*
 * Settles the region of a new tunnel before anything is created at the service. `chooseRegion`
 * gathers the saved preference and, if needed, the account's features, and
 * `resolvePlayitCreationRegion` decides from these without any request. What the account allows
 * also goes into the tunnel cache.
 */
import { FailureError } from '#node/failure';
import {
  canUseTunnelRegion,
  isPlayitCreationRegion,
  type PlayitCreationRegion,
} from '#shared/rules/tunnel-regions';
import type { TunnelType } from '#shared/types/tunnels';
import { userPreferencesService } from '../../app/preferences';
import { playitApiService } from '../tunnel-service';
import { setTunnelGlobalMeta } from './cache';

/**
 * The region of a new tunnel. Without premium, a preferred region is replaced by "global", but a requested
 * region throws.
 */
export function resolvePlayitCreationRegion(
  requested: string | undefined,
  preferred: string | undefined,
  hasRegions: boolean,
): PlayitCreationRegion {
  if (requested !== undefined && !isPlayitCreationRegion(requested)) {
    throw new FailureError('tunnelRegionUnknown');
  }
  // An unknown preference counts as "global", while an unknown request has already thrown.
  const region = requested ?? (isPlayitCreationRegion(preferred) ? preferred : 'global');
  if (region === 'global' || hasRegions) return region;
  if (requested) throw new FailureError('tunnelRegionsNeedPremium');
  return 'global';
}

export async function chooseRegion(
  requested: string | undefined,
  tunnelType: TunnelType,
): Promise<PlayitCreationRegion> {
  const preferred = await userPreferencesService.get('defaultPlayitRegion');
  let hasRegions = false;
  // "global" needs no premium, so a requested "global" skips the account request even if another
  // region is preferred; `hasRegions` then stays false without effect.
  if ((requested ?? preferred ?? 'global') !== 'global') {
    const account = await playitApiService.call('agents_rundata', {});
    if (account.status !== 'success') throw new FailureError('tunnelRegionsUnverified');
    hasRegions = account.data.account_features?.regional_tunnels === true;
    // `tunnelFailureOf` reads this to choose the message when the tunnel limit is reached.
    setTunnelGlobalMeta({ hasPremium: hasRegions });
  }
  const region = resolvePlayitCreationRegion(requested, preferred, hasRegions);
  // Checked last, because the fallback to "global" may have replaced the preferred region.
  if (!canUseTunnelRegion(region, tunnelType)) throw new FailureError('tunnelRegionNotForKind');
  return region;
}
