import type { CloseBehavior, PreferenceSnapshot, UpdateChannel } from '../../preferences';
import type { PlainResult } from '../../result';
import type { Request } from '../request';

export interface HostCoreRequests {
  USER_PREFERENCES_GET: Request<[], PreferenceSnapshot>;
  USER_PREFERENCES_SET: Request<[key: string, value: unknown], PlainResult>;
  SAVE_DEFAULT_SERVER_DIRECTORY: Request<[path: string], true>;
  SAVE_CLOSE_BEHAVIOR: Request<[behavior: CloseBehavior], true>;
  GET_CLOSE_BEHAVIOR: Request<[], CloseBehavior | undefined>;
  APPLY_CLOSE_BEHAVIOR_AND_CLOSE: Request<[behavior: CloseBehavior], PlainResult>;
  /** False without a tray: "close to the tray" then minimises the window. Servers continue to run in both cases. */
  HAS_TRAY: Request<[], boolean>;
  ANALYTICS_SET_ENABLED: Request<[enabled: boolean], true>;
  DISCORD_PRESENCE_SET_ENABLED: Request<[enabled: boolean], true>;
  DISCORD_SHOW_SERVERS: Request<[show: boolean], true>;
  DISCORD_SHOW_SITE_LINK: Request<[show: boolean], true>;
  SAVE_UPDATE_CHANNEL: Request<[channel: UpdateChannel], true>;
  GET_UPDATE_CHANNEL: Request<[], UpdateChannel>;
  SAVE_AUTO_UPDATES_ENABLED: Request<[enabled: boolean], true>;
  GET_AUTO_UPDATES_ENABLED: Request<[], boolean>;
  IS_AUTO_UPDATE_SUPPORTED: Request<[], boolean>;
  GET_OPEN_ON_STARTUP: Request<[], boolean>;
  SAVE_OPEN_ON_STARTUP: Request<[enabled: boolean], true>;
  GET_COMMAND_HISTORY: Request<[], readonly string[]>;
  SET_COMMAND_HISTORY: Request<[commands: readonly string[]], boolean>;
  SAVE_LAST_SEEN_VERSION: Request<[version: string], PlainResult>;
  GET_LAST_SEEN_VERSION: Request<[], string | null>;
  SET_SEASONAL_ICON: Request<[choice: { variant?: string }], { success: true; variant?: string }>;
  CLIPBOARD_WRITE: Request<[text: string], { success: true } | { success: false; message: string }>;
}

/** Requests with individual channel names. */
export interface HostCorePlainRequests {
  'open-external': Request<[url: string], void>;
  /** The answer to ASK_FOR_PATH. Null when the user cancels. */
  CHOOSE_TYPED_PATH: Request<[path: string | null], PlainResult>;
}

export interface HostCoreEvents {
  PREFERENCES_UPDATED: [preferences: PreferenceSnapshot];
  /** A link that the system has passed to the application. A sign-in link arrives without its tokens. */
  SUPABASE_AUTH_CALLBACK: [url: string];
}

export interface HostCorePlainEvents {
  MAIN_REQUEST_SHOW: [];
  MAIN_WINDOW_SHOWN: [];
  SHOW_CLOSE_BEHAVIOR_DIALOG: [];
  /** The user wants to quit while the page has unsaved changes; the page answers with QUIT_DECIDED. */
  ASK_BEFORE_QUIT: [];
  /** The system's file dialog cannot be opened, so the user has to type the path. */
  ASK_FOR_PATH: [question: { readonly title: string }];
  /** The system will end the application without waiting for the worlds to be saved. */
  SHUTDOWN_UNHEARD: [];
  /** The user has selected a server in the tray's menu, and the window is visible. */
  NAVIGATE_TO_SERVER: [target: { readonly serverId: string }];
}

export interface HostCoreMessages {
  LOG_TOAST_MESSAGE: [text: string];
}

export interface HostCorePlainMessages {
  GLOBAL_LISTENERS_READY: [];
  /** The page has failed, and answers no questions until it listens again. */
  GLOBAL_LISTENERS_ENDED: [];
  RENDERER_OK_TO_SHOW: [];
  TRAY_UPDATE_REQUESTED: [];
  /** Whether the page has unsaved changes. */
  UNSAVED_CHANGES: [exist: boolean];
  QUIT_DECIDED: [];
}
