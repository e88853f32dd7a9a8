import type { VersionChoice } from '../../../rules/loader-versions';
import type { PlainResult } from '../../result';
import type { SelectedModRow } from '../../wizard-config';
import type { Request } from '../request';

/** A game version in the vendor's list. */
export interface MinecraftVersion {
  readonly id: string;
  /** "release", "snapshot" and others. */
  readonly type: string;
  /** The address of the version's metadata. */
  readonly url: string;
  /** ISO 8601. */
  readonly releaseTime: string;
}

/** The used part of a version's metadata. */
export interface VersionDetails {
  readonly id: string;
  readonly releaseTime: string;
  /** Absent for some old versions. */
  readonly javaVersion?: { readonly majorVersion: number };
}

/** The available versions, the newest first. */
export interface VersionManifest {
  readonly latest: { readonly release?: string; readonly snapshot?: string };
  readonly versions: readonly MinecraftVersion[];
}

/** The measures against the log4j vulnerability. Without arguments, the version is not vulnerable. */
export interface Log4jPatchInfo {
  readonly jvmArgs: readonly string[];
  /** Files that the arguments refer to, to be placed in the server's folder. */
  readonly requiredFiles?: readonly { readonly name: string; readonly url: string }[];
}

/** The game versions for which the content mod, the product's own mod, supports a type of server. */
export interface ModSupportedVersions {
  readonly loader: string;
  readonly min: string;
  readonly max: string;
}

export type ModSupportedVersionsAnswer = {
  readonly rows: readonly ModSupportedVersions[];
  /** False when the application has no download address for the content mod. */
  readonly isPublished: boolean;
} & ({ readonly success: true } | { readonly success: false; readonly error: string });

/** Versions of a loader, or of the games that it supports; the newest first. */
export type VersionChoices = PlainResult<{ readonly data: readonly VersionChoice[] }>;

export interface PaperBuild {
  readonly build: number;
  /** "RECOMMENDED", "STABLE", "BETA", "ALPHA" and others. */
  readonly channel: string;
  /** Stable, unlike a beta or an alpha. */
  readonly promoted: boolean;
}

/** The versions of the Java Edition that Bedrock players can join through Geyser. */
export interface GeyserCompatibility {
  /**
   * Versions ("1.21.4"), ranges ("1.20.5-1.21.4") and minimum versions ("1.21.2+"), separated by commas; absent while
   * unknown.
   */
  readonly java: { readonly supported?: string };
}

export interface VersionRequests {
  GET_MINECRAFT_VERSIONS: Request<[], VersionManifest>;
  /** `url` must be an address of the vendor's list. */
  GET_VERSION_DETAILS: Request<[url: string], VersionDetails>;
  IS_LOG4J_VULNERABLE: Request<[versionId: string], boolean>;
  GET_LOG4J_PATCH_INFO: Request<[{ readonly versionId?: string }], Log4jPatchInfo>;
  GET_PAPER_VERSIONS: Request<
    [],
    PlainResult<{
      /** The newest first. */
      readonly versions: readonly string[];
      /** The newest stable version. */
      readonly newestStable?: string;
    }>
  >;
  GET_PAPER_BUILDS: Request<[version: string], PlainResult<{ readonly builds: readonly PaperBuild[] }>>;
  GET_FABRIC_GAME_VERSIONS: Request<[], VersionChoices>;
  GET_FABRIC_LOADER_VERSIONS: Request<[], VersionChoices>;
  GET_FABRIC_INSTALLER_VERSIONS: Request<[], VersionChoices>;
  GET_QUILT_GAME_VERSIONS: Request<[], VersionChoices>;
  GET_QUILT_LOADER_VERSIONS: Request<[], VersionChoices>;
  GET_QUILT_INSTALLER_VERSIONS: Request<[], VersionChoices>;
  GET_FORGE_LOADER_VERSIONS: Request<[], VersionChoices>;
  GET_NEOFORGE_LOADER_VERSIONS: Request<[], VersionChoices>;
  GET_GEYSER_COMPATIBILITY: Request<[], PlainResult<{ readonly data: GeyserCompatibility }>>;
  /** The mods that admit Bedrock players to a server with this loader and version. */
  RESOLVE_MODRINTH_GEYSER_MODS: Request<
    [{ readonly loader: string; readonly mcVersion: string }],
    PlainResult<{ readonly mods: readonly SelectedModRow[] }>
  >;
  GET_MOD_SUPPORTED_VERSIONS: Request<[], ModSupportedVersionsAnswer>;
}
