import type { Request } from '../request';

/** The screens that are told apart when use is measured. */
export type ScreenId = 'home' | 'server_dashboard' | 'server_search' | 'setup_wizard' | 'server_startup';

/** What the slot for the application's own features can show. */
export type AdId = 'multihost' | 'premium';
export type AdKind = 'video' | 'image';

/** What happens in that slot. */
export type AdEventMessage =
  | {
      readonly type: 'creative_shown';
      /** The screen on which it is shown. */
      readonly placement: ScreenId;
      readonly adId: AdId;
      readonly adKind: AdKind;
      readonly clickable: boolean;
      readonly userIsPremium: boolean;
    }
  | { readonly type: 'creative_hidden' }
  | { readonly type: 'slot_visibility'; readonly visible: boolean }
  | { readonly type: 'click'; readonly inputMethod: 'pointer' | 'keyboard' };

/** The window may say all of this at any time: the host measures nothing without the user's consent. */
export interface EngagementMessages {
  ENGAGEMENT_SCREEN: [{ readonly screen: ScreenId | null }];
  /** How long ago the latest input was, in milliseconds. */
  ENGAGEMENT_INPUT: [{ readonly agoMs: number }];
  /** Whether the page is visible, and whether it has the focus (`document.hasFocus()`): said again when either changes. */
  ENGAGEMENT_RENDERER_VISIBILITY: [{ readonly visible: boolean; readonly focused: boolean }];
  ENGAGEMENT_AD_EVENT: [AdEventMessage];
  ANALYTICS_SERVER_LAUNCH_SUCCESS: [properties?: Readonly<Record<string, unknown>>];
}

export interface EngagementRequests {
  ANALYTICS_GET_IDS: Request<[], { readonly installId: string; readonly distinctId: string }>;
}
