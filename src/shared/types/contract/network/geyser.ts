import type { Failure } from '../../../texts/failures';
import type { PlainResult } from '../../result';
import type { Request } from '../request';

export type GeyserConfigIssue =
  'config_missing' | 'wrong_mode' | 'missing_token' | 'wrong_advertise_address' | 'wrong_provider_state';

/** Whether Geyser's settings let Bedrock players in through the server's tunnel. */
export interface GeyserConfigHealth {
  readonly healthy: boolean;
  readonly configExists: boolean;
  readonly hasNethernetTunnel: boolean;
  readonly wrongMode: boolean;
  readonly missingOrWrongToken: boolean;
  readonly wrongAdvertiseAddress: boolean;
  readonly issues: readonly GeyserConfigIssue[];
  readonly wrongProviderState?: boolean;
  readonly currentMode?: string | null;
  readonly currentTransport?: string | null;
  /** The token itself is not sent. */
  readonly currentTokenPresent?: boolean;
  readonly currentAdvertiseAddresses?: readonly string[];
  readonly expectedAdvertiseAddress?: string | null;
  readonly currentProviderStateUrl?: string | null;
}

interface Refused {
  readonly error?: string;
  readonly failure?: Failure;
}

interface Target {
  /** The path of a file in a server's folder. */
  readonly targetPath: string;
}

type Fetched<Path extends string> = PlainResult<{ readonly [Name in Path | 'message']: string }>;

export interface GeyserConfigRequests {
  /** Download the newest build to a file. */
  DOWNLOAD_GEYSER_JAR: Request<[Target], Fetched<'jarPath'>>;
  DOWNLOAD_FLOODGATE_JAR: Request<[Target], Fetched<'jarPath'>>;
  DOWNLOAD_GEYSER_OPTIONAL_PACK: Request<[Target], Fetched<'packPath'>>;
  /** Installs Geyser, Floodgate and their requirements on a Paper or modded server. */
  SETUP_PAPER_GEYSER: Request<
    [{ readonly serverId: string }],
    PlainResult<{ readonly warnings: readonly Failure[] }>
  >;
  CHECK_GEYSER_CONFIG_HEALTH: Request<
    [{ readonly serverId: string }],
    Refused & {
      readonly success: boolean;
      readonly isGeyserServer: boolean;
      readonly manageGeyserConfig: boolean;
      readonly promptDismissed: boolean;
      readonly health: GeyserConfigHealth | null;
    }
  >;
  REPATCH_GEYSER_CONFIG: Request<
    [{ readonly serverId: string; readonly markPromptDismissed?: boolean }],
    Refused & {
      readonly success: boolean;
      /** The running server uses the new settings only after a restart. */
      readonly needsRestart: boolean;
      readonly bedrockPort?: number;
      readonly health?: GeyserConfigHealth;
    }
  >;
}
