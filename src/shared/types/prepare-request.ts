/*
 * What the host asks of the control service that fills a new server's folder.
 */

/** A mod or plugin chosen from Modrinth. */
export interface ModrinthMod {
  readonly id?: string;
  readonly projectId?: string;
  readonly name?: string;
  readonly slug?: string;
  readonly versionId?: string;
  readonly fileName?: string;
  readonly fileUrl?: string;
  /** What the file must have, where its catalogue says so. */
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

/** A plugin of a Paper server, as the server's record keeps it. */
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
  /** False when the user has switched it off. */
  readonly enabled?: boolean;
  /** Another build of it that is there already does as well, and stays. */
  readonly givesWay?: boolean;
  /** Files whose place it takes: they go once it is there. */
  readonly replaces?: readonly string[];
  /** On CurseForge. */
  readonly fileID?: number;
}

/** The server that is wanted, as the host describes it. */
export interface PrepareRequest {
  readonly serverType?: string;
  readonly minecraftVersion?: string;
  readonly port?: number;
  readonly skipServerProperties?: boolean;

  readonly worldName?: string;
  readonly worldSeed?: string;
  readonly worldType?: string;
  readonly isImportedWorld?: boolean;
  /** A world to copy, or a server folder that holds it. */
  readonly worldPath?: string;

  /** Runs the installers of loaders, in place of the service's own. */
  readonly javaPath?: string;
  readonly loaderType?: string;
  readonly loaderVersion?: string;
  readonly installerVersion?: string;
  readonly selectedPaperBuild?: number | null;

  readonly selectedPlugins?: readonly PluginRow[];
  readonly additionalMods?: readonly ModrinthMod[];
  readonly curseForgeAdditionalMods?: readonly CurseForgeMod[];

  /** A pack's archive on this computer. */
  readonly modpackPath?: string;
  /** A version of Modrinth, or the number of a server pack of CurseForge. */
  readonly modpackVersionId?: string | number;
  readonly isModrinth?: boolean;
  readonly modpackZipUrl?: string;
  readonly modpackProjectId?: string;
  readonly modpackName?: string;
  readonly modpackIconUrl?: string;
  readonly modpackClientFileId?: string;
  readonly modpackVersionName?: string;
  /** Where the files of CurseForge lie that the service cannot fetch itself, by their numbers. */
  readonly resolvedCfModUrls?: Readonly<Record<string, string>>;
  readonly stripLauncherScriptsForLoaderInstall?: boolean;
}
