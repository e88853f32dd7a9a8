import type { ContentSide } from '#shared/rules/content-fit';
import type { ContentFile, ContentProject, ContentSource, MissingContent } from '#shared/types/content';
import type { ServerType } from '#shared/types/server-record';

/** Something that is there already, or was chosen for a server to come. */
export interface AddedContent {
  readonly source: ContentSource;
  readonly projectId: string;
  /** On CurseForge, the number of the file. */
  readonly versionId?: string;
  readonly slug?: string;
}

/** A project, the file of it that was chosen, and the server that it is for. */
export interface ContentPick {
  readonly project: ContentProject;
  readonly file: ContentFile;
  /** Empty while the server's version is open. */
  readonly gameVersion: string;
  readonly loader: string;
}

/** What became of adding something. */
export interface Addition {
  /** Needed as well, and nobody has a file of it that fits. */
  readonly missing?: readonly MissingContent[];
  /** Why nobody could tell what else is needed. */
  readonly problem?: unknown;
  /** The user has fetched it from its page. */
  readonly method?: 'direct' | 'browser';
}

/**
 * Whoever opens the search: it owns the list that things are added to. The search itself writes nothing. The wizard is
 * one over the configuration of a new server, the dashboard over a server that exists.
 */
export interface ContentOwner {
  readonly serverType: ServerType;
  readonly content: 'mods' | 'plugins';
  /** For the server itself, or for its players. */
  readonly side: ContentSide;
  /** What the content has to run on: "fabric", "paper". */
  readonly loader: string;
  /** Only what goes with this version is found. */
  readonly gameVersion?: string;
  /** The server's version is not settled: `gameVersion` is only proposed, and the user can search for any other. */
  readonly isVersionOpen?: boolean;
  readonly added: readonly AddedContent[];
  /**
   * Adds a file with all it needs, in place of another file of the same project. `askForBrowser` asks the user whether
   * to fetch something from its page in a window of its own. Undefined means that the user did not want to go on.
   */
  readonly add: (
    pick: ContentPick,
    askForBrowser: (name: string) => Promise<boolean>,
  ) => Promise<Addition | undefined>;
  readonly remove: (content: AddedContent) => void | Promise<void>;
  /** Takes ".jar" files of the user's own. */
  readonly addFiles?: (files: readonly File[]) => void | Promise<void>;
}

const slugOf = ({ slug = '' }: { readonly slug?: string }) => slug.trim().toLowerCase();

/** The entry for a project: of its own catalogue or, where the same mod was taken from there, of the other one. */
export function addedEntryOf(
  added: readonly AddedContent[],
  { source, id, slug }: Pick<ContentProject, 'source' | 'id' | 'slug'>,
): AddedContent | undefined {
  const wanted = slugOf({ slug });
  return (
    added.find((entry) => entry.source === source && entry.projectId === id) ??
    added.find((entry) => entry.source !== source && wanted !== '' && slugOf(entry) === wanted)
  );
}
