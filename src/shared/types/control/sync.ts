import type { Failure } from '../../texts/failures';
import type { MissingJar } from '../content-record';
import type { PluginRow } from '../prepare-request';
import type { Route } from './route';

/** A mod or pack that a server needs, as its record keeps it. Records may come from other machines. */
export interface RequiredModRow {
  /** "mod" or "modpack". */
  readonly type?: string;
  /** "modrinth", "curseforge", "local" or "custom". */
  readonly source?: string;
  /** "server" or "client" when only that side runs it. */
  readonly modScope?: string;
  /** False when the user has switched it off. */
  readonly enabled?: boolean;
  readonly id?: string;
  readonly projectId?: string;
  readonly name?: string;
  readonly versionId?: string;
  /** On CurseForge. */
  readonly fileID?: string | number;
  readonly modVersion?: string;
  readonly versionNumber?: string;
  readonly mcVersion?: string;
  readonly supportedMcVersions?: readonly string[];
  readonly loader?: string;
  readonly fileName?: string;
  readonly fileUrl?: string;
  /** What the file must have, where its source says so. */
  readonly sha512?: string;
  readonly icon_url?: string;
}

/** What of a server's record stands in its `server.properties`. */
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
  /** Leaves the file alone. */
  readonly skipServerProperties?: boolean;
}

/** The record of a server as the host keeps it. Every part of it may be missing, and is then left as it is. */
export interface SyncConfigRequest extends PropertyFields {
  readonly serverType?: string;
  readonly version?: string;
  readonly paperBuild?: number | null;
  readonly loaderType?: string;
  readonly selectedPlugins?: readonly PluginRow[];
  readonly required_mods?: readonly RequiredModRow[];
  /** False takes the companion content mod out of the server. */
  readonly vezorivariveContentEnabled?: boolean;
  /** False leaves everything of Geyser to the user. */
  readonly manageGeyser?: boolean;
  /** False leaves Geyser's configuration alone, and still keeps Geyser up to date. */
  readonly manageGeyserConfig?: boolean;
  /** Asks for the settings alone: no program is looked at. */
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
  /** What the player can do about it, where that is known. */
  readonly failure?: Failure;
}

export interface SyncConfigResult {
  readonly jarUpdated: boolean;
  readonly geyserUpdated: boolean;
  readonly requiredJarModsSynced: boolean;
  readonly selectedJarPluginsSynced: boolean;
  /** The keys in `server.properties` that have another value now. */
  readonly propertiesChanged: readonly string[];
  /** What could not be brought in line, and stays as it was. */
  readonly failures: readonly SyncFailure[];
  /** What the server wants and cannot be had now. A world that is loaded without a mod loses its blocks. */
  readonly missing: readonly MissingJar[];
}

export interface SyncRoutes {
  /** Answers status 500, with the result all the same, when settings or Geyser could not be brought in line. */
  'POST /sync-config': Route<SyncConfigResult, SyncConfigRequest>;
}
