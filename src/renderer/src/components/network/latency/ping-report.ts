/*
 * Turns measured latencies into readable text: single values, the treatment of the IP address, and
 * a report with one line per location. The report takes its order from getSortedPingTargets and
 * its names from answeringLocation.
 */
import { getBestTargetId } from '#shared/rules/playit-ping';
import type { PlayitPingResults, PlayitPingSummary } from '#shared/types/contract/network/latency';
import type { Lookup } from '../../../locales/keys';
import { answeringLocation } from './data-centres';
import { getSortedPingTargets } from './latencies';

/** Milliseconds, always with one decimal place. */
export const ms = (value: number): string => value.toFixed(1);

/** How the measurement treated the user's public IP address. */
export const ipText = (
  { clientIpCheckAvailable, clientIpChanged }: PlayitPingSummary,
  t: Lookup<'common'>,
) => {
  // Only an explicit false means that the check was unavailable; a missing field goes on to the
  // comparison of the addresses.
  if (clientIpCheckAvailable === false) return t('playitPing.ipUnavailable');
  return t(clientIpChanged ? 'playitPing.ipChanged' : 'playitPing.ipStable');
};

/** The whole test as plain text, for support. */
export function pingReport(results: PlayitPingResults, isAdvanced: boolean, t: Lookup<'common'>): string {
  const best = getBestTargetId(results);
  // The ids include locations without a result, so these get a line as well. A failed one shows
  // its error and leaves the loop before any number is formatted.
  const lines = getSortedPingTargets(results).map((id) => {
    const region = t(`playitPing.regions.${id}`);
    const result = results[id];
    if (!result) return `${region}: ${t('playitPing.waiting')}`;
    if (result.error) return `${region}: ${t('playitPing.unreachable')} (${result.error})`;
    const parts = [
      answeringLocation(result),
      `${t('playitPing.avg')}: ${ms(result.latencyAvg)} ms`,
      ...(isAdvanced
        ? [
            `${t('playitPing.minMax')}: ${ms(result.latencyMin)} / ${ms(result.latencyMax)} ms`,
            `${t('playitPing.jitter')}: ±${ms(result.latencyJitter)} ms`,
          ]
        : []),
      ipText(result, t),
    ];
    // At most one line gets the mark, because `best` is a single id.
    return `${region}${id === best ? ` [${t('playitPing.best')}]` : ''}: ${parts.join(' | ')}`;
  });
  return [t('playitPing.title'), t('playitPing.description'), ...lines].join('\n');
}
