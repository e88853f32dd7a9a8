import { filterSemverMcTags } from '#shared/rules/content-compatibility';
import { compareNewestFirst } from '#shared/rules/loader-versions';
import type { ContentProject } from '#shared/types/content';
import type { WizardConfigChange } from '#shared/types/wizard-config';
import type { PackVersion } from '../../../content/modpacks/pack-versions';
import { choosingLoaderVersion, removingPack } from './choosing-pack';

/**
 * The configuration change for a modpack from a catalogue. Later steps offer only the game versions that this
 * pack version names, and propose the newest: packs often name "1.20" before the exact "1.20.1".
 */
export function choosingCataloguePack(project: ContentProject, version: PackVersion): WizardConfigChange {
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
