/*
 * Turns a catalogue file and, where known, its project into the flat row for a dependency, with
 * one function per catalogue. Both lean on the file when the project is undefined, so a failed
 * project lookup still gives a usable row.
 */
import { filterSemverMcTags } from '#shared/rules/content-compatibility';
import type { ContentFile, ContentProject } from '#shared/types/content';
import type { CfDependencyRow } from '#shared/types/contract/content/curseforge';
import type { ModrinthDependencyRow } from '#shared/types/contract/content/modrinth';
import type { CfContentFile } from './curseforge';

/** A dependency that the window adds to the chosen mods. */
interface Needed<File> {
  readonly file: File;
  readonly project: ContentProject | undefined;
}

/**
 * The wanted loader is used only if the file lists it, otherwise the first listed one: a file for
 * fabric and quilt, asked for with forge, gives fabric.
 */
export function modrinthRowOf({ file, project }: Needed<ContentFile>, loader: string): ModrinthDependencyRow {
  // If the filter leaves nothing, mcVersion takes the first raw tag and supportedMcVersions is
  // omitted altogether.
  const versions = filterSemverMcTags(file.gameVersions);
  return {
    source: 'modrinth',
    id: file.projectId,
    versionId: file.versionId,
    name: project?.name || file.name,
    slug: project?.slug ?? '',
    modVersion: file.versionName,
    mcVersion: versions[0] ?? file.gameVersions[0] ?? '',
    ...(versions.length > 0 && { supportedMcVersions: versions }),
    fileName: file.fileName,
    fileUrl: file.url ?? '',
    sha512: file.digests.sha512,
    icon_url: project?.iconUrl,
    description: project?.summary || undefined,
    loader: file.loaders.includes(loader) ? loader : (file.loaders[0] ?? ''),
  };
}

export const curseForgeRowOf = ({ file, project }: Needed<CfContentFile>): CfDependencyRow => ({
  projectId: Number(file.projectId),
  slug: project?.slug ?? '',
  modName: project?.name || `mod-${file.projectId}`,
  fileId: file.record.id,
  fileName: file.fileName,
  downloadUrl: file.record.downloadUrl,
  gameVersions: file.record.gameVersions,
  icon_url: project?.iconUrl,
});
