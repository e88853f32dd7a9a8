import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { messageOf } from '#node/errors';
import type { AdEventMessage, ScreenId } from '#shared/types/contract/app/engagement';
import type { PowerEvent, ShellWindow } from '../../../shell';
import type { AnalyticsService } from '../analytics';
import { AnalyticsOutbox, eventUuid } from '../outbox';
import { EngagementJournal } from './journal';
import { parseAdMessage, parseInputMessage, parseScreenMessage, parseVisibilityMessage } from './messages';
import type { EngagementEvent } from './records';
import { EngagementTracker } from './tracker';

const WATCHDOG_MS = 5000;
const JOURNAL_EVERY_TICKS = 3;
const DRAIN_EVERY_TICKS = 6;
const DRAIN_DEBOUNCE_MS = 1000;
const OUTBOX_MAX_EVENTS = 5000;
const OUTBOX_TTL_MS = 14 * 24 * 60 * 60 * 1000;
const OUTBOX_MAX_INFLIGHT = 100;

interface EngagementParts {
  readonly userDataDir: string;
  readonly analytics: Pick<
    AnalyticsService,
    | 'initialize'
    | 'isAnalyticsEnabled'
    | 'isAnalyticsConsentConfirmed'
    | 'onConsentConfirmed'
    | 'onEnabledChange'
    | 'onFlushed'
    | 'track'
  >;
  /** False where nobody wants to know; what earlier runs have measured is delivered all the same. */
  readonly isWanted: () => boolean;
}

/** What the page has said last, for a session that begins later. */
interface PageState {
  readonly screen: ScreenId | null;
  readonly visible: boolean;
  readonly focused: boolean;
  readonly creative?: AdEventMessage;
  readonly slotVisible: boolean;
}

/**
 * Measures how the application is used, while the user agrees to that. Whatever happens here disturbs nobody: no
 * operation fails.
 */
export class EngagementService {
  readonly #outbox: AnalyticsOutbox;
  readonly #journal: EngagementJournal;
  #mainWindow: () => ShellWindow | undefined = () => undefined;
  #windowId: number | undefined;
  #page: PageState = { screen: null, visible: true, focused: true, slotVisible: false };
  #tracker: EngagementTracker | undefined;
  #started: Promise<void> | undefined;
  /** The switch as last heard of: nothing is kept of what is measured while it is off. */
  #isEnabled = false;
  #isFinalized = false;
  /** The screen; also for a session that begins behind it. */
  #isLocked = false;
  #ticks = 0;
  #watchdog: NodeJS.Timeout | undefined;
  #drainTimer: NodeJS.Timeout | undefined;

