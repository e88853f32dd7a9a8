import type {
  ContentFile,
  ContentFit,
  ContentNeed,
  ContentProject,
  MissingContent,
} from '#shared/types/content';

/** What can be asked of either catalogue. Ids are those of the catalogue. */
export interface Catalogue<File extends ContentFile = ContentFile> {
  /** Undefined for a file that the catalogue does not have. */
  file(versionId: string): Promise<File | undefined>;
  /** The file of a project to install on a server: the one that is needed, or else the best that fits. */
  choose(need: ContentNeed, fit: ContentFit): Promise<File | undefined>;
  /** Undefined when it cannot be told. */
  project(id: string): Promise<ContentProject | undefined>;
}

interface ContentDependencies<File extends ContentFile> {
  /** What is needed comes before what needs it. The file itself is not among them. */
  readonly needed: readonly { readonly file: File; readonly project: ContentProject | undefined }[];
  /** The server would not start without these, and there is no file of them that fits. */
  readonly missing: readonly MissingContent[];
}

const MAX_DEPTH = 8;

/** Finds everything that a file needs, and what that needs in turn. */
export async function resolveDependencies<File extends ContentFile>(
  catalogue: Catalogue<File>,
  root: File,
  fit: ContentFit,
  maxDepth = MAX_DEPTH,
): Promise<ContentDependencies<File>> {
  const seen = new Set([root.projectId]);
  const needed: { readonly file: File; readonly project: ContentProject | undefined }[] = [];
  const missing = new Map<string, MissingContent>();

  async function visit(need: ContentNeed, depth: number): Promise<void> {
    const { projectId } = need;
    if (depth > maxDepth || seen.has(projectId)) return;
    seen.add(projectId);
    const file = await catalogue.choose(need, fit);
    if (!file) {
      seen.delete(projectId); // somebody else may need another file of it
      const project = missing.has(projectId) ? undefined : await catalogue.project(projectId);
      if (!missing.has(projectId)) missing.set(projectId, { projectId, name: project?.name ?? projectId });
      return;
    }
    missing.delete(projectId);
    for (const next of file.needs) await visit(next, depth + 1);
    needed.push({ file, project: await catalogue.project(projectId) });
  }

  for (const need of root.needs) await visit(need, 0);
  return { needed, missing: [...missing.values()] };
}

/** The file to begin with. `failure` is what the caller reads when there is none; its cause says more. */
export async function rootOf<File extends ContentFile>(
  catalogue: Catalogue<File>,
  versionId: string,
  failure: string,
): Promise<File> {
  const file = await catalogue.file(versionId).catch((cause) => {
    throw new Error(failure, { cause });
  });
  if (!file) throw new Error(failure);
  return file;
}
