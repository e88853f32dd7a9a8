/*
 * Decides when usage may be measured, and carries the measurements from the page to analytics.
 * Messages from the main window are parsed and passed to the tracker of the current session; its
 * finished events wait in the outbox, are handed to analytics after a short delay and are
 * acknowledged once flushed. A watchdog regularly stores a snapshot in the journal, from which the
 * next run ends a session that crashed. A session begins only if the build wants it, the user has
 * agreed and analytics are on; after `finalizeForQuit` there is no other.
 */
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

/**
 * Must stay well below the tracker's sleep gap of 15 seconds, or ordinary ticks would be taken for
 * sleep.
 */
const WATCHDOG_MS = 5000;
/**
 * With ticks of 5 seconds this is every 15 seconds, so a crash loses about that much measured
 * time.
 */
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
  /** False where no measurements are wanted. Events of earlier runs are still delivered. */
  readonly isEnabledForBuild: () => boolean;
}

/** The last state that the page reported, for a session that begins later. */
interface PageState {
  readonly screen: ScreenId | null;
  readonly visible: boolean;
  readonly focused: boolean;
  readonly creative?: AdEventMessage;
  readonly slotVisible: boolean;
}

/** Measures how the application is used, while the user agrees to it. No method throws. */
export class EngagementService {
  readonly #outbox: AnalyticsOutbox;
  readonly #journal: EngagementJournal;
  /**
   * Until `followWindow` is called there is no main window, and the handlers ignore their
   * messages.
   */
  #mainWindow: () => ShellWindow | undefined = () => undefined;
  /**
   * The window last reported to the tracker, needed to remove it after it was closed or replaced.
   */
  #windowId: number | undefined;
  #page: PageState = { screen: null, visible: true, focused: true, slotVisible: false };
  #tracker: EngagementTracker | undefined;
  #started: Promise<void> | undefined;
  /** Whether analytics are on. Nothing that is measured while they are off is stored. */
  #isEnabled = false;
  #isFinalized = false;
  /** Whether the screen is locked; remembered for a session that begins later. */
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
      // Passes the time of the measurement, not of the sending, and the uuid by which `onFlushed`
      // acknowledges the event.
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

