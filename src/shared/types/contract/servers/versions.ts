import type { VersionChoice } from '../../../rules/loader-versions';
import type { PlainResult } from '../../result';
import type { SelectedModRow } from '../../wizard-config';
import type { Request } from '../request';

/** A version of the game, as its vendor lists it. */
export interface MinecraftVersion {
  readonly id: string;
  /** "release", "snapshot" and others. */
  readonly type: string;
  /** Where the vendor tells more about it. */
  readonly url: string;
  /** ISO 8601. */
  readonly releaseTime: string;
}

/** What the vendor's document about a version tells, as far as it is used. */
export interface VersionDetails {
  readonly id: string;
  readonly releaseTime: string;
  /** Absent for some old versions. */
  readonly javaVersion?: { readonly majorVersion: number };
}

/** The versions that a server can be made for, newest first. */
export interface VersionManifest {
  readonly latest: { readonly release?: string; readonly snapshot?: string };
  readonly versions: readonly MinecraftVersion[];
}

/** What closes the log4j hole in a version; without arguments, the version has none. */
export interface Log4jPatchInfo {
  readonly jvmArgs: readonly string[];
  /** Files that the arguments name and that have to lie in the server's folder. */
  readonly requiredFiles?: readonly { readonly name: string; readonly url: string }[];
}

/** From which to which version of the game the companion content is made for a type of server. */
export interface ModSupportedVersions {
  readonly loader: string;
  readonly min: string;
  readonly max: string;
}

export type ModSupportedVersionsAnswer = {
  readonly rows: readonly ModSupportedVersions[];
  /** False where this application knows no place to get the content from. */
  readonly isPublished: boolean;
} & ({ readonly success: true } | { readonly success: false; readonly error: string });

/** Of a loader, or of the games that it serves; the newest first. */
export type VersionChoices = PlainResult<{ readonly data: readonly VersionChoice[] }>;

export interface PaperBuild {
  readonly build: number;
  /** "RECOMMENDED", "STABLE", "BETA", "ALPHA" and others. */
  readonly channel: string;
  /** Its makers recommend it. */
  readonly promoted: boolean;
}

/** Which versions of the Java Edition Bedrock players can join through Geyser. */
export interface GeyserCompatibility {
  /** Versions ("1.21.4"), spans ("1.20.5-1.21.4") and beginnings ("1.21.2+"), with commas between; absent while nobody says. */
  readonly java: { readonly supported?: string };
}

export interface CatalogueRequests {
  GET_MINECRAFT_VERSIONS: Request<[], VersionManifest>;
  /** Under an address of the list. */
  GET_VERSION_DETAILS: Request<[url: string], VersionDetails>;
  IS_LOG4J_VULNERABLE: Request<[versionId: string], boolean>;
  GET_LOG4J_PATCH_INFO: Request<[{ readonly versionId?: string }], Log4jPatchInfo>;
  GET_PAPER_VERSIONS: Request<
    [],
    PlainResult<{
      /** The newest first. */
      readonly versions: readonly string[];
      /** The newest one that is finished. */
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
  /** The mods that let Bedrock players into a server of this loader and version. */
  RESOLVE_MODRINTH_GEYSER_MODS: Request<
    [{ readonly loader: string; readonly mcVersion: string }],
    PlainResult<{ readonly mods: readonly SelectedModRow[] }>
  >;
  GET_MOD_SUPPORTED_VERSIONS: Request<[], ModSupportedVersionsAnswer>;
}
