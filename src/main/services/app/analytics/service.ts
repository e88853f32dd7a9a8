import { appendFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Listeners } from '#node/listeners';
import type { PreferenceChange, UserPreferencesService } from '../preferences';
import { redactDetails } from '../redaction';
import { type AnalyticsSettings, type EventClient, openEventClient, type Properties } from './event-client';
import { type AnalyticsIds, loadIds } from './identifiers';
import { getDetailedOsInfo, type OsDetails, osFamilyFor } from './os-details';
import { EventRateLimit } from './rate-limit';

export interface TrackOptions {
  /** For events that were already counted when they were stored: they are not limited again. */
  readonly bypassRateLimit?: boolean;
  readonly timestamp?: Date;
  readonly uuid?: string;
}

export interface AnalyticsData extends AnalyticsIds {
  readonly analyticsEnabled: boolean;
  readonly os: string;
  readonly appVersion: string;
}

interface AnalyticsParts {
  readonly userDataDir: string;
  readonly preferences: UserPreferencesService;
  readonly settings: () => AnalyticsSettings;
  readonly appVersion: string;
  readonly trafficType: string;
}

const UNKNOWN_ID = 'unknown';

const osProperties = (os: OsDetails) => ({
  os: os.name,
  os_platform: os.platform,
  os_distro: os.distro,
  os_version: os.version,
  os_release: os.release,
  os_arch: os.arch,
  ...(os.distroId === undefined ? {} : { os_distro_id: os.distroId }),
});

/**
 * Sends every analytics event of the application. Nothing is sent before the user has agreed or after the
 * user has switched analytics off. Only storing that setting can fail; no other method throws.
 */
export class AnalyticsService {
  readonly #flushed = new Listeners<[uuids: readonly string[]]>('Analytics');
  readonly #enabledChange = new Listeners<[enabled: boolean]>('Analytics');
  readonly #consentConfirmed = new Listeners<[]>('Analytics');
  readonly #rateLimit = new EventRateLimit();
  #started: Promise<void> | undefined;
  #loadingIds: Promise<AnalyticsIds> | undefined;
  #ids: AnalyticsIds | undefined;
  #client: Promise<EventClient | undefined> | undefined;
  #ended = false;

