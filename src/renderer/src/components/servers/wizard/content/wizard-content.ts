import { filterSemverMcTags, versionsAllowedBy } from '#shared/rules/content-compatibility';
import { isGeyserOrFloodgate } from '#shared/rules/geyser-compatibility';
import { compareNewestFirst } from '#shared/rules/loader-versions';
import { loaderAmong, SERVER_KINDS } from '#shared/rules/server-kinds';
import type {
  CurseForgeModEntry,
  SelectedModRow,
  WizardConfig,
  WizardConfigChange,
} from '#shared/types/wizard-config';
import { type AddedContent, addedEntryOf } from '../../../content/search/content-owner';
import type { ContentToAdd } from '../../../content/search/needed-content';

/** What the content of a new server has to run on. */
export const wizardSearchLoader = ({ loaderType, serverType }: WizardConfig): string =>
  loaderAmong(loaderType, serverType) ??
  (SERVER_KINDS[serverType].content === 'plugins' ? 'paper' : 'fabric');

/** What was chosen from the catalogues for a new server. */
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

/** The change that takes something out again. */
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

/**
 * What of the needed things a new server does not have yet: the user's own choice of a version stays. A Paper server gets
 * Geyser and Floodgate in a way of their own.
 */
export const stillNeeded = (config: WizardConfig, needed: readonly ContentToAdd[]): readonly ContentToAdd[] =>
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

/**
 * The change that adds a chosen file with what it needs. It takes the place of another file of the same project, and of
 * the same mod from the other catalogue: no loader takes a mod twice.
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
  const rows = [chosen, ...stillNeeded(config, needed)];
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
 * The version that content is looked for: the one that the user has chosen by hand or, until then, the newest one with
 * which all that was added goes.
 */
export function proposedGameVersion(config: WizardConfig, byHand?: string): string | undefined {
  if (byHand && byHand === config.selectedMinecraftVersion) return byHand;
  const rows = [...(config.additionalMods ?? []), ...(config.curseForgeAdditionalMods ?? [])];
  const allows = versionsAllowedBy(config);
  return filterSemverMcTags(rows.flatMap(({ supportedMcVersions = [] }) => supportedMcVersions))
    .toSorted(compareNewestFirst)
    .find(allows);
}
