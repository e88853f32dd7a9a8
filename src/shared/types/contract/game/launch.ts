import type { Failure } from '../../../texts/failures';
import type { Stage } from '../../../texts/stages';
import type { LoaderType, RequiredModRow } from '../../server-record';
import type { Request } from '../request';

interface Toast {
  readonly title: string;
  readonly description: string;
}

/** The server to join, and how to start the game. */
export interface ClientLaunchOptions {
  readonly mcVersion?: string;
  /** "vanilla" starts the unmodified game. */
  readonly loader?: LoaderType | 'vanilla';
  /** The id of a server on this computer, or of another user's server in the backend. */
  readonly serverId?: string;
  readonly supabaseServerId?: string;
  readonly serverName?: string;
  readonly serverOwnerUsername?: string;
  readonly worldName?: string;
  readonly modpackName?: string;
  readonly requiredMods?: readonly RequiredModRow[];
  /** Plays without a Microsoft account. */
  readonly guest?: boolean;
  readonly serverAddress?: string;
  readonly maxMemoryMb?: number;
  readonly minMemoryMb?: number;
  readonly launchOrigin?: 'server_list' | 'own_server' | 'friends_tab';
  readonly launchSuccessToast?: Toast;
}

/** Why the game was not started. */
export type LaunchRefusal =
  | { readonly success: false; readonly banned: true; readonly message: string }
  | {
      readonly success: false;
      readonly notWhitelisted: true;
      readonly serverId: string;
      readonly minecraftUsername: string;
      readonly minecraftId: string;
      readonly message: string;
    }
  | { readonly success: false; readonly message: string; readonly failure?: Failure };

/** Returned as soon as the game runs, not when it ends. */
export type ClientLaunchResult =
  { readonly success: true } | { readonly success: false; readonly cancelled: true } | LaunchRefusal;

export interface ClientLaunchRequests {
  LAUNCH_CLIENT: Request<[ClientLaunchOptions], ClientLaunchResult>;
  CLIENT_LAUNCH_CANCEL: Request<[], void>;
  GET_LATEST_CACHED_FABRIC_VERSION: Request<
    [{ readonly minecraftVersion: string }],
    | { readonly success: true; readonly versions: readonly string[] }
    | { readonly success: false; readonly message: string }
  >;
}

export interface ClientLaunchEvents {
  CLIENT_LAUNCH_STARTED: [Readonly<Record<string, never>>];
  /** The next text replaces a transient one. */
  CLIENT_LAUNCH_LOG: [{ readonly log: string; readonly phrase?: Stage; readonly isTransient?: true }];
  CLIENT_LAUNCH_READY: [{ readonly launchSuccessToast?: Toast }];
  /** With a refusal, the game has never run. */
  CLIENT_LAUNCH_ENDED: [
    { readonly exitCode: number | null; readonly cancelled?: true; readonly refusal?: LaunchRefusal },
  ];
}
