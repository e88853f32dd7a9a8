import { useEffect, useState } from 'react';
import { toast } from 'sonner';
import { editionOf } from '#shared/rules/server-kinds';
import { toServerFolderName } from '#shared/rules/server-names';
import { choosingGameVersion, wizardServerTypeOf } from '#shared/rules/wizard-config';
import type { AcceptedWorld, WorldInfo } from '#shared/types/contract/servers/worlds';
import type { WizardConfig, WizardConfigChange } from '#shared/types/wizard-config';
import { host } from '../../../../lib/host';
import type { TextKey } from '../../../../locales/keys';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { useVersionSelectorStore } from '../../../../stores/useVersionSelectorStore';
import { useWorldSetupStore } from '../../../../stores/useWorldSetupStore';

/** Bedrock worlds can also be archives. */
export type WorldSource = 'folder' | 'archive';

/** Why the last selected world could not be imported. */
export interface ImportProblem {
  readonly title: TextKey<'setup'>;
  readonly reason: unknown;
}

export interface WorldImport {
  /** The worlds in the game's own folder; undefined while loading. */
  readonly worlds: readonly WorldInfo[] | undefined;
  readonly problem: ImportProblem | undefined;
  readonly importWorld: (folderPath: string) => Promise<void>;
  /** Lets the user pick a world in a dialog. */
  readonly browse: (source?: WorldSource) => Promise<void>;
}

const isBedrock = () => editionOf(useServerConfigStore.getState().config.serverType) === 'bedrock';

async function pickSource(source?: WorldSource): Promise<string | undefined> {
  if (!isBedrock()) return (await host().pickDirectory()) ?? undefined;
  if (source !== 'archive') return (await host().pickDirectory({ directory: 'BEDROCK_WORLDS' })) ?? undefined;
  const picked = await host().pickBedrockWorldImport();
  return picked?.isArchive ? picked.path : undefined; // the dialog offers only archives
}

/** The change that selects the world's version. A modpack has its own version, and Bedrock has only one. */
const choosingVersion = (config: WizardConfig, version: string | undefined) =>
  editionOf(config.serverType) === 'bedrock' || config.isModpack ? {} : choosingGameVersion(config, version);

/** Forgets a server name that was proposed because of the chosen world. */
const withoutNameOfWorld = ({ serverName, worldName }: WizardConfig): WizardConfigChange =>
  serverName && worldName && serverName === toServerFolderName(worldName) ? { serverName: undefined } : {};

/**
 * Applies the choices of the selected tab, and the version that the server had there. The imported world of
 * the other tab is kept for later. A version that the user picked meanwhile also applies here.
 */
export function changeTab(tab: 'create' | 'import'): void {
  const { config, updateConfig } = useServerConfigStore.getState();
  const { selectedTab, setSelectedTab, ...world } = useWorldSetupStore.getState();
  if (tab === selectedTab) return;
  setSelectedTab(tab);
  const { selectedMinecraftVersion: version } = config;
  if (tab === 'create') {
    world.setVersionWithWorld(version);
    updateConfig({
      importedWorld: false,
      ...withoutNameOfWorld(config),
      ...choosingVersion(config, world.newWorldVersion),
    });
    return;
  }
  const { versionByHand } = useVersionSelectorStore.getState();
  const isPickedAnew = version !== world.newWorldVersion && version === versionByHand;
  world.setNewWorldVersion(version);
  const importedWorld = Boolean(config.worldPath);
  updateConfig({
    importedWorld,
    ...(importedWorld && !isPickedAnew && choosingVersion(config, world.versionWithWorld)),
  });
}

/**
 * Selects the version that last played the world, until the user picks another. If the user has switched to a
 * new world meanwhile, the imported one is kept for later.
 */
export function applyWorld({
  worldPath,
  worldName,
  minecraftVersion,
  partsElsewhere = [],
}: AcceptedWorld): void {
  const { config, updateConfig } = useServerConfigStore.getState();
  const { selectedTab, setVersionWithWorld, setImportedWorldVersion, setPartsElsewhere } =
    useWorldSetupStore.getState();
  const importedWorld = selectedTab === 'import';
  updateConfig({
    worldPath,
    worldName,
    importedWorld,
    ...withoutNameOfWorld(config),
    ...(importedWorld && choosingVersion(config, minecraftVersion)),
  });
  if (!importedWorld) setVersionWithWorld(minecraftVersion);
  setImportedWorldVersion(minecraftVersion);
  setPartsElsewhere(partsElsewhere);
}

const examineWorld = (sourcePath: string) =>
  isBedrock() ? host().importBedrockWorld({ sourcePath }) : host().importWorld({ sourcePath });

/** Looks at the chosen world again, because only its path is kept with the choices of a failed creation. */
export async function examineChosenWorld(): Promise<void> {
  const { config, attempt } = useServerConfigStore.getState();
  if (!config.importedWorld || !config.worldPath) return;
  const answer = await examineWorld(config.worldPath);
  if (!answer.success || useServerConfigStore.getState().attempt !== attempt) return;
  const { setImportedWorldVersion, setPartsElsewhere } = useWorldSetupStore.getState();
  setImportedWorldVersion(answer.minecraftVersion);
  setPartsElsewhere(answer.partsElsewhere ?? []);
}

/** Adds a world to the configuration of a new server. It is copied only when the server is created. */
export function useWorldImport(isShown: boolean): WorldImport {
  const { t } = useTranslation('setup');
  const edition = useServerConfigStore(({ config }) => editionOf(config.serverType));
  const [worlds, setWorlds] = useState<readonly WorldInfo[]>();
  const [problem, setProblem] = useState<ImportProblem>();

  useEffect(() => {
    if (!isShown) return;
    let isNewest = true;
    const asked =
      edition === 'bedrock' ? host().getAvailableBedrockWorlds() : host().getAvailableMinecraftWorlds();
    asked
      .catch(() => []) // the user can still pick a folder
      .then((newWorlds) => isNewest && setWorlds(newWorlds));
    return () => {
      isNewest = false;
    };
  }, [isShown, edition]);

  /** Resolves with the path of the world, or with undefined if it was not imported. */
  const importFrom = async (findSource: () => Promise<string | undefined>): Promise<string | undefined> => {
    const { isImporting, setIsImporting } = useWorldSetupStore.getState();
    if (isImporting) return undefined;
    const type = wizardServerTypeOf(useServerConfigStore.getState().config);
    setIsImporting(true);
    setProblem(undefined);
    try {
      const sourcePath = await findSource();
      if (sourcePath === undefined) return undefined;
      const answer = await examineWorld(sourcePath);
      // The user may have gone back and chosen another kind of server.
      if (wizardServerTypeOf(useServerConfigStore.getState().config) !== type) return undefined;
      if (answer.success) {
        applyWorld(answer);
        return sourcePath;
      }
      setProblem({ title: 'setup.world.worldImportFailed', reason: answer });
    } catch (error) {
      setProblem({ title: 'setup.world.importFailed', reason: error });
    } finally {
      setIsImporting(false);
    }
    return undefined;
  };

  return {
    worlds,
    problem,
    importWorld: async (folderPath) => {
      await importFrom(async () => folderPath);
    },
    browse: async (source) => {
      const path = await importFrom(() => pickSource(source));
      if (path === undefined) return;
      const name = path.split(/[/\\]/).at(-1) || 'New World';
      toast.success(t('setup.world.worldImportedSuccessfully'), {
        description: t('setup.world.worldImportedSuccessfullyDesc', { name }),
        duration: 3000,
      });
    },
  };
}
