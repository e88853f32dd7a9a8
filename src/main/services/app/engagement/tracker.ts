/*
 * Turns changes of the screen, window, page and system, and the user's input, into finished
 * measurements that leave through `deps.emit`. The state setters store what is new and call
 * `#reconcile`, which opens or closes the in-view period depending on `#blocker`; input opens an
 * engaged period, which a timer ends. Totals are added from the inside out, so an outer level must
 * not be reported before its inner ones are closed. State may be set before `startSession`, but is
 * then only remembered. Advertisements are measured by `AdSlot`, which reads the clock and the
 * visibility from here.
 */
import type { AdEventMessage, ScreenId } from '#shared/types/contract/app/engagement';
import { AdSlot, emitSummaries } from './ad-slot';
import { INPUT_MAX_AGO_MS, isAdScreen } from './messages';
import type {
  EngagedPeriod,
  EngagementEvent,
  EngagementSession,
  EngagementSnapshot,
  EventProperties,
  InViewPeriod,
  ScreenView,
  Timers,
  WindowState,
} from './records';

const ENGAGEMENT_SCHEMA_VERSION = 1;
const CAP_WINDOW_MS = 3_600_000;

const DEFAULTS = {
  idleTimeoutMs: 30_000,
  viewableMinMs: 1000,
  maxEventsPerHour: 900,
  /** The watchdog ticks every few seconds. A longer gap means that the computer slept. */
  sleepGapThresholdMs: 15_000,
};

export interface TrackerDeps extends Timers {
  readonly now: () => number;
  readonly newId: () => string;
  readonly emit: (event: EngagementEvent) => void;
  readonly config?: Partial<typeof DEFAULTS>;
}

/**
 * The end reason of every level that recovery closes, in place of the usual one.
 */
const RECOVERED = 'recovered_unclean_exit';
/** These events are sent regardless of the hourly limit. */
const UNCAPPED: readonly string[] = ['app_session_started', 'app_session_ended'];

const isOnScreen = ({ visible, minimized }: WindowState): boolean => visible && !minimized;

/**
 * Measures how long the user has the window in front and works in it, per screen. Each session needs its
 * own tracker. The levels are nested: session, screen view, in-view period, engaged period; closing one
 * first closes those inside it.
 */
export class EngagementTracker {
  readonly #cfg: typeof DEFAULTS;
  readonly #windows = new Map<number, WindowState>();
  readonly #ads: AdSlot;
  #session: EngagementSession | undefined;
  /**
   * Set only during a session with a known screen. An in-view period needs it, as its time is
   * added to the view.
   */
  #view: ScreenView | undefined;
  #inView: InViewPeriod | undefined;
  #engaged: EngagedPeriod | undefined;
  /**
   * Kept without a session too, so that `startSession` can open the view.
   */
  #reportedScreen: ScreenId | null = null;
  #isRendererVisible = true;
  #isSuspended = false;
  #isLocked = false;
  /**
   * Not reset after a recovery, so a tracker that has recovered a session must not be used for
   * another.
   */
  #isRecovered = false;
  /** Set while events are recorded for an earlier time. */
  #clockAt: number | undefined;
  #lastTickAt = 0;
  #hourStart = 0;
  #hourCount = 0;
  #dropped = 0;
  #idleTimer: unknown;

  constructor(private readonly deps: TrackerDeps) {
    this.#cfg = { ...DEFAULTS, ...deps.config };
    this.#ads = new AdSlot({
      setTimer: deps.setTimer,
      clearTimer: deps.clearTimer,
      newId: deps.newId,
      viewableMinMs: this.#cfg.viewableMinMs,
      // Goes through `#now`, so that advertisements also follow a clock that is set back.
      now: () => this.#now(),
      emit: (...event) => this.#emit(...event),
      visibleScreen: () => ({ view: this.#view, isShown: this.#isShown(), inViewId: this.#inView?.id }),
    });
  }

