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
  /** Sends the queued events, for a few seconds at most, and closes the client. */
  close(): Promise<void>;
  /** Closes the client without sending the queued events. */
  discard(): Promise<void>;
}

const SHUTDOWN_MS = 3000;
const WARNING_PAUSE_MS = 300_000;

/** Connects to the analytics service. `delivered` is called with the ids of the events that the service received. */
export async function openEventClient(
  { endpoint, projectKey }: AnalyticsSettings,
  delivered: (uuids: readonly string[]) => void,
): Promise<EventClient> {
  // Loaded here, because users who send no analytics do not need this library.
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
        // The client retries these events by itself and logs nothing.
        warn(error);
        throw error;
      }
    },
  });

  // For a batch that the service refused, the client first emits an error and then reports it as sent.
  const exhausted = new Set<string>();
  client.on('error', (error: unknown) => {
    if (error instanceof CaptureError) for (const uuid of error.retryExhausted) exhausted.add(uuid);
    warn(error);
  });
  client.on('flush', (events: readonly { readonly uuid?: unknown }[]) => {
    const uuids = events.flatMap(({ uuid }) =>
      typeof uuid === 'string' && !exhausted.delete(uuid) ? uuid : [],
    );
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
