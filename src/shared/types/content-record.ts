/** A jar that the control service has put into a server's folder. */
export interface InstalledJar {
  /** From the server folder, such as "mods/lantern.jar". */
  readonly path: string;
  /** "modrinth", "curseforge" or "custom"; "pack" for what came with the server's modpack, "geyser" for what lets
   * Bedrock players join. */
  readonly source: string;
  readonly projectId?: string;
  readonly versionId?: string;
  /** The game's version that it was chosen for. */
  readonly gameVersion?: string;
  /** The server's list names it, and it goes when the list no longer does. Others stay until somebody removes them. */
  readonly isListed?: boolean;
  /** By which loaders know what is in it. */
  readonly modIds?: readonly string[];
  /** A file with another one is no longer what was installed: it is the user's. */
  readonly sha512: string;
}

/** A file that goes when another has come. One that has changed since stays. */
export interface LeavingJar {
  /** From the server folder, where it lies: "mods-disabled/lantern.jar" while it is switched off. */
  readonly path: string;
  readonly sha512: string;
}

/** What is being done to a jar: a build takes its place or, without one, it goes. */
export interface JarChange {
  readonly path: string;
  readonly jar?: InstalledJar;
  /** What `jar` replaces under other names. */
  readonly leaving?: readonly LeavingJar[];
}

/** What a server folder tells of the jars in it that its user has not put there. */
export interface ContentRecord {
  readonly version: 1;
  readonly jars: readonly InstalledJar[];
  /**
   * Noted before each change. What is left of a service that was killed in the middle is settled by the next one, and so is
   * a replaced jar that could not be deleted because the game had it open.
   */
  readonly changing?: readonly JarChange[];
}

/** A mod or plugin that a server wants, that its folder has not, and that could not be fetched. */
export interface MissingJar {
  readonly kind: 'mod' | 'plugin';
  readonly name: string;
  readonly fileName: string;
  readonly projectId?: string;
}
