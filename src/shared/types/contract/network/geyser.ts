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
  /** The token itself stays where it is. */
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
  /** A file in the folder of a server. */
  readonly targetPath: string;
}

type Fetched<Path extends string> = PlainResult<{ readonly [Name in Path | 'message']: string }>;

export interface GeyserConfigRequests {
  /** These put the newest build into a file. */
  DOWNLOAD_GEYSER_JAR: Request<[Target], Fetched<'jarPath'>>;
  DOWNLOAD_FLOODGATE_JAR: Request<[Target], Fetched<'jarPath'>>;
  DOWNLOAD_GEYSER_OPTIONAL_PACK: Request<[Target], Fetched<'packPath'>>;
  /** Adds Geyser with Floodgate and all that they need to a server that takes them: to one with mods, too. */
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
      /** The server runs with the old settings until it starts again. */
      readonly needsRestart: boolean;
      readonly bedrockPort?: number;
      readonly health?: GeyserConfigHealth;
    }
  >;
}