  constructor(private readonly parts: AnalyticsParts) {
    parts.preferences.onChange((change) => this.#followPreferences(change));
  }

  initialize(): Promise<void> {
    this.#started ??= (async () => {
      await this.parts.preferences.initialize();
      await this.ensureIdsLoaded();
      await this.#sendIdentity();
    })();
    return this.#started;
  }

  /** Returns whether the event was handed to the client. */
  async track(event: string, properties: Properties = {}, options: TrackOptions = {}): Promise<boolean> {
    try {
      await this.initialize();
      if (!(await this.#isAllowed())) return false;
      const os = await getDetailedOsInfo();
      const client = await this.#openClient();
      const distinctId = this.getDistinctId() === UNKNOWN_ID ? 'anonymous' : this.getDistinctId();
      // No `await` between the count and the capture, so that simultaneous events cannot pass the limit together.
      if (client && !options.bypassRateLimit && !this.#rateLimit.admit(distinctId, Date.now())) return false;
      const { timestamp, uuid } = options;
      // Left out, because the backend knows this id and could connect the events with an account.
      const { install_id: _installId, installId: _sameId, ...given } = redactDetails(properties);
      const complete = {
        ...given,
        ...osProperties(os),
        os_family: osFamilyFor(os.platform),
        app_version: this.parts.appVersion,
        traffic_type: this.parts.trafficType,
        update_channel: this.parts.preferences.getSnapshot().updateChannel ?? 'latest',
        ts: timestamp?.getTime() ?? Date.now(),
      };
      client?.capture({ distinctId, event, properties: complete, timestamp, uuid });
      if (process.env.QUORL_ANALYTICS_DEBUG === '1') {
        await this.#writeDebugLine({
          event,
          uuid: uuid ?? null,
          timestamp: timestamp ?? new Date(),
          properties: complete,
        });
      }
      return client !== undefined;
    } catch {
      return false;
    }
  }

  /** Sends a description of this computer once, for all events. */
  async identify(): Promise<void> {
    await this.initialize();
    await this.#sendIdentity();
  }

  getInstallId(): string {
    return this.#ids?.installId ?? UNKNOWN_ID;
  }

  getDistinctId(): string {
    return this.#ids?.distinctId ?? UNKNOWN_ID;
  }

  async ensureIdsLoaded(): Promise<AnalyticsIds> {
    this.#loadingIds ??= loadIds(this.parts.userDataDir);
    this.#ids = await this.#loadingIds;
    return this.#ids;
  }

  async isAnalyticsEnabled(): Promise<boolean> {
    return (await this.parts.preferences.get('analyticsEnabled')) !== false;
  }

  /** False while the first-launch dialog is not answered, and while the preferences cannot be read. */
  async isAnalyticsConsentConfirmed(): Promise<boolean> {
    return (await this.parts.preferences.get('initialSetupCompleted')) === true;
  }

  async getAnalyticsData(): Promise<AnalyticsData> {
    await this.initialize();
    return {
      installId: this.getInstallId(),
      distinctId: this.getDistinctId(),
      analyticsEnabled: await this.isAnalyticsEnabled(),
      os: (await getDetailedOsInfo()).distro,
      appVersion: this.parts.appVersion,
    };
  }

  /** Calls the listener with the ids of events that the service received. */
  onFlushed(listener: (uuids: readonly string[]) => void): () => void {
    return this.#flushed.add(listener);
  }

  onEnabledChange(listener: (enabled: boolean) => void): () => void {
    return this.#enabledChange.add(listener);
  }

  onConsentConfirmed(listener: () => void): () => void {
    return this.#consentConfirmed.add(listener);
  }

  /** Throws when the setting was not stored, so that a user who opts out learns of it. */
  setAnalyticsEnabled(enabled: boolean): Promise<void> {
    return this.parts.preferences.set('analyticsEnabled', enabled);
  }

  /** Sends the queued events and closes the client for good. */
  async shutdown(): Promise<void> {
    this.#ended = true;
    const client = this.#client;
    this.#client = undefined;
    await (await client)?.close().catch(() => {});
  }

  #followPreferences({ key, before, now }: PreferenceChange): void {
    if (key === 'analyticsEnabled') this.#notifyEnabledChanged(now.analyticsEnabled);
    if (key === 'initialSetupCompleted' && now.initialSetupCompleted) this.#notifyConsentConfirmed();
    if (key === 'updateChannel')
      void this.track('app_update_channel_changed', { channel: now.updateChannel });
    if (key === 'autoUpdatesEnabled' && now.autoUpdatesEnabled !== before.autoUpdatesEnabled) {
      void this.track(now.autoUpdatesEnabled ? 'app_auto_update_enabled' : 'app_auto_update_disabled', {
        platform: process.platform,
        current_version: this.parts.appVersion,
      });
    }
  }

  #notifyEnabledChanged(enabled: boolean): void {
    this.#enabledChange.tell(enabled);
    if (enabled) return void this.identify();
    const client = this.#client;
    this.#client = undefined;
    void client?.then((open) => open?.discard()).catch(() => {});
  }

  #notifyConsentConfirmed(): void {
    this.#consentConfirmed.tell();
    void this.identify();
  }

  async #isAllowed(): Promise<boolean> {
    return (await this.isAnalyticsEnabled()) && (await this.isAnalyticsConsentConfirmed());
  }

  async #sendIdentity(): Promise<void> {
    try {
      if (!(await this.#isAllowed()) || !this.#ids) return;
      const os = osProperties(await getDetailedOsInfo());
      const client = await this.#openClient();
      client?.identify(this.#ids.distinctId, { ...os, app_version: this.parts.appVersion });
    } catch {
      // The next start sends the description again.
    }
  }

  /** Opens the client for the first event that may be sent. Undefined when no project key is set. */
  #openClient(): Promise<EventClient | undefined> {
    if (this.#ended) return Promise.resolve(undefined);
    this.#client ??= (async () => {
      const settings = this.parts.settings();
      return settings.projectKey
        ? openEventClient(settings, (uuids) => this.#flushed.tell(uuids))
        : undefined;
    })();
    return this.#client;
  }

  async #writeDebugLine(line: object): Promise<void> {
    const path = join(this.parts.userDataDir, 'analytics_debug.jsonl');
    await appendFile(path, `${JSON.stringify(line)}\n`).catch(() => {});
  }
}
