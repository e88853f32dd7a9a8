/*
 * Accepts batches of analytics events over HTTP, confirms them and collects them in memory for
 * inspection.
 */
import { StandIn } from '../stand-in';

interface AnalyticsEvent {
  readonly event: string;
  readonly uuid: string;
  readonly distinct_id: string;
  readonly timestamp: string;
  readonly properties: Readonly<Record<string, unknown>>;
}

/** The product analytics service; keeps the received events. */
export function analytics() {
  const events: AnalyticsEvent[] = [];
  const standIn = new StandIn(
    'analytics',
    {
      'POST /i/v1/analytics/events': ({ body }) => {
        const { batch } = JSON.parse(body.toString()) as { batch: AnalyticsEvent[] };
        events.push(...batch);
        // Confirms each event under its `uuid`; two events with the same one are both kept but
        // share one result.
        return { json: { results: Object.fromEntries(batch.map(({ uuid }) => [uuid, { result: 'ok' }])) } };
      },
    },
    (url) => ({ analytics: { endpoint: url, projectKey: 'sandbox' } }),
  );
  // Exposes the same array that the route fills, so later events appear in it.
  return Object.assign(standIn, { events });
}
