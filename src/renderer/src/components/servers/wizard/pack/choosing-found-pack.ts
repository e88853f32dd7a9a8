import { filterSemverMcTags } from '#shared/rules/content-compatibility';
import { compareNewestFirst } from '#shared/rules/loader-versions';
import type { ContentProject } from '#shared/types/content';
import type { WizardConfigChange } from '#shared/types/wizard-config';
import type { PackVersion } from '../../../content/modpacks/pack-versions';
import { choosingLoaderVersion, removingPack } from './choosing-pack';

/**
 * The change that makes a server of a pack from a catalogue. Only the versions of the game that this version of the pack
 * names are offered later on, and of them the newest is proposed: packs name a line before what they are made with.
 */
export function choosingFoundPack(project: ContentProject, version: PackVersion): WizardConfigChange {
  const games = filterSemverMcTags(version.gameVersions).toSorted(compareNewestFirst);
  const [loader] = version.loaders;
  const { loaderVersion } = version;
  return {
    ...removingPack(),
    isModrinth: project.source === 'modrinth',
    modpackProjectId: project.id,
    modpackName: project.name,
    modpackIconUrl: project.iconUrl,
    modpackVersionId: version.versionId,
    modpackVersionName: version.versionName.trim() || version.name.trim() || undefined,
    selectedMinecraftVersion: games[0] ?? project.gameVersions[0],
    modpackSupportedMcVersions: games.length > 0 ? games : undefined,
    ...(loader && { serverType: loader, loaderType: loader }),
    ...choosingLoaderVersion({ loader, loaderVersion, minecraftVersion: games[0] }),
    ...(project.source === 'curseforge' && {
      modpackSlug: project.slug || undefined,
      modpackZipUrl: version.url,
      modpackClientFileId: version.clientFileId,
    }),
  };
}
