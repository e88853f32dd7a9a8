/** A jar that the control service has installed in a server's folder. */
export interface InstalledJar {
  /** Relative to the server folder, such as "mods/lantern.jar". */
  readonly path: string;
  /**
   * "modrinth", "curseforge" or "custom"; "pack" for the server's modpack, "geyser" for the plugins for Bedrock
   * players.
   */
  readonly source: string;
  readonly projectId?: string;
  readonly versionId?: string;
  /** The game version that the jar was chosen for. */
  readonly gameVersion?: string;
  /**
   * True for a jar that the server's list has named, which is deleted when the list no longer names it. Other jars stay
   * until the user removes them.
   */
  readonly isListed?: boolean;
  /** The ids under which loaders find the jar's mods. */
  readonly modIds?: readonly string[];
  /** A file with another digest was changed by the user and belongs to them. */
  readonly sha512: string;
}

/** A file to delete after its replacement is installed, unless it has changed meanwhile. */
export interface LeavingJar {
  /** The actual path in the server folder: "mods-disabled/lantern.jar" for a disabled jar. */
  readonly path: string;
  readonly sha512: string;
}

/** A change in progress: a jar is replaced by another build or, without `jar`, deleted. */
export interface JarChange {
  readonly path: string;
  readonly jar?: InstalledJar;
  /** Replaced files with other names. */
  readonly leaving?: readonly LeavingJar[];
}

/** The record of installed jars in a server folder. */
export interface ContentRecord {
  readonly version: 1;
  readonly jars: readonly InstalledJar[];
  /**
   * Written before each change. The next service finishes changes that were interrupted, and deletes replaced jars
   * that the game had open.
   */
  readonly changing?: readonly JarChange[];
}

/** A required mod or plugin that is missing and could not be downloaded. */
export interface MissingJar {
  readonly kind: 'mod' | 'plugin';
  readonly name: string;
  readonly fileName: string;
  readonly projectId?: string;
}
