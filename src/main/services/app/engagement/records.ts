import type { AdEventMessage, AdId, AdKind, ScreenId } from '#shared/types/contract/app/engagement';

/**
 * The tracker's counters. The journal stores these fields under the same names and in the same order. `sv` stands for
 * screen views, `iv` for in-view periods and `ep` for engaged periods: `Seq` numbers them, `Count` is their total.
 * Points in time are milliseconds since 1970, durations are milliseconds.
 */

/** One session, from the start of the measurement to its end. */
export interface EngagementSession {
  readonly id: string;
  readonly startedAt: number;
  svSeq: number;
  svCount: number;
  ivCount: number;
  epCount: number;
  inViewMs: number;
  engagedMs: number;
}

/** What was measured for one creative during one screen view. */
export interface AdSlotAggregate {
  readonly adId: AdId;
  readonly adKind: AdKind;
  impressions: number;
  viewable: number;
  clickable: number;
  viewableClickable: number;
  renderedMs: number;
  inViewMs: number;
  /** How long the advertisement's place was visible, also while it was empty. */
  slotMs: number;
  premium: boolean;
}

/** One visit to one screen. */
export interface ScreenView {
  readonly id: string;
  readonly screen: ScreenId;
  readonly startedAt: number;
  ivSeq: number;
  ivCount: number;
  epCount: number;
  inViewMs: number;
  engagedMs: number;
  /** In the order of their first impressions. */
  readonly ads: Partial<Record<AdId, AdSlotAggregate>>;
}

/** A part of a screen view in which the user has the window in front. */
export interface InViewPeriod {
  readonly id: string;
  readonly startedAt: number;
  readonly startReason: string;
  epSeq: number;
  epCount: number;
  engagedMs: number;
  /** 0 until the first engaged period has ended. */
  lastEpEndAt: number;
}

/** A part of an in-view period in which the user types or clicks. */
export interface EngagedPeriod {
  readonly id: string;
  readonly startedAt: number;
  lastInputAt: number;
}

export type AdCreative = Omit<Extract<AdEventMessage, { readonly type: 'creative_shown' }>, 'type'>;

export interface AdImpression {
  readonly adId: AdId;
  readonly startedAt: number;
  viewable: boolean;
}

export interface WindowState {
  readonly focused: boolean;
  readonly visible: boolean;
  readonly minimized: boolean;
}

/** Everything that is needed to end a session after the application has crashed. */
export interface EngagementSnapshot {
  readonly version: 1;
  readonly savedAt: number;
  readonly session: EngagementSession;
  readonly screenView: ScreenView | null;
  readonly inView: InViewPeriod | null;
  readonly engaged: EngagedPeriod | null;
  readonly creative: AdCreative | null;
  readonly impression: AdImpression | null;
  /** Events that were not sent, because there were too many. */
  readonly dropped: number;
}

export type EventProperties = Readonly<Record<string, unknown>>;

/** A measurement that is ready to be sent. */
export interface EngagementEvent {
  readonly event: string;
  /** The id of the session, view or period that was measured. */
  readonly entityId: string;
  readonly timestamp: number;
  readonly properties: EventProperties;
}

export interface Timers {
  /** Calls back once, after the delay. The returned value is for `clearTimer`. */
  readonly setTimer: (callback: () => void, delayMs: number) => unknown;
  readonly clearTimer: (timer: unknown) => void;
}

export type Emit = (event: string, entityId: string, timestamp: number, own: EventProperties) => void;