  constructor(private readonly parts: EngagementParts) {
    const { userDataDir, analytics } = parts;
    this.#journal = new EngagementJournal(join(userDataDir, 'engagement_journal.json'));
    this.#outbox = new AnalyticsOutbox({
      filePath: join(userDataDir, 'analytics_outbox.jsonl'),
      maxEvents: OUTBOX_MAX_EVENTS,
      ttlMs: OUTBOX_TTL_MS,
      maxInflight: OUTBOX_MAX_INFLIGHT,
      send: ({ event, properties, timestamp, uuid }) =>
        analytics.track(event, properties, {
          timestamp: new Date(timestamp),
          uuid,
          bypassRateLimit: true,
        }),
    });
  }

  followWindow(mainWindow: () => ShellWindow | undefined): void {
    this.#mainWindow = mainWindow;
  }

  /** Begins to measure, if the user has agreed to it; otherwise as soon as they do. */
  init(): Promise<void> {
    this.#started ??= this.#start().catch((error) =>
      console.warn('[Engagement] Nothing is measured:', messageOf(error)),
    );
    return this.#started;
  }

  handleScreen(from: ShellWindow, payload: unknown): void {
    const said = this.#isMain(from) && parseScreenMessage(payload);
    if (!said) return;
    this.#page = { ...this.#page, ...said };
    this.#tracker?.setScreen(said.screen);
  }

  handleInput(from: ShellWindow, payload: unknown): void {
    const said = this.#isMain(from) && parseInputMessage(payload);
    if (said) this.#tracker?.onInput(said.agoMs);
  }

  handleRendererVisibility(from: ShellWindow, payload: unknown): void {
    const said = this.#isMain(from) && parseVisibilityMessage(payload);
    if (!said) return;
    this.#page = { ...this.#page, ...said };
    this.#tracker?.setRendererVisible(said.visible);
    this.#pushWindowState();
  }

  handleAd(from: ShellWindow, payload: unknown): void {
    const said = this.#isMain(from) && parseAdMessage(payload);
    if (!said) return;
    if (said.type === 'creative_shown') this.#page = { ...this.#page, creative: said };
    if (said.type === 'creative_hidden') {
      this.#page = { ...this.#page, creative: undefined, slotVisible: false };
    }
    if (said.type === 'slot_visibility') this.#page = { ...this.#page, slotVisible: said.visible };
    this.#tracker?.handleAdMessage(said);
  }

  /** The page reloads, or is gone. */
  pageLeft(): void {
    this.#page = { ...this.#page, screen: null, creative: undefined, slotVisible: false };
    this.#tracker?.rendererReloaded();
    this.#pushWindowState();
  }

  onPower(event: PowerEvent): void {
    if (event === 'shutdown') return; // leads to the end of the application, as every other wish to quit
    if (event === 'lock' || event === 'unlock') {
      this.#isLocked = event === 'lock';
      this.#tracker?.setSystemState({ locked: this.#isLocked });
      return;
    }
    this.#tracker?.setSystemState({ suspended: event === 'suspend' });
    if (event === 'suspend') void this.#journal.write(this.#tracker?.snapshot());
  }

  /** Ends the session for good; what it has measured is on the disk when this returns, and sent if there is time. */
  async finalizeForQuit(reason: 'quit' | 'shutdown' = 'quit'): Promise<void> {
    if (this.#isFinalized) return;
    this.#isFinalized = true;
    this.#stopTimers();
    this.#tracker?.endSession(reason);
    this.#tracker = undefined;
    this.#outbox.compact();
    await this.#journal.clear();
    if (reason === 'quit') await this.#drain();
  }

  async #start(): Promise<void> {
    const { analytics } = this.parts;
    await analytics.initialize();
    analytics.onFlushed((uuids) => {
      this.#outbox.ack(uuids);
      this.#outbox.compact();
      this.#scheduleDrain();
    });
    analytics.onEnabledChange((isEnabled) => this.#onAnalyticsToggled(isEnabled));
    analytics.onConsentConfirmed(() => void this.#beginIfAllowed('opt_in'));

    this.#isEnabled = await analytics.isAnalyticsEnabled();
    if (!(await this.#isAllowed())) return this.#discard();
    this.#outbox.load();
    const isRecovered = await this.#recoverStaleSession();
    await this.#beginIfAllowed('launch', isRecovered);
    this.#scheduleDrain();
  }

  async #isAllowed(): Promise<boolean> {
    const hasAgreed = await this.parts.analytics.isAnalyticsConsentConfirmed();
    return hasAgreed && this.#isEnabled;
  }

  async #beginIfAllowed(reason: 'launch' | 'opt_in', previousSessionRecovered = false): Promise<void> {
    if (!this.parts.isWanted() || !(await this.#isAllowed())) return;
    if (!this.#tracker && !this.#isFinalized) this.#begin(reason, previousSessionRecovered);
  }

  #begin(reason: string, previousSessionRecovered: boolean): void {
    const tracker = this.#newTracker();
    this.#tracker = tracker;
    const { visible, screen, creative, slotVisible } = this.#page;
    tracker.setSystemState({ locked: this.#isLocked });
    tracker.setRendererVisible(visible);
    tracker.setScreen(screen);
    this.#pushWindowState();
    if (creative) tracker.handleAdMessage(creative);
    if (slotVisible) tracker.handleAdMessage({ type: 'slot_visibility', visible: true });
    tracker.startSession(reason, previousSessionRecovered);
    this.#watchdog = setInterval(() => this.#onWatchdog(), WATCHDOG_MS).unref();
    void this.#journal.write(tracker.snapshot());
  }

  #newTracker(): EngagementTracker {
    return new EngagementTracker({
      now: Date.now,
      newId: randomUUID,
      setTimer: (callback, delayMs) => setTimeout(callback, delayMs).unref(),
      clearTimer: (timer) => clearTimeout(timer as NodeJS.Timeout),
      emit: (event) => this.#onEvent(event),
    });
  }

  #onEvent({ event, entityId, timestamp, properties }: EngagementEvent): void {
    if (!this.#isEnabled) return;
    this.#outbox.enqueue({ uuid: eventUuid(event, entityId), event, timestamp, properties });
    this.#scheduleDrain();
  }

  #onAnalyticsToggled(isEnabled: boolean): void {
    this.#isEnabled = isEnabled;
    if (isEnabled) return void this.#beginIfAllowed('opt_in');
    this.#stopTimers();
    this.#tracker?.endSession('opt_out', { silent: true });
    this.#tracker = undefined;
    void this.#discard();
  }

  #discard(): Promise<void> {
    this.#outbox.purge();
    return this.#journal.clear();
  }

  /** Ends the session of a run that has crashed; answers whether there was one. */
  async #recoverStaleSession(): Promise<boolean> {
    const snapshot = await this.#journal.read();
    if (!snapshot) return false;
    try {
      this.#newTracker().recoverFrom(snapshot);
      return true;
    } catch {
      return false;
    } finally {
      await this.#journal.clear();
    }
  }

  #onWatchdog(): void {
    this.#ticks += 1;
    this.#tracker?.tick();
    this.#pushWindowState(); // also makes up for what nobody was told of
    if (this.#ticks % JOURNAL_EVERY_TICKS === 0) {
      void this.#journal.write(this.#tracker?.snapshot());
      this.#outbox.compact();
    }
    if (this.#ticks % DRAIN_EVERY_TICKS === 0) this.#scheduleDrain();
  }

  #isMain(from: ShellWindow): boolean {
    return !from.destroyed && from === this.#mainWindow();
  }

  /** The page knows whether it has the focus, and is not visible either while its window is minimised. */
  #pushWindowState(): void {
    const window = this.#mainWindow();
    const id = window && !window.destroyed ? window.id : undefined;
    if (this.#windowId !== undefined && this.#windowId !== id) this.#tracker?.removeWindow(this.#windowId);
    this.#windowId = id;
    if (!window || id === undefined) return;
    const { focused } = this.#page;
    this.#tracker?.setWindowState(id, { focused, visible: window.visible, minimized: false });
  }

  #scheduleDrain(): void {
    if (this.#outbox.size === 0) return;
    this.#drainTimer ??= setTimeout(() => {
      this.#drainTimer = undefined;
      void this.#drain();
    }, DRAIN_DEBOUNCE_MS).unref();
  }

  async #drain(): Promise<void> {
    await this.#outbox.drain().catch((error) => console.warn('[Engagement] drain failed:', messageOf(error)));
  }

  #stopTimers(): void {
    clearInterval(this.#watchdog);
    clearTimeout(this.#drainTimer);
    this.#drainTimer = undefined;
  }
}
