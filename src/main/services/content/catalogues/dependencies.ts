import { failureOf } from '#node/failure';
import type {
  ContentFile,
  ContentFit,
  ContentNeed,
  ContentProject,
  MissingContent,
  MissingDependencies,
} from '#shared/types/content';

/** The common interface of both catalogues. */
export interface Catalogue<File extends ContentFile = ContentFile> {
  /** Undefined if the file does not exist. */
  file(versionId: string): Promise<File | undefined>;
  /**
   * The file to install for a dependency: the required version, or else the best compatible one. Throws if the
   * catalogue does not answer.
   */
  choose(need: ContentNeed, fit: ContentFit): Promise<File | undefined>;
  /** Undefined if the project is unknown or the catalogue is unreachable. */
  project(id: string): Promise<ContentProject | undefined>;
}

interface ContentDependencies<File extends ContentFile> extends MissingDependencies {
  /** All dependencies in installation order, without the file itself. */
  readonly needed: readonly { readonly file: File; readonly project: ContentProject | undefined }[];
}

const MAX_DEPTH = 8;

/** Finds all direct and indirect dependencies of a file, or those up to the first request that fails. */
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
      seen.delete(projectId); // another mod may need a different version of this project
      const project = missing.has(projectId) ? undefined : await catalogue.project(projectId);
      if (!missing.has(projectId)) missing.set(projectId, { projectId, name: project?.name ?? projectId });
      return;
    }
    missing.delete(projectId);
    for (const next of file.needs) await visit(next, depth + 1);
    needed.push({ file, project: await catalogue.project(projectId) });
  }

  try {
    for (const need of root.needs) await visit(need, 0);
    return { needed, missing: [...missing.values()] };
  } catch (error) {
    return { needed, missing: [...missing.values()], failure: failureOf(error) };
  }
}

/** Finds the chosen file. Throws an error with the message `failure` if there is none. */
export async function chosenFileOf<File extends ContentFile>(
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
