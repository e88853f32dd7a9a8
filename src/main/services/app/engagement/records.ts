import type { AdEventMessage, AdId, AdKind, ScreenId } from '#shared/types/contract/app/engagement';

/*
 * What the tracker counts in. The journal holds these under the same names and in the same order. Times are milliseconds
 * since 1970, lengths milliseconds.
 */

/** One run of the measurement. */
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

/** What one creative has had on one visit of a screen. */
export interface AdSlotAggregate {
  readonly adId: AdId;
  readonly adKind: AdKind;
  impressions: number;
  viewable: number;
  clickable: number;
  viewableClickable: number;
  renderedMs: number;
  inViewMs: number;
  slotMs: number;
  premium: boolean;
}

/** One visit of one screen. */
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

/** A part of a visit during which the user has the window before them. */
export interface InViewPeriod {
  readonly id: string;
  readonly startedAt: number;
  readonly startReason: string;
  epSeq: number;
  epCount: number;
  engagedMs: number;
  /** 0 before the first one has ended. */
  lastEpEndAt: number;
}

/** A part of that during which they do something. */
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

/** All that has to be known to end a session whose application has crashed. */
export interface EngagementSnapshot {
  readonly version: 1;
  readonly savedAt: number;
  readonly session: EngagementSession;
  readonly screenView: ScreenView | null;
  readonly inView: InViewPeriod | null;
  readonly engaged: EngagedPeriod | null;
  readonly creative: AdCreative | null;
  readonly impression: AdImpression | null;
  readonly dropped: number;
}

export type EventProperties = Readonly<Record<string, unknown>>;

/** A finished measurement. */
export interface EngagementEvent {
  readonly event: string;
  /** What was measured. */
  readonly entityId: string;
  readonly timestamp: number;
  readonly properties: EventProperties;
}

export interface Timers {
  /** Calls once, after so many milliseconds. The answer is for `clearTimer`. */
  readonly setTimer: (callback: () => void, delayMs: number) => unknown;
  readonly clearTimer: (timer: unknown) => void;
}

export type Emit = (event: string, entityId: string, timestamp: number, own: EventProperties) => void;
