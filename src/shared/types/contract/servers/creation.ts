import type { Failure } from '../../../texts/failures';
import type { Stage } from '../../../texts/stages';
import type { PlainResult, Result } from '../../result';
import type { TunnelSelection } from '../../tunnels';
import type { WizardConfig } from '../../wizard-config';
import type { Request } from '../request';

/**
 * What happens while a server is created: each text in English, and as the window puts it into words. What has no
 * phrase is shown as it is.
 */
export type CreationNews =
  | {
      readonly kind: 'layout';
      /** The steps of this run, in their order. Comes first, and once. */
      readonly stepLabels: readonly string[];
      readonly steps?: readonly Stage[];
    }
  /** `stepIndex` counts the steps of the layout from 0. Nothing follows a step that failed. */
  | { readonly kind: 'step_done'; readonly stepIndex: number; readonly success: true }
  | {
      readonly kind: 'step_done';
      readonly stepIndex: number;
      readonly success: false;
      readonly errorMessage: string;
      readonly failure?: Failure;
    }
  /** What the running step does at this moment. */
  | { readonly kind: 'detail'; readonly message: string; readonly phrase?: Stage }
  /** A line that stays. */
  | { readonly kind: 'console'; readonly message: string; readonly phrase?: Stage };

export type WizardCreationUiUpdate = { readonly serverId: string } & (
  | CreationNews
  /** For a window that may not know of it: it asks for the server once more, and is told everything again. */
  | { readonly kind: 'running'; readonly config: WizardConfig }
);

export interface CompactWizardRequest {
  /** Made by the window, which follows the creation under it. The server keeps it. */
  readonly serverId: string;
  readonly config: WizardConfig;
  /** New tunnels when nothing is said. */
  readonly tunnelSelection?: TunnelSelection | null;
  /** The application installs the loader in place of the modpack's own start script. */
  readonly stripLauncherScriptsForLoaderInstall?: boolean;
}

export type TunnelRetry = CompactWizardRequest;
export type TunnelRetryAnswer = PlainResult<Pick<WizardCreationPipelineResult, 'tunnelFailure'>>;

/** A new server that runs and stands in the list. */
export interface WizardCreationPipelineResult {
  /** Where the game listens. */
  readonly alignedListenPort: number;
  readonly resolvedJavaPath: string;
  /** Whether that Java had to be fetched first. */
  readonly javaDownloaded: boolean;
  readonly startedPid?: number;
  /** Why not everybody can join: the server plays in the user's own network. */
  readonly tunnelFailure?: Failure;
}

export interface CreationRequests {
  /** Only fills the folder of a new server. What is not on the list later is removed at the next start. */
  SERVER_PREPARE_FILES: Request<
    [request: CompactWizardRequest],
    Result<Pick<WizardCreationPipelineResult, 'resolvedJavaPath' | 'javaDownloaded'>>
  >;
  /** Starts a server of the list, and explains a failure as a creation does. */
  SERVER_START: Request<[{ readonly serverId: string }], Result<{ readonly message: string }>>;
  /** A server that lacks a tunnel stands in the list already: this only tells whether it does. */
  WIZARD_CONTINUE_WITHOUT_TUNNEL: Request<
    [Pick<CompactWizardRequest, 'serverId'>],
    Result<{ readonly serverId: string }>
  >;
  /** Answered when the server is ready for players, or when nothing is left of the attempt. */
  WIZARD_RUN_CREATION_PIPELINE: Request<
    [request: CompactWizardRequest],
    Result<WizardCreationPipelineResult>
  >;
  /** Tries once more to give a finished server the tunnels that it could not have. */
  WIZARD_RETRY_TUNNEL_PROVISION: Request<[TunnelRetry], TunnelRetryAnswer>;
  /**
   * The first port from the preferred one on where nobody listens. The kind of the tunnel that will lead there says
   * whether that is over TCP or UDP; without one, the port is free for both.
   */
  GET_AVAILABLE_PORT: Request<
    [
      {
        readonly preferredPort: number;
        readonly tunnelType?: string;
        /** The preferred port may belong to a server that does not listen there yet. */
        readonly skipInitialTunnelCheck?: boolean;
      },
    ],
    number
  >;
  /** Answered when nothing is left of the creation. A server that stands in the list already stays. */
  CANCEL_SERVER_STARTUP: Request<[{ readonly serverId: string }], { readonly success: true }>;
}

export interface CreationEvents {
  WIZARD_CREATION_UI_UPDATE: [update: WizardCreationUiUpdate];
}
