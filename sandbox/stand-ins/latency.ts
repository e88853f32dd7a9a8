/*
 * Delays the answer for each place by its entry in `state.distances` and records how many requests
 * were open together. `mostAtOnce` only rises here, so a test that measures twice must reset it.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { PING_TARGET_IDS, type PingTargetId } from '#shared/rules/playit-ping';
import { StandIn } from '../stand-in';

/** The tunnel service's latency targets in each region. */
export function latency() {
  const state = {
    /** Latencies in milliseconds; the default is 0. */
    distances: {} as Partial<Record<PingTargetId, number>>,
    /** The highest number of parallel requests. */
    mostAtOnce: 0,
  };
  let open = 0;
  const standIn = new StandIn(
    'latency',
    {
      'GET /:place': async (_request, { place }) => {
        const id = place as PingTargetId;
        // Counted before the wait, so that requests which overlap during the delay see each other.
        open += 1;
        state.mostAtOnce = Math.max(state.mostAtOnce, open);
        await sleep(state.distances[id] ?? 0);
        open -= 1;
        // `dc_id` counts from 1 in the order of `PING_TARGET_IDS`; an id outside the list gets 0.
        return {
          json: { dc: `dc-${id}`, dc_id: PING_TARGET_IDS.indexOf(id) + 1, region: id },
          headers: { 'x-server-ip': '127.0.0.1', 'x-client-ip': '127.0.0.1' },
        };
      },
    },
    (url) => ({
      tunnels: { places: Object.fromEntries(PING_TARGET_IDS.map((id) => [id, `${url}/${id}`])) },
    }),
  );
  return Object.assign(standIn, { state });
}
