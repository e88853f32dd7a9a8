import type { ContentSide } from '#shared/rules/content-fit';
import type { ContentFile, ContentProject, ContentSource, MissingContent } from '#shared/types/content';
import type { ServerType } from '#shared/types/server-record';

/** Installed content, or content chosen for a new server. */
export interface AddedContent {
  readonly source: ContentSource;
  readonly projectId: string;
  /** On CurseForge, the id of the file. */
  readonly versionId?: string;
  readonly slug?: string;
}

/** A project, the chosen file, and the requirements of its server. */
export interface ContentPick {
  readonly project: ContentProject;
  readonly file: ContentFile;
  /** Empty while the server's version is not chosen. */
  readonly gameVersion: string;
  readonly loader: string;
}

/** The result of adding content. */
export interface Addition {
  /** Dependencies without a matching file. */
  readonly missing?: readonly MissingContent[];
  /** Why the dependencies could not be determined. */
  readonly problem?: unknown;
  /** 'browser' if the user downloaded the file from its page. */
  readonly method?: 'direct' | 'browser';
}

/**
 * The screen that opens the search, and that stores the added content: the wizard in the configuration of a
 * new server, the dashboard in an existing server. The search itself changes nothing.
 */
export interface ContentOwner {
  readonly serverType: ServerType;
  readonly content: 'mods' | 'plugins';
  /** Whether the content is for the server or for its players. */
  readonly side: ContentSide;
  /** The loader or server type that the content must support: "fabric", "paper". */
  readonly loader: string;
  /** Only content for this version is found. */
  readonly gameVersion?: string;
  /** `gameVersion` is only a proposal, and the user can search for any other version. */
  readonly isVersionOpen?: boolean;
  readonly added: readonly AddedContent[];
  /**
   * Adds a file with its dependencies, and replaces another file of the same project. `askForBrowser` asks
   * the user whether to download a file in a browser window. Resolves with undefined when the user cancels.
   */
  readonly add: (
    pick: ContentPick,
    askForBrowser: (name: string) => Promise<boolean>,
  ) => Promise<Addition | undefined>;
  readonly remove: (content: AddedContent) => void | Promise<void>;
  /** Adds the user's own ".jar" files. */
  readonly addFiles?: (files: readonly File[]) => void | Promise<void>;
}

const slugOf = ({ slug = '' }: { readonly slug?: string }) => slug.trim().toLowerCase();

/** The entry of a project, or of the same mod from the other catalogue. */
export function addedEntryOf(
  added: readonly AddedContent[],
  { source, id, slug }: Pick<ContentProject, 'source' | 'id' | 'slug'>,
): AddedContent | undefined {
  const plainSlug = slugOf({ slug });
  return (
    added.find((entry) => entry.source === source && entry.projectId === id) ??
    added.find((entry) => entry.source !== source && plainSlug !== '' && slugOf(entry) === plainSlug)
  );
}
