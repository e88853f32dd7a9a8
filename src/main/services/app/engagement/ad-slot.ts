import type { AdEventMessage } from '#shared/types/contract/app/engagement';
import type { AdCreative, AdImpression, AdSlotAggregate, Emit, ScreenView, Timers } from './records';

/** What the slot needs to know about the rest of the window. */
interface VisibleScreen {
  readonly view?: ScreenView;
  /** Whether the page is visible, with or without focus. */
  readonly isShown: boolean;
  /** The id of the period in which the user has the window in front. */
  readonly inViewId?: string;
}

interface AdSlotDeps extends Timers {
  readonly now: () => number;
  readonly visibleScreen: () => VisibleScreen;
  readonly newId: () => string;
  readonly emit: Emit;
  /** How long the slot must be visible without a break to count as seen. */
  readonly viewableMinMs: number;
}

const NOTHING = { rendered: false, inView: false, slotOn: false } as const;

/** Measures how long the slot for the application's own features is visible, and what it shows. */
export class AdSlot {
  creative: AdCreative | undefined;
  impression: AdImpression | undefined;
  #isVisible = false;
  /** What was visible at the last update, and the time of that update. */
  #flags: Readonly<Record<keyof typeof NOTHING, boolean>> = NOTHING;
  #lastAt = 0;
  #timer: unknown;

  constructor(private readonly deps: AdSlotDeps) {}

  /** Call after anything in or around the slot has changed. */
  update(): void {
    const now = this.deps.now();
    this.credit(now);
    const { view, isShown, inViewId } = this.deps.visibleScreen();
    const { creative } = this;
    const rendered = isShown && view !== undefined && view.screen === creative?.placement;
    const inView = rendered && inViewId !== undefined;
    this.#flags = { rendered, inView, slotOn: inView && this.#isVisible };
    if (rendered && creative && !this.impression) this.#beginImpression(view, creative, now);
    this.#watchViewable();
  }

  /** Adds the time since the last update to what was visible during it. */
  credit(until: number): void {
    const passed = until - this.#lastAt;
    this.#lastAt = until;
    const shown = this.#aggregate();
    if (passed <= 0 || !shown) return;
    if (this.#flags.rendered) shown.renderedMs += passed;
    if (this.#flags.inView) shown.inViewMs += passed;
    if (this.#flags.slotOn) shown.slotMs += passed;
  }

  endImpression(): void {
    this.impression = undefined;
    this.#stopTimer();
  }

  /** The session has ended, so nothing counts as visible any more. */
  stop(): void {
    this.endImpression();
    this.#flags = NOTHING;
  }

  /** Call when the page is gone, with everything it showed. */
  reset(): void {
    this.creative = undefined;
    this.#isVisible = false;
    this.endImpression();
  }

  /** Continues the measurement of an earlier run. */
  restore(creative: AdCreative | undefined, impression: AdImpression | undefined, at: number): void {
    this.creative = creative;
    this.impression = impression;
    this.#lastAt = at;
  }

  handle(message: AdEventMessage): void {
    switch (message.type) {
      case 'click':
        this.#click(message.inputMethod);
        break;
      case 'slot_visibility':
        this.#isVisible = message.visible;
        this.update();
        break;
      case 'creative_hidden':
        this.credit(this.deps.now());
        this.reset();
        this.update();
        break;
      case 'creative_shown': {
        const { type: _type, ...creative } = message;
        this.#show(creative);
      }
    }
  }

  #show(creative: AdCreative): void {
    const { placement, adId, clickable, userIsPremium } = creative;
    if (this.creative?.placement === placement && this.creative.adId === adId) {
      this.creative = { ...this.creative, clickable, userIsPremium };
      const shown = this.deps.visibleScreen().view?.ads[adId];
      if (shown) shown.premium = userIsPremium;
      return;
    }
    this.credit(this.deps.now());
    this.endImpression();
    this.creative = creative;
    this.update();
  }

  #aggregate(): AdSlotAggregate | undefined {
    return this.impression && this.deps.visibleScreen().view?.ads[this.impression.adId];
  }

  #beginImpression({ ads }: ScreenView, creative: AdCreative, startedAt: number): void {
    const { adId, adKind, clickable, userIsPremium } = creative;
    this.impression = { adId, startedAt, viewable: false };
    const counts = { impressions: 0, viewable: 0, clickable: 0, viewableClickable: 0 };
    const shown = ads[adId] ?? {
      adId,
      adKind,
      ...counts,
      renderedMs: 0,
      inViewMs: 0,
      slotMs: 0,
      premium: userIsPremium,
    };
    ads[adId] = shown;
    shown.impressions += 1;
    if (clickable) shown.clickable += 1;
    shown.premium = userIsPremium;
  }

  #watchViewable(): void {
    if (this.impression && !this.impression.viewable && this.#flags.slotOn) {
      this.#timer ??= this.deps.setTimer(() => {
        this.#timer = undefined;
        this.#markViewable();
      }, this.deps.viewableMinMs);
    } else this.#stopTimer();
  }

  #markViewable(): void {
    const shown = this.#aggregate();
    if (!this.impression || this.impression.viewable || !this.#flags.slotOn || !shown) return;
    this.impression.viewable = true;
    shown.viewable += 1;
    if (this.creative?.clickable) shown.viewableClickable += 1;
  }

  #stopTimer(): void {
    if (this.#timer !== undefined) this.deps.clearTimer(this.#timer);
    this.#timer = undefined;
  }

  #click(inputMethod: string): void {
    const { creative, impression } = this;
    const { view, inViewId } = this.deps.visibleScreen();
    if (!creative?.clickable || view?.screen !== creative.placement) return;
    const now = this.deps.now();
    const id = this.deps.newId();
    this.deps.emit('ad_click', id, now, {
      ad_click_id: id,
      screen_view_id: view.id,
      screen: view.screen,
      ad_id: creative.adId,
      ad_kind: creative.adKind,
      input_method: inputMethod,
      viewable_at_click: this.#flags.slotOn,
      ms_since_impression_start: impression ? Math.round(now - impression.startedAt) : null,
      in_view_period_id: inViewId ?? null,
    });
  }
}

/** Emits one summary per creative for a screen view that has ended. */
export function emitSummaries({ id, screen, ads }: ScreenView, endedAt: number, emit: Emit): void {
  for (const shown of Object.values(ads)) {
    emit('ad_slot_summary', `${id}:${shown.adId}`, endedAt, {
      screen_view_id: id,
      screen,
      ad_id: shown.adId,
      ad_kind: shown.adKind,
      impressions: shown.impressions,
      viewable_impressions: shown.viewable,
      clickable_impressions: shown.clickable,
      viewable_clickable_impressions: shown.viewableClickable,
      rendered_ms: Math.round(shown.renderedMs),
      in_view_ms: Math.round(shown.inViewMs),
      slot_in_view_ms: Math.round(shown.slotMs),
      user_is_premium: shown.premium,
    });
  }
}
