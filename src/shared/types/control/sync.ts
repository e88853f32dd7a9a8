import type { Failure } from '../../texts/failures';
import type { MissingJar } from '../content-record';
import type { PluginRow } from '../prepare-request';
import type { Route } from './route';

/**
 * A required mod or pack in a server's record that may come from another computer, so any field may be missing. The type
 * of the same name in `server-record` describes checked records.
 */
export interface RequiredModRow {
  /** "mod" or "modpack". */
  readonly type?: string;
  /** "modrinth", "curseforge", "local" or "custom". */
  readonly source?: string;
  /** "server" or "client" for content of only one side. */
  readonly modScope?: string;
  /** False when the user has disabled the file. */
  readonly enabled?: boolean;
  readonly id?: string;
  readonly projectId?: string;
  readonly name?: string;
  readonly versionId?: string;
  /** The file id on CurseForge. */
  readonly fileID?: string | number;
  readonly modVersion?: string;
  readonly versionNumber?: string;
  readonly mcVersion?: string;
  readonly supportedMcVersions?: readonly string[];
  readonly loader?: string;
  readonly fileName?: string;
  readonly fileUrl?: string;
  /** The expected digest, if the source publishes one. */
  readonly sha512?: string;
  readonly icon_url?: string;
}

/** The fields of a server's record that are stored in `server.properties`. */
export interface PropertyFields {
  readonly port?: number;
  readonly maxPlayers?: number;
  readonly motd?: string;
  readonly whitelist?: boolean;
  readonly difficulty?: string;
  readonly gamemode?: string;
  readonly worldName?: string;
  readonly pvp?: boolean;
  readonly onlineMode?: boolean;
  /** Leaves the file unchanged. */
  readonly skipServerProperties?: boolean;
}

/** The host's record of a server. Missing fields stay unchanged in the folder. */
export interface SyncConfigRequest extends PropertyFields {
  readonly serverType?: string;
  readonly version?: string;
  readonly paperBuild?: number | null;
  readonly loaderType?: string;
  readonly selectedPlugins?: readonly PluginRow[];
  readonly required_mods?: readonly RequiredModRow[];
  /** False removes the content mod. */
  readonly vezorivariveContentEnabled?: boolean;
  /** False leaves Geyser completely to the user. */
  readonly manageGeyser?: boolean;
  /** False keeps Geyser up to date, but leaves its configuration unchanged. */
  readonly manageGeyserConfig?: boolean;
  /** Changes only settings and checks no programs. */
  readonly propsOnly?: boolean;
}

export interface SyncFailure {
  readonly step:
    | 'properties'
    | 'serverJar'
    | 'geyser'
    | 'requiredMods'
    | 'selectedPlugins'
    | 'contentMod'
    | 'geyserConfig'
    | 'geyserAssets'
    | 'geyserAuthType';
  readonly message: string;
  /** What the player can do about it, if known. */
  readonly failure?: Failure;
}

export interface SyncConfigResult {
  readonly jarUpdated: boolean;
  readonly geyserUpdated: boolean;
  readonly requiredJarModsSynced: boolean;
  readonly selectedJarPluginsSynced: boolean;
  /** The keys in `server.properties` whose values have changed. */
  readonly propertiesChanged: readonly string[];
  /** Steps that have failed and changed nothing. */
  readonly failures: readonly SyncFailure[];
  /** Required content that is not available now. A world that is loaded without a mod loses its blocks. */
  readonly missing: readonly MissingJar[];
}

export interface SyncRoutes {
  /** Returns status 500 together with the result when settings or Geyser could not be updated. */
  'POST /sync-config': Route<SyncConfigResult, SyncConfigRequest>;
  /** Returns the required mods that the next start could not download. Changes nothing, also while the game runs. */
  'POST /sync-config/check': Route<Pick<SyncConfigResult, 'missing'>, SyncConfigRequest>;
}