  startSession(reason: string, previousSessionRecovered: boolean): void {
    if (this.#session) return;
    const startedAt = this.#now();
    const id = this.deps.newId();
    this.#session = {
      id,
      startedAt,
      svSeq: 0,
      svCount: 0,
      ivCount: 0,
      epCount: 0,
      inViewMs: 0,
      engagedMs: 0,
    };
    this.#dropped = 0;
    // While this is 0, `tick` does not look for gaps, and sleep before the first tick would be
    // counted.
    this.#lastTickAt = startedAt;
    this.#emit('app_session_started', id, startedAt, {
      start_reason: reason,
      previous_session_recovered: previousSessionRecovered,
    });
    this.#openView(startedAt);
    this.#reconcile('session_start');
  }

  /** `silent` ends the session without an event of its own. */
  endSession(reason: string, { silent = false } = {}): void {
    const session = this.#session;
    if (!session) return;
    const now = this.#now();
    this.#closeInView('session_end', now);
    this.#closeView('session_end', now);
    this.#stopIdleTimer();
    this.#ads.stop();
    if (!silent) {
      this.#emit('app_session_ended', session.id, now, {
        duration_ms: Math.max(0, Math.round(now - session.startedAt)),
        in_view_ms: session.inViewMs,
        engaged_ms: session.engagedMs,
        screen_view_count: session.svCount,
        in_view_period_count: session.ivCount,
        engaged_period_count: session.epCount,
        dropped_event_count: this.#dropped,
        end_reason: this.#reason(reason),
      });
    }
    // Cleared last, because the closing steps add their totals to the session and `#emit` reads
    // its id.
    this.#session = undefined;
  }

  setScreen(screen: ScreenId | null): void {
    if (screen === this.#reportedScreen) return;
    this.#reportedScreen = screen;
    if (!this.#session) return;
    const now = this.#now();
    this.#closeInView('screen_change', now);
    this.#closeView('navigated', now);
    this.#openView(now);
    this.#reconcile('screen_change');
  }

  setWindowState(id: number, state: WindowState): void {
    // An unknown window counts as a change of focus. The reason matters only if a period begins
    // now: a window that is shown again with its focus unchanged gives `window_show`.
    const hasFocusChanged = this.#windows.get(id)?.focused !== state.focused;
    this.#windows.set(id, { ...state });
    this.#reconcile(hasFocusChanged ? 'window_focus' : 'window_show');
  }

  removeWindow(id: number): void {
    if (this.#windows.delete(id)) this.#reconcile('window_show');
  }

  setRendererVisible(isVisible: boolean): void {
    this.#isRendererVisible = isVisible;
    this.#reconcile('renderer_visible');
  }

  /** Call when the page is gone; the next page reports its screen again. */
  rendererReloaded(): void {
    const now = this.#now();
    // Closed first and apart, since `#closeView` would give the period the reason
    // `renderer_reload`.
    this.#closeInView('renderer_gone', now);
    if (this.#session) this.#closeView('renderer_reload', now);
    // Otherwise `setScreen` would ignore a new page that reports the same screen.
    this.#reportedScreen = null;
    this.#ads.reset();
    this.#isRendererVisible = true;
    this.#reconcile('renderer_visible');
  }

  setSystemState({
    suspended = this.#isSuspended,
    locked = this.#isLocked,
  }: {
    readonly suspended?: boolean;
    readonly locked?: boolean;
  }): void {
    // If sleep and lock end in the same call, the reason is `resume`. If sleep ends first, the
    // lock still blocks, and the later unlock begins the period as `unlock`.
    const isUnlocked = this.#isLocked && !locked && !(this.#isSuspended && !suspended);
    this.#isSuspended = suspended;
    this.#isLocked = locked;
    this.#reconcile(isUnlocked ? 'unlock' : 'resume');
  }

  /** The user typed or clicked `agoMs` milliseconds ago. */
  onInput(agoMs = 0): void {
    if (!this.#inView) return;
    const ago = Number.isFinite(agoMs) ? Math.min(INPUT_MAX_AGO_MS, Math.max(0, agoMs)) : 0;
    // Moved up to the start of the in-view period or the end of the last engaged one, so that
    // engaged periods neither overlap nor begin outside.
    const at = Math.max(this.#now() - ago, this.#inView.startedAt, this.#inView.lastEpEndAt);
    this.#engaged ??= { id: this.deps.newId(), startedAt: at, lastInputAt: at };
    // An older input that is reported late must not bring the end forward.
    this.#engaged.lastInputAt = Math.max(this.#engaged.lastInputAt, at);
    this.#stopIdleTimer();
    const endsAt = this.#engaged.lastInputAt + this.#cfg.idleTimeoutMs;
    // The period ends at `endsAt` even if the timer fires late. An input at 80 s with an age of 2
    // seconds counts at 78 s, so the timer runs 28 seconds, until 108 s.
    this.#idleTimer = this.deps.setTimer(
      () => {
        this.#idleTimer = undefined;
        this.#closeEngaged('idle_timeout', endsAt);
      },
      Math.max(0, endsAt - this.deps.now()),
    );
  }

  handleAdMessage(message: AdEventMessage): void {
    this.#ads.handle(message);
  }

  /** Call every few seconds. A long gap between two calls counts as sleep of the computer. */
  tick(): void {
    const now = this.deps.now();
    if (this.#lastTickAt && now - this.#lastTickAt > this.#cfg.sleepGapThresholdMs) {
      // The period is closed as of the last tick, and the clock is released before the next one
      // begins. With ticks at 85 s and 125 s, the 40 seconds between them count for neither.
      this.#clockAt = this.#lastTickAt;
      this.setSystemState({ suspended: true });
      this.#clockAt = undefined;
      this.setSystemState({ suspended: false });
    }
    this.#lastTickAt = now;
  }

  /** What the next run needs to end this session if the application crashes. */
  snapshot(): EngagementSnapshot | null {
    if (!this.#session) return null;
    const savedAt = this.#now();
    // Adds the advertisement's time up to now, so that the copy below contains it.
    this.#ads.credit(savedAt);
    // A copy, because the counters go on changing while the caller writes it.
    return structuredClone({
      version: 1,
      savedAt,
      session: this.#session,
      screenView: this.#view ?? null,
      inView: this.#inView ?? null,
      engaged: this.#engaged ?? null,
      creative: this.#ads.creative ?? null,
      impression: this.#ads.impression ?? null,
      dropped: this.#dropped,
    });
  }

  /** Ends the session of a crashed run at the time it was last stored. Call only on a new tracker. */
  recoverFrom(snapshot: EngagementSnapshot): void {
    const { savedAt, session, screenView, inView, engaged, creative, impression, dropped } =
      structuredClone(snapshot);
    this.#isRecovered = true;
    // Stays set, so that everything is dated at the last snapshot: one saved at 9 s ends a session
    // from 0 s after 9000 ms, whenever the next run starts.
    this.#clockAt = savedAt;
    this.#session = session;
    this.#view = screenView ?? undefined;
    this.#inView = inView ?? undefined;
    this.#engaged = engaged ?? undefined;
    this.#dropped = dropped ?? 0;
    this.#ads.restore(creative ?? undefined, impression ?? undefined, savedAt);
    this.endSession(RECOVERED);
  }

  #now(): number {
    return this.#clockAt ?? this.deps.now();
  }

  #reason(reason: string): string {
    return this.#isRecovered ? RECOVERED : reason;
  }

  /** Whether the page is visible, with or without focus. */
  #isShown(): boolean {
    const isAwake = !this.#isSuspended && !this.#isLocked;
    const isAnyOnScreen = [...this.#windows.values()].some(isOnScreen);
    return this.#session !== undefined && isAwake && this.#isRendererVisible && isAnyOnScreen;
  }

  /** The first reason why the user does not have the window in front. */
  #blocker(): string | undefined {
    const windows = [...this.#windows.values()];
    const onScreen = windows.filter(isOnScreen);
    // The order decides which reason is reported if several apply: a computer that is both asleep
    // and locked gives `suspend`.
    if (!this.#view) return 'screen_change';
    if (windows.length === 0) return 'window_closed';
    if (this.#isSuspended) return 'suspend';
    if (this.#isLocked) return 'lock';
    if (onScreen.length === 0) return windows.some(({ minimized }) => minimized) ? 'minimized' : 'hidden';
    if (!this.#isRendererVisible) return 'renderer_hidden';
    return onScreen.some(({ focused }) => focused) ? undefined : 'blur';
  }

  /** Begins or ends the in-view period after a change. */
  #reconcile(startReason: string): void {
    if (this.#session) {
      // The blocker becomes the end reason. `startReason` is used only where a period opens, and
      // an open one keeps its first reason.
      const blocker = this.#blocker();
      if (blocker) this.#closeInView(blocker, this.#now());
      else {
        this.#inView ??= {
          id: this.deps.newId(),
          startedAt: this.#now(),
          startReason,
          epSeq: 0,
          epCount: 0,
          engagedMs: 0,
          lastEpEndAt: 0,
        };
      }
    }
    // Comes last, because `AdSlot` asks for the in-view period that was just opened or closed.
    this.#ads.update();
  }

  #openView(startedAt: number): void {
    const screen = this.#reportedScreen;
    if (!screen) return;
    const counts = { ivSeq: 0, ivCount: 0, epCount: 0, inViewMs: 0, engagedMs: 0 };
    this.#view = { id: this.deps.newId(), screen, startedAt, ...counts, ads: {} };
  }

  #closeEngaged(reason: string, endedAt: number): void {
    const period = this.#engaged;
    this.#engaged = undefined;
    this.#stopIdleTimer();
    const inView = this.#inView;
    if (!period || !inView || !this.#view || !this.#session) return;
    // Also for a period too short to report, so the next input cannot begin before this end.
    inView.lastEpEndAt = Math.max(inView.lastEpEndAt, endedAt);
    const duration = Math.round(endedAt - period.startedAt);
    if (duration < 1) return;
    // Only the in-view period is credited here; `#closeInView` passes the sum on to the view and
    // the session.
    inView.engagedMs += duration;
    inView.epCount += 1;
    inView.epSeq += 1;
    this.#emit('engaged_period_ended', period.id, endedAt, {
      engaged_period_id: period.id,
      in_view_period_id: inView.id,
      screen_view_id: this.#view.id,
      screen: this.#view.screen,
      engaged_seq: inView.epSeq,
      duration_ms: duration,
      active_ms: Math.max(0, Math.round(period.lastInputAt - period.startedAt)),
      end_reason: this.#reason(reason),
    });
  }

  #closeInView(reason: string, endedAt: number): void {
    const period = this.#inView;
    if (!period) return;
    // Must run while `#inView` is still set, and before its engaged time is read below.
    this.#closeEngaged('in_view_end', endedAt);
    this.#inView = undefined;
    const view = this.#view;
    const session = this.#session;
    const duration = Math.round(endedAt - period.startedAt);
    // Periods under 1 ms are left out of the counts and the numbering, and emit nothing.
    if (!view || !session || duration < 1) return;
    view.ivSeq += 1;
    // Added whether or not the event below passes the hourly limit, so the totals also cover
    // dropped events.
    for (const level of [view, session]) {
      level.ivCount += 1;
      level.inViewMs += duration;
      level.engagedMs += period.engagedMs;
      level.epCount += period.epCount;
    }
    this.#emit('in_view_period_ended', period.id, endedAt, {
      in_view_period_id: period.id,
      screen_view_id: view.id,
      screen: view.screen,
      in_view_seq: view.ivSeq,
      duration_ms: duration,
      engaged_ms: period.engagedMs,
      engaged_period_count: period.epCount,
      start_reason: period.startReason,
      end_reason: this.#reason(reason),
    });
  }

  #closeView(reason: 'navigated' | 'session_end' | 'renderer_reload', endedAt: number): void {
    const view = this.#view;
    if (!view) return;
    this.#closeInView(reason === 'navigated' ? 'screen_change' : reason, endedAt);
    // Both steps concern the view, which `AdSlot` gets through `visibleScreen`, so they run before
    // it is cleared.
    this.#ads.credit(endedAt);
    this.#ads.endImpression();
    this.#view = undefined;
    const session = this.#session;
    if (!session) return;
    emitSummaries(view, endedAt, (...event) => this.#emit(...event));
    session.svSeq += 1;
    session.svCount += 1;
    const hasAdSlot = isAdScreen(view.screen);
    const slotMs = Object.values(view.ads).reduce((sum, shown) => sum + shown.slotMs, 0);
    this.#emit('screen_view_ended', view.id, endedAt, {
      screen_view_id: view.id,
      screen: view.screen,
      screen_view_seq: session.svSeq,
      duration_ms: Math.max(0, Math.round(endedAt - view.startedAt)),
      in_view_ms: view.inViewMs,
      engaged_ms: view.engagedMs,
      in_view_period_count: view.ivCount,
      engaged_period_count: view.epCount,
      has_ad_slot: hasAdSlot,
      ad_slot_in_view_ms: hasAdSlot ? Math.round(slotMs) : null,
      end_reason: this.#reason(reason),
    });
  }

  #stopIdleTimer(): void {
    if (this.#idleTimer !== undefined) this.deps.clearTimer(this.#idleTimer);
    this.#idleTimer = undefined;
  }

  #emit(event: string, entityId: string, timestamp: number, own: EventProperties): void {
    // A dropped event is lost; only the number of such events reaches `app_session_ended`.
    if (!UNCAPPED.includes(event) && !this.#isWithinCap(timestamp)) {
      this.#dropped += 1;
      return;
    }
    this.deps.emit({
      event,
      entityId,
      timestamp,
      properties: {
        app_session_id: this.#session?.id ?? '',
        engagement_schema_version: ENGAGEMENT_SCHEMA_VERSION,
        recovered: this.#isRecovered,
        ...own,
      },
    });
  }

  #isWithinCap(timestamp: number): boolean {
    // The hour begins with the first counted event and does not slide. With the default of 900,
    // the next event is dropped until 3,600,000 ms after that first one, and then the count begins
    // at 0 again.
    if (this.#hourStart === 0 || timestamp - this.#hourStart >= CAP_WINDOW_MS) {
      this.#hourStart = timestamp;
      this.#hourCount = 0;
    }
    if (this.#hourCount >= this.#cfg.maxEventsPerHour) return false;
    this.#hourCount += 1;
    return true;
  }
}
