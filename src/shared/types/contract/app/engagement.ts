import type { Request } from '../request';

/** The screens that usage statistics distinguish. */
export type ScreenId = 'home' | 'server_dashboard' | 'server_search' | 'setup_wizard' | 'server_startup';

/** The features that the application's own advertisement can show. */
export type AdId = 'multihost' | 'premium';
export type AdKind = 'video' | 'image';

/** Events of that advertisement. */
export type AdEventMessage =
  | {
      readonly type: 'creative_shown';
      /** The screen of the advertisement. */
      readonly placement: ScreenId;
      readonly adId: AdId;
      readonly adKind: AdKind;
      readonly clickable: boolean;
      readonly userIsPremium: boolean;
    }
  | { readonly type: 'creative_hidden' }
  | { readonly type: 'slot_visibility'; readonly visible: boolean }
  | { readonly type: 'click'; readonly inputMethod: 'pointer' | 'keyboard' };

/** The window may always send these messages: without the user's consent, the host ignores them. */
export interface EngagementMessages {
  ENGAGEMENT_SCREEN: [{ readonly screen: ScreenId | null }];
  /** Milliseconds since the latest input. */
  ENGAGEMENT_INPUT: [{ readonly agoMs: number }];
  /** Whether the page is visible and focused (`document.hasFocus()`), sent at each change. */
  ENGAGEMENT_RENDERER_VISIBILITY: [{ readonly visible: boolean; readonly focused: boolean }];
  ENGAGEMENT_AD_EVENT: [AdEventMessage];
  ANALYTICS_SERVER_LAUNCH_SUCCESS: [properties?: Readonly<Record<string, unknown>>];
}

export interface EngagementRequests {
  ANALYTICS_GET_IDS: Request<[], { readonly installId: string; readonly distinctId: string }>;
}