  /** Starts the measurement, now or as soon as the user agrees to it. */
  init(): Promise<void> {
    // The promise is kept, so further calls share one start. A failed start is logged and not
    // tried again.
    this.#started ??= this.#start().catch((error) =>
      console.warn('[Engagement] Could not start the measurement:', messageOf(error)),
    );
    return this.#started;
  }

  handleScreen(from: ShellWindow, payload: unknown): void {
    const message = this.#isMain(from) && parseScreenMessage(payload);
    if (!message) return;
    this.#page = { ...this.#page, ...message };
    this.#tracker?.setScreen(message.screen);
  }

  handleInput(from: ShellWindow, payload: unknown): void {
    const message = this.#isMain(from) && parseInputMessage(payload);
    if (message) this.#tracker?.onInput(message.agoMs);
  }

  handleRendererVisibility(from: ShellWindow, payload: unknown): void {
    const message = this.#isMain(from) && parseVisibilityMessage(payload);
    if (!message) return;
    this.#page = { ...this.#page, ...message };
    // Before the window state, so that a page that hides and loses focus at once ends its period
    // as `renderer_hidden` and not as `blur`.
    this.#tracker?.setRendererVisible(message.visible);
    this.#pushWindowState();
  }

  handleAd(from: ShellWindow, payload: unknown): void {
    const message = this.#isMain(from) && parseAdMessage(payload);
    if (!message) return;
    if (message.type === 'creative_shown') this.#page = { ...this.#page, creative: message };
    if (message.type === 'creative_hidden') {
      this.#page = { ...this.#page, creative: undefined, slotVisible: false };
    }
    if (message.type === 'slot_visibility') this.#page = { ...this.#page, slotVisible: message.visible };
    this.#tracker?.handleAdMessage(message);
  }

  /** Call when the page reloads or closes. */
  pageLeft(): void {
    // A session that begins before the next page reports must not start on the old screen.
    this.#page = { ...this.#page, screen: null, creative: undefined, slotVisible: false };
    this.#tracker?.rendererReloaded();
    this.#pushWindowState();
  }

  onPower(event: PowerEvent): void {
    if (event === 'shutdown') return; // quits the application, which ends the session
    if (event === 'lock' || event === 'unlock') {
      this.#isLocked = event === 'lock';
      this.#tracker?.setSystemState({ locked: this.#isLocked });
      return;
    }
    this.#tracker?.setSystemState({ suspended: event === 'suspend' });
    // Written after the state change, so the snapshot already contains the closed period if the
    // computer does not wake up again.
    if (event === 'suspend') void this.#journal.write(this.#tracker?.snapshot());
  }

  /** Ends the session for good. Its events are stored when this returns, and sent if there is time. */
  async finalizeForQuit(reason: 'quit' | 'shutdown' = 'quit'): Promise<void> {
    if (this.#isFinalized) return;
    // Set before the first await, so that a start or opt-in still in progress can no longer begin
    // a session.
    this.#isFinalized = true;
    this.#stopTimers();
    this.#tracker?.endSession(reason);
    this.#tracker = undefined;
    this.#outbox.compact();
    // The session has ended properly, so the next run must not recover it.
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
    // Registered before the consent check, so that a later opt-in can begin a session even if this
    // start ends there.
    analytics.onEnabledChange((isEnabled) => this.#onAnalyticsToggled(isEnabled));
    analytics.onConsentConfirmed(() => void this.#beginIfAllowed('opt_in'));

    this.#isEnabled = await analytics.isAnalyticsEnabled();
    if (!(await this.#isAllowed())) return this.#discard();
    this.#outbox.load();
    // Must come before the new session, because it clears the journal that `#begin` writes to.
    const isRecovered = await this.#recoverStaleSession();
    await this.#beginIfAllowed('launch', isRecovered);
    this.#scheduleDrain();
  }

  async #isAllowed(): Promise<boolean> {
    const hasAgreed = await this.parts.analytics.isAnalyticsConsentConfirmed();
    // The flag is read after the await, so an opt-out in the meantime counts.
    return hasAgreed && this.#isEnabled;
  }

  async #beginIfAllowed(reason: 'launch' | 'opt_in', previousSessionRecovered = false): Promise<void> {
    if (!this.parts.isEnabledForBuild() || !(await this.#isAllowed())) return;
    // No await lies between this check and the assignment of `#tracker`. Consent and the analytics
    // switch may both call this at the same time, and still one session begins.
    if (!this.#tracker && !this.#isFinalized) this.#begin(reason, previousSessionRecovered);
  }

  #begin(reason: string, previousSessionRecovered: boolean): void {
    const tracker = this.#newTracker();
    this.#tracker = tracker;
    // The page's state is handed over before `startSession`. Without a session it is only
    // remembered, so a period that opens at the start gets the reason `session_start`.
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
    // Must precede `endSession`: `silent` holds back only the session's own event, and those of
    // open views and periods are discarded by `#onEvent` because of this flag.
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

  /** Ends the session of a run that crashed. Returns whether there was one. */
  async #recoverStaleSession(): Promise<boolean> {
    const snapshot = await this.#journal.read();
    if (!snapshot) return false;
    try {
      this.#newTracker().recoverFrom(snapshot);
      return true;
    } catch {
      return false;
    } finally {
      // Also after a failure, or each start would try the same broken snapshot again.
      await this.#journal.clear();
    }
  }

  #onWatchdog(): void {
    this.#ticks += 1;
    this.#tracker?.tick();
    this.#pushWindowState(); // also corrects changes that no event reported
    if (this.#ticks % JOURNAL_EVERY_TICKS === 0) {
      void this.#journal.write(this.#tracker?.snapshot());
      this.#outbox.compact();
    }
    if (this.#ticks % DRAIN_EVERY_TICKS === 0) this.#scheduleDrain();
  }

  #isMain(from: ShellWindow): boolean {
    return !from.destroyed && from === this.#mainWindow();
  }

  /** The focus is known only from the page. A minimised window counts as not visible. */
  #pushWindowState(): void {
    const window = this.#mainWindow();
    const id = window && !window.destroyed ? window.id : undefined;
    // Otherwise the old window would still count as on screen beside the new one.
    if (this.#windowId !== undefined && this.#windowId !== id) this.#tracker?.removeWindow(this.#windowId);
    this.#windowId = id;
    if (!window || id === undefined) return;
    const { focused } = this.#page;
    // A minimised window is thus reported as not visible, and ends its period with the reason
    // `hidden`.
    this.#tracker?.setWindowState(id, { focused, visible: window.visible, minimized: false });
  }

  #scheduleDrain(): void {
    if (this.#outbox.size === 0) return;
    // Later events do not move the timer: those of the same second are sent together, one second
    // after the first.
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
    // Reset, or `#scheduleDrain` would take the stopped timer for a running one and set no other.
    this.#drainTimer = undefined;
  }
}
