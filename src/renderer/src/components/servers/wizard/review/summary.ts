/*
 * Turns a wizard configuration into the labelled lines of the review screen. Each entry pairs
 * fixed data with a function that receives the configuration and the translator during rendering,
 * so the table holds no state. An entry that does not apply to the chosen server returns no text
 * and drops out.
 */
import {
  Box,
  Coffee,
  Folder,
  Globe,
  type LucideIcon,
  MemoryStick,
  Package,
  PackageOpen,
  Store,
  Tag,
  Wifi,
} from 'lucide-react';
import { editionOf, SERVER_KINDS } from '#shared/rules/server-kinds';
import { wantsTunnel } from '#shared/rules/wizard-config';
import type { WizardConfig } from '#shared/types/wizard-config';
import { formatServerTypeLabel } from '../../../../lib/server-types';
import type { Lookup, TextKey } from '../../../../locales/keys';
import { folderNameOf } from '../../creation/unique-server-path';

interface SummaryLine {
  readonly icon: LucideIcon;
  /**
   * A key and not a text: the table is built once when the module loads, so a translated text
   * would not follow a later change of language.
   */
  readonly label: TextKey<'setup'>;
  /** A line without a value is hidden. */
  readonly value: (config: WizardConfig, t: Lookup<'setup'>) => string | undefined;
  /**
   * Paths are shown in a monospaced font.
   */
  readonly isPath?: boolean;
}

/** The Bedrock edition has a single version, and neither Java nor a memory setting. */
const unlessBedrock = (config: WizardConfig, value: string | undefined) =>
  editionOf(config.serverType) === 'bedrock' ? undefined : value;

/** The summary of a new server, in a useful order for checking. */
export const SUMMARY: readonly SummaryLine[] = [
  {
    icon: Box,
    label: 'setup.review.serverType',
    value: ({ isModrinth, serverType }, t) =>
      isModrinth ? t('setup.review.modrinthModpack') : formatServerTypeLabel(serverType),
  },
  {
    icon: Tag,
    label: 'setup.review.serverName',
    // With `||` instead of `??`, an empty name gets the default text too.
    value: ({ serverName }, t) => serverName || t('setup.review.defaultServerName'),
  },
  {
    icon: PackageOpen,
    label: 'setup.review.modpack',
    // The flag decides, not the name: a name without the flag stays hidden, and a modpack without
    // a name has no line either.
    value: ({ isModpack, modpackName }) => (isModpack ? modpackName : undefined),
  },
  {
    icon: MemoryStick,
    label: 'setup.review.memoryAllocation',
    value: (config, t) => unlessBedrock(config, t('setup.review.mbRam', { ram: config.ram })),
  },
  {
    icon: Folder,
    label: 'setup.review.serverLocation',
    value: ({ serverDirectory }, t) => serverDirectory || t('setup.review.defaultLocation'),
    isPath: true,
  },
  {
    icon: Globe,
    label: 'setup.review.world',
    // The empty default covers an import flag without a path, so that `folderNameOf` gets a string
    // in any case. Only the folder name is shown here.
    value: ({ importedWorld, worldPath = '' }, t) =>
      importedWorld
        ? t('setup.review.importedWorld', { name: folderNameOf(worldPath) })
        : t('setup.review.newWorld'),
  },
  {
    icon: Package,
    label: 'setup.review.minecraftVersion',
    // There is no default text, so the line is also missing while no version is chosen.
    value: (config) => unlessBedrock(config, config.selectedMinecraftVersion),
  },
  {
    icon: Coffee,
    label: 'setup.review.javaInstallation',
    value: (config) => unlessBedrock(config, config.javaPath),
    isPath: true,
  },
  {
    icon: Wifi,
    label: 'setup.review.tunnelConnection',
    // This is the same rule that shows the region picker and makes a launch ask about tunnels, so
    // the summary agrees with both.
    value: (config, t) =>
      t(wantsTunnel(config) ? 'setup.review.tunnelAutomatic' : 'setup.review.tunnelDisabled'),
  },
  {
    icon: Store,
    label: 'setup.review.quorlContent',
    // Where `contentMod` is not set, that value itself is returned and hides the line. Otherwise
    // the line appears even if the content is switched off.
    value: ({ serverType, enableQuorlContent }, t) =>
      SERVER_KINDS[serverType].contentMod &&
      t(enableQuorlContent ? 'setup.review.enabled' : 'setup.review.disabled'),
  },
];
