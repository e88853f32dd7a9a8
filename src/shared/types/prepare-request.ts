/* The host's request to the control service that fills a new server's folder. */

/** A mod or plugin chosen from Modrinth. */
export interface ModrinthMod {
  readonly id?: string;
  readonly projectId?: string;
  readonly name?: string;
  readonly slug?: string;
  readonly versionId?: string;
  readonly fileName?: string;
  readonly fileUrl?: string;
  /** The expected digest, if the catalogue publishes one. */
  readonly sha512?: string;
  readonly mcVersion?: string;
  readonly supportedMcVersions?: readonly string[];
  readonly loader?: string;
  readonly icon_url?: string;
}

/** A mod or plugin chosen from CurseForge. */
export interface CurseForgeMod {
  readonly projectId?: string | number;
  readonly slug?: string;
  readonly modName?: string;
  readonly fileID?: string | number;
  readonly fileName?: string;
  readonly downloadUrl?: string;
  readonly mcVersion?: string;
  readonly supportedMcVersions?: readonly string[];
  readonly loader?: string;
  readonly icon_url?: string;
}

/** A plugin in the record of a Paper server. */
export interface PluginRow {
  readonly pluginSource?: string;
  readonly projectId?: string;
  readonly slug?: string;
  readonly name?: string;
  readonly versionId?: string;
  readonly fileName?: string;
  readonly fileUrl?: string;
  readonly sha512?: string;
  readonly iconUrl?: string;
  readonly gameVersion?: string;
  readonly supportedMcVersions?: readonly string[];
  /** False when the user has disabled the plugin. */
  readonly enabled?: boolean;
  /** Keeps an existing build of the same plugin instead of installing this one. */
  readonly givesWay?: boolean;
  /** Files to delete after the installation. */
  readonly replaces?: readonly string[];
  /** The file id on CurseForge. */
  readonly fileID?: number;
}

export interface PrepareRequest {
  readonly serverType?: string;
  readonly minecraftVersion?: string;
  readonly port?: number;
  readonly skipServerProperties?: boolean;

  readonly worldName?: string;
  readonly worldSeed?: string;
  readonly worldType?: string;
  readonly isImportedWorld?: boolean;
  /** A world to copy, or a server folder that contains it. */
  readonly worldPath?: string;

  /** Runs the installers of loaders, instead of the service's own Java. */
  readonly javaPath?: string;
  readonly loaderType?: string;
  readonly loaderVersion?: string;
  readonly installerVersion?: string;
  readonly selectedPaperBuild?: number | null;

  readonly selectedPlugins?: readonly PluginRow[];
  readonly additionalMods?: readonly ModrinthMod[];
  readonly curseForgeAdditionalMods?: readonly CurseForgeMod[];

  /** The path of a pack's archive on this computer. */
  readonly modpackPath?: string;
  /** A version id on Modrinth, or the file id of a server pack on CurseForge. */
  readonly modpackVersionId?: string | number;
  readonly isModrinth?: boolean;
  readonly modpackZipUrl?: string;
  readonly modpackProjectId?: string;
  readonly modpackName?: string;
  readonly modpackIconUrl?: string;
  readonly modpackClientFileId?: string;
  readonly modpackVersionName?: string;
  /** Paths of CurseForge files that the service cannot download itself, by file id. */
  readonly resolvedCfModUrls?: Readonly<Record<string, string>>;
  /** Deletes the start scripts of the pack, so that a newly installed loader starts the server. */
  readonly stripLauncherScriptsForLoaderInstall?: boolean;
}
