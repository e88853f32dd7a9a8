import type { Failure } from '../../../texts/failures';
import type { Stage } from '../../../texts/stages';
import type { PlainResult, Result } from '../../result';
import type { TunnelSelection } from '../../tunnels';
import type { WizardConfig } from '../../wizard-config';
import type { Request } from '../request';
import type { ConsolePhrase } from './live';

/**
 * Progress of a server's creation. Each text is sent in English and as a phrase for translation; texts without a
 * phrase are shown unchanged.
 */
export type CreationNews =
  | {
      readonly kind: 'layout';
      /** The steps of this run in their order. Sent once, as the first message. */
      readonly stepLabels: readonly string[];
      readonly steps?: readonly Stage[];
    }
  /** `stepIndex` counts the steps of the layout from 0. A failed step is the last message. */
  | { readonly kind: 'step_done'; readonly stepIndex: number; readonly success: true }
  | {
      readonly kind: 'step_done';
      readonly stepIndex: number;
      readonly success: false;
      readonly errorMessage: string;
      readonly failure?: Failure;
    }
  /** The current work of the running step. */
  | { readonly kind: 'detail'; readonly message: string; readonly phrase?: Stage }
  /** A line for the console, which stays visible. */
  | { readonly kind: 'console'; readonly message: string; readonly phrase?: ConsolePhrase };

export type WizardCreationUiUpdate = { readonly serverId: string } & (
  | CreationNews
  /** For a new window: a creation that runs, or whose failure the user has not dealt with yet. */
  | ({ readonly kind: 'known' } & CompactWizardRequest)
);

export interface CompactWizardRequest {
  /** Chosen by the window, which follows the creation under this id. The server keeps the id. */
  readonly serverId: string;
  readonly config: WizardConfig;
  /** Creates new tunnels by default. */
  readonly tunnelSelection?: TunnelSelection | null;
  /** Installs the loader instead of using the modpack's own start script. */
  readonly stripLauncherScriptsForLoaderInstall?: boolean;
}

export interface TunnelRetry extends Pick<CompactWizardRequest, 'serverId' | 'tunnelSelection'> {
  /** Of a server that was created since the window was loaded. */
  readonly config?: WizardConfig;
}
export type TunnelRetryAnswer = PlainResult<Pick<WizardCreationPipelineResult, 'tunnelFailure'>>;

/** A new server that runs and is on the list. */
export interface WizardCreationPipelineResult {
  /** The game's port. */
  readonly alignedListenPort: number;
  readonly resolvedJavaPath: string;
  /** Whether Java had to be downloaded. */
  readonly javaDownloaded: boolean;
  readonly startedPid?: number;
  /** What could not be set up although the server runs. */
  readonly warnings: readonly Failure[];
  /** Why players outside the local network cannot join. */
  readonly tunnelFailure?: Failure;
}

export interface CreationRequests {
  /**
   * Only fills the folder of a new server. Without an entry on the list, the next start of the application deletes
   * the folder.
   */
  SERVER_PREPARE_FILES: Request<
    [request: CompactWizardRequest],
    Result<Pick<WizardCreationPipelineResult, 'resolvedJavaPath' | 'javaDownloaded'>>
  >;
  /** Starts a server of the list, and explains failures like a creation. */
  SERVER_START: Request<[{ readonly serverId: string }], Result<{ readonly message: string }>>;
  /**
   * Sends all messages of a creation once more, and returns when it has ended. For a window that was told about it.
   */
  WIZARD_FOLLOW_CREATION: Request<
    [Pick<CompactWizardRequest, 'serverId'>],
    Result<WizardCreationPipelineResult>
  >;
  /**
   * Forgets the missing tunnels of a server, because the user does without them. Returns whether the server is on the
   * list.
   */
  WIZARD_CONTINUE_WITHOUT_TUNNEL: Request<
    [Pick<CompactWizardRequest, 'serverId'>],
    Result<{ readonly serverId: string }>
  >;
  /** Returns when players can join, or after a failed attempt was completely removed. */
  WIZARD_RUN_CREATION_PIPELINE: Request<
    [request: CompactWizardRequest],
    Result<WizardCreationPipelineResult>
  >;
  /** Tries again to create the missing tunnels of a server. */
  WIZARD_RETRY_TUNNEL_PROVISION: Request<[TunnelRetry], TunnelRetryAnswer>;
  /**
   * The first free port from the preferred one on. `tunnelType` decides whether the port must be free for TCP or UDP;
   * without it, the port is free for both.
   */
  GET_AVAILABLE_PORT: Request<
    [
      {
        readonly preferredPort: number;
        readonly tunnelType?: string;
        /** Accepts the preferred port even if a server that is not running uses it. */
        readonly skipInitialTunnelCheck?: boolean;
      },
    ],
    number
  >;
  /** Returns when the creation was completely removed. `isKept`: the server is already on the list and stays. */
  CANCEL_SERVER_STARTUP: Request<
    [{ readonly serverId: string }],
    { readonly success: true; readonly isKept: boolean }
  >;
}

export interface CreationEvents {
  WIZARD_CREATION_UI_UPDATE: [update: WizardCreationUiUpdate];
}
