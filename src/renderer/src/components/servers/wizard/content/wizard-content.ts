import { filterSemverMcTags, versionsAllowedBy } from '#shared/rules/content-compatibility';
import { isGeyserOrFloodgate, withoutGeyser } from '#shared/rules/geyser-compatibility';
import { compareNewestFirst } from '#shared/rules/loader-versions';
import { geyserPluginOf } from '#shared/rules/paper-plugins';
import { loaderAmong, SERVER_KINDS } from '#shared/rules/server-kinds';
import type { Failure } from '#shared/texts/failures';
import type {
  CurseForgeModEntry,
  SelectedModRow,
  WizardConfig,
  WizardConfigChange,
} from '#shared/types/wizard-config';
import { type AddedContent, addedEntryOf } from '../../../content/search/content-owner';
import type { ContentToAdd } from '../../../content/search/dependencies';

/** The mod loader or server type that the content must support. */
export const wizardSearchLoader = ({ loaderType, serverType }: WizardConfig): string =>
  loaderAmong(loaderType, serverType) ??
  (SERVER_KINDS[serverType].content === 'plugins' ? 'paper' : 'fabric');

/** The content chosen from the catalogues for a new server. */
export const addedTo = ({
  additionalMods = [],
  curseForgeAdditionalMods = [],
}: WizardConfig): readonly AddedContent[] => [
  ...additionalMods.map(({ id, versionId, slug }) => ({
    source: 'modrinth' as const,
    projectId: id,
    versionId,
    slug,
  })),
  ...curseForgeAdditionalMods.map(({ projectId, fileID, slug }) => ({
    source: 'curseforge' as const,
    projectId: String(projectId),
    versionId: String(fileID),
    slug,
  })),
];

/** The configuration change that removes a project. */
export const removingContent = (
  { additionalMods = [], curseForgeAdditionalMods = [] }: WizardConfig,
  { source, projectId }: Pick<AddedContent, 'source' | 'projectId'>,
): WizardConfigChange =>
  source === 'modrinth'
    ? { additionalMods: additionalMods.filter(({ id }) => id !== projectId) }
    : {
        curseForgeAdditionalMods: curseForgeAdditionalMods.filter(
          (entry) => String(entry.projectId) !== projectId,
        ),
      };

/** The configuration change when the user removes a project. Without Geyser, Floodgate and its add-ons go too. */
export function removingChoice(
  config: WizardConfig,
  entry: Pick<AddedContent, 'source' | 'projectId'>,
): WizardConfigChange {
  const rows = entry.source === 'modrinth' ? config.additionalMods : config.curseForgeAdditionalMods;
  const removed = rows?.find((row) => String('id' in row ? row.id : row.projectId) === entry.projectId);
  const isGeyser = removed && geyserPluginOf({ slug: removed.slug, fileName: removed.fileName }) === 'geyser';
  return isGeyser ? withoutGeyser(config) : removingContent(config, entry);
}

/**
 * The required content that a new server does not have yet. A version that the user chose is kept. On Paper,
 * Geyser and Floodgate are installed separately.
 */
export const missingDependencies = (
  config: WizardConfig,
  needed: readonly ContentToAdd[],
): readonly ContentToAdd[] =>
  needed.filter(
    (content) =>
      !addedEntryOf(addedTo(config), { ...content, id: content.projectId }) &&
      !(SERVER_KINDS[config.serverType].content === 'plugins' && isGeyserOrFloodgate(content)),
  );

const modrinthRowOf = (content: ContentToAdd): SelectedModRow => ({
  id: content.projectId,
  projectId: content.projectId,
  name: content.name,
  slug: content.slug.trim() || undefined,
  versionId: content.versionId,
  fileName: content.fileName,
  fileUrl: content.url ?? '',
  sha512: content.sha512,
  mcVersion: content.gameVersion,
  supportedMcVersions: content.gameVersions,
  loader: content.loader,
  icon_url: content.iconUrl,
});

const curseForgeRowOf = (content: ContentToAdd, loader: string): CurseForgeModEntry => ({
  source: 'curseforge',
  projectId: Number(content.projectId),
  fileID: Number(content.versionId),
  slug: content.slug,
  modName: content.name,
  fileName: content.fileName,
  mcVersion: content.gameVersion,
  supportedMcVersions: content.gameVersions,
  loader,
  projectType: 'mod',
  icon_url: content.iconUrl,
});

/** Throws if a file has the name of another project's file: the server's folder can contain only one of them. */
function checkFileNames(
  { additionalMods = [], curseForgeAdditionalMods = [] }: WizardConfig,
  added: readonly ContentToAdd[],
): void {
  const files = [
    ...additionalMods.map(({ name, fileName }) => ({ name, fileName })),
    ...curseForgeAdditionalMods.map(({ modName, fileName }) => ({ name: modName, fileName })),
  ];
  for (const { name, fileName: file } of added) {
    const same = files.find(({ fileName }) => fileName.toLowerCase() === file.toLowerCase());
    if (same) {
      const failure: Failure = { code: 'fileNameTaken', values: { name, file, other: same.name } };
      throw Object.assign(new Error(failure.code), { failure });
    }
    files.push({ name, fileName: file });
  }
}

/**
 * The configuration change that adds a file with its dependencies. It replaces another file of the same
 * project, also from the other catalogue, because mod loaders refuse a mod that is installed twice.
 */
export function addingContent(
  before: WizardConfig,
  chosen: ContentToAdd,
  needed: readonly ContentToAdd[],
): WizardConfigChange {
  let config = before;
  const project = { ...chosen, id: chosen.projectId };
  for (;;) {
    const replaced = addedEntryOf(addedTo(config), project);
    if (!replaced) break;
    config = { ...config, ...removingContent(config, replaced) };
  }
  const rows = [chosen, ...missingDependencies(config, needed)];
  checkFileNames(config, rows);
  const { additionalMods = [], curseForgeAdditionalMods = [] } = config;
  return chosen.source === 'modrinth'
    ? { additionalMods: [...additionalMods, ...rows.map(modrinthRowOf)], curseForgeAdditionalMods }
    : {
        additionalMods,
        curseForgeAdditionalMods: [
          ...curseForgeAdditionalMods,
          ...rows.map((row) => curseForgeRowOf(row, wizardSearchLoader(config))),
        ],
      };
}

/**
 * The game version to search content for: the user's choice or, without one, the newest version that all
 * added content supports.
 */
export function proposedGameVersion(config: WizardConfig, byHand?: string): string | undefined {
  if (byHand && byHand === config.selectedMinecraftVersion) return byHand;
  const rows = [...(config.additionalMods ?? []), ...(config.curseForgeAdditionalMods ?? [])];
  const allows = versionsAllowedBy(config);
  return filterSemverMcTags(rows.flatMap(({ supportedMcVersions = [] }) => supportedMcVersions))
    .toSorted(compareNewestFirst)
    .find(allows);
}
