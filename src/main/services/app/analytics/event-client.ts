import { messageOf } from '#node/errors';

/** Values that an event carries. */
export type Properties = Readonly<Record<string, unknown>>;

export interface AnalyticsSettings {
  readonly endpoint: string;
  readonly projectKey: string;
}

export interface EventClient {
  capture(event: {
    readonly distinctId: string;
    readonly event: string;
    readonly properties: Properties;
    readonly timestamp?: Date;
    readonly uuid?: string;
  }): void;
  identify(distinctId: string, properties: Properties): void;
  /** Sends what is queued, for a few seconds at most, and ends. */
  close(): Promise<void>;
  /** Ends, and what is queued never leaves the machine. */
  discard(): Promise<void>;
}

const SHUTDOWN_MS = 3000;
const WARNING_PAUSE_MS = 300_000;

/** Opens the way to the analytics service. `delivered` hears which events have arrived there. */
export async function openEventClient(
  { endpoint, projectKey }: AnalyticsSettings,
  delivered: (uuids: readonly string[]) => void,
): Promise<EventClient> {
  // Loaded here, because most of what it holds is needed only by those who send something.
  const { CaptureError, PostHog } = await import('posthog-node');
  let discarded = false;
  let lastWarning = Number.NEGATIVE_INFINITY;

  function warn(error: unknown): void {
    if (discarded || Date.now() - lastWarning < WARNING_PAUSE_MS) return;
    lastWarning = Date.now();
    console.warn(
      '[Analytics] PostHog unreachable / telemetry delivery degraded (sampled):',
      messageOf(error),
    );
  }

  const client = new PostHog(projectKey, {
    host: endpoint,
    disableGeoip: false,
    isServer: false,
    requestTimeout: 3000,
    flushAt: 15,
    flushInterval: 5000,
    maxQueueSize: 200,
    fetchRetryCount: 1,
    fetchRetryDelay: 1000,
    fetch: async (url, options) => {
      if (discarded) throw new Error('Analytics are switched off');
      try {
        return await fetch(url, options);
      } catch (error) {
        // The client keeps these events for its next try and says nothing.
        warn(error);
        throw error;
      }
    },
  });

  // The client reports a batch that the service refused as an error first, and then as sent all the same.
  const lost = new Set<string>();
  client.on('error', (error: unknown) => {
    if (error instanceof CaptureError) for (const uuid of error.retryExhausted) lost.add(uuid);
    warn(error);
  });
  client.on('flush', (events: readonly { readonly uuid?: unknown }[]) => {
    const uuids = events.flatMap(({ uuid }) => (typeof uuid === 'string' && !lost.delete(uuid) ? uuid : []));
    if (uuids.length > 0) delivered(uuids);
  });

  return {
    capture: (event) => client.capture({ ...event, disableGeoip: false }),
    identify: (distinctId, properties) => client.identify({ distinctId, properties, disableGeoip: false }),
    close: () => client.shutdown(SHUTDOWN_MS),
    discard: () => {
      discarded = true;
      return client.shutdown(SHUTDOWN_MS);
    },
  };
}
