/*
 * What both catalogues offer, in one form: wizard, dashboard and host treat a mod in the same way wherever it is from.
 * `rules/catalogue-records` makes these of the catalogues' own records.
 */

export type ContentSource = 'modrinth' | 'curseforge';

/** A mod, plugin or pack, as a card shows it. */
export interface ContentProject {
  readonly source: ContentSource;
  readonly id: string;
  /** Its name in web addresses. */
  readonly slug: string;
  readonly name: string;
  readonly summary: string;
  readonly iconUrl?: string;
  readonly author?: string;
  readonly downloads: number;
  /** Only Modrinth counts them. */
  readonly followers?: number;
  /** Versions of the game, the newest first, and loaders for which there is a file, as far as they are known. */
  readonly gameVersions: readonly string[];
  readonly loaders: readonly string[];
  /** Players are to be warned of it. */
  readonly isFlagged: boolean;
}

/** What a file cannot do without. */
export interface ContentNeed {
  readonly projectId: string;
  /** Where only one file of that project will do. */
  readonly versionId?: string;
}

/** One file of a project: what is installed in the end. */
export interface ContentFile {
  readonly source: ContentSource;
  readonly projectId: string;
  /** On CurseForge, the number of the file. */
  readonly versionId: string;
  readonly name: string;
  readonly versionName: string;
  readonly fileName: string;
  /** Missing where the author lets only browsers fetch it. */
  readonly url?: string;
  readonly size?: number;
  readonly digests: { readonly sha1?: string; readonly sha512?: string };
  readonly stability: 'release' | 'beta' | 'alpha';
  /** In milliseconds; 0 when it is not known. */
  readonly publishedAt: number;
  readonly downloads: number;
  readonly gameVersions: readonly string[];
  /** None means that nothing is known of them. */
  readonly loaders: readonly string[];
  readonly needs: readonly ContentNeed[];
}

/** The server that content has to go with. What is left out does not matter. */
export interface ContentFit {
  readonly gameVersion?: string;
  /** The version is settled: "1.21" is that release alone. Otherwise it stands for all of its line. */
  readonly isExact?: boolean;
  readonly loader?: string;
}

/** Something that is needed and of which no catalogue has a file that fits. */
export interface MissingContent {
  readonly projectId: string;
  readonly name: string;
}

/** A file on its way to a server, in one form for both catalogues. */
export interface ContentToAdd {
  readonly source: ContentSource;
  readonly projectId: string;
  /** On CurseForge, the number of the file. */
  readonly versionId: string;
  /** As people know it, such as "1.0.0". */
  readonly versionName?: string;
  readonly name: string;
  readonly slug: string;
  readonly fileName: string;
  /** Missing where the author lets only browsers fetch it. */
  readonly url?: string;
  readonly sha512?: string;
  /** The one that it was chosen for, out of those that it supports. */
  readonly gameVersion: string;
  readonly gameVersions: readonly string[];
  readonly loader: string;
  readonly iconUrl?: string;
  readonly description?: string;
}
