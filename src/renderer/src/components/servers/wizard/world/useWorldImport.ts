import { useEffect, useState } from 'react';
import { toast } from 'sonner';
import { choosingGameVersion, wizardServerTypeOf } from '#shared/rules/wizard-config';
import type { AcceptedWorld, WorldInfo } from '#shared/types/contract/servers/worlds';
import type { WizardConfig } from '#shared/types/wizard-config';
import { host } from '../../../../lib/host';
import type { TextKey } from '../../../../locales/keys';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { useVersionSelectorStore } from '../../../../stores/useVersionSelectorStore';
import { useWorldSetupStore } from '../../../../stores/useWorldSetupStore';

/** Worlds of the Bedrock Edition also come as archives. */
export type WorldSource = 'folder' | 'archive';

/** Why the last choice did not become the server's world. */
export interface ImportProblem {
  readonly title: TextKey<'setup'>;
  readonly reason: unknown;
}

export interface WorldImport {
  /** Those in the game's own folder; undefined while they are looked for. */
  readonly worlds: readonly WorldInfo[] | undefined;
  readonly problem: ImportProblem | undefined;
  readonly importWorld: (folderPath: string) => Promise<void>;
  /** The user looks for a world in a dialog. */
  readonly browse: (source?: WorldSource) => Promise<void>;
}

const isBedrock = () => useServerConfigStore.getState().config.serverType === 'bedrock';

async function pickSource(source?: WorldSource): Promise<string | undefined> {
  if (!isBedrock()) return (await host().pickDirectory()) ?? undefined;
  if (source !== 'archive') return (await host().pickDirectory({ directory: 'BEDROCK_WORLDS' })) ?? undefined;
  const picked = await host().pickBedrockWorldImport();
  return picked?.isArchive ? picked.path : undefined;
}

/** The version that goes with a world. A pack has its own, and of Bedrock there is only one. */
const choosingVersion = (config: WizardConfig, version: string | undefined) =>
  config.serverType === 'bedrock' || config.isModpack ? {} : choosingGameVersion(config, version);

/**
 * The server gets what the tab in front says, and the version that it had there. A world that was chosen waits behind the
 * other tab. Another version that the user has picked there meanwhile is for this world, too.
 */
export function changeTab(tab: 'create' | 'import'): void {
  const { config, updateConfig } = useServerConfigStore.getState();
  const { selectedTab, setSelectedTab, ...world } = useWorldSetupStore.getState();
  if (tab === selectedTab) return;
  setSelectedTab(tab);
  const { selectedMinecraftVersion: version } = config;
  if (tab === 'create') {
    world.setVersionWithWorld(version);
    updateConfig({ importedWorld: false, ...choosingVersion(config, world.newWorldVersion) });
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
 * The server is to run the version that the world was played with, until the user picks another one. Where the user has
 * turned to a new world meanwhile, this one waits behind the other tab.
 */
export function takeWorld({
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
    ...(importedWorld && choosingVersion(config, minecraftVersion)),
  });
  if (!importedWorld) setVersionWithWorld(minecraftVersion);
  setImportedWorldVersion(minecraftVersion);
  setPartsElsewhere(partsElsewhere);
}

/** The way of a world into the configuration of a new server. Nothing is copied before the server is made. */
export function useWorldImport(isShown: boolean): WorldImport {
  const { t } = useTranslation('setup');
  const edition = useServerConfigStore(({ config }) =>
    config.serverType === 'bedrock' ? 'bedrock' : 'java',
  );
  const [worlds, setWorlds] = useState<readonly WorldInfo[]>();
  const [problem, setProblem] = useState<ImportProblem>();

  useEffect(() => {
    if (!isShown) return;
    let isNewest = true;
    const asked =
      edition === 'bedrock' ? host().getAvailableBedrockWorlds() : host().getAvailableMinecraftWorlds();
    asked
      .catch(() => []) // the user can still look for one
      .then((found) => isNewest && setWorlds(found));
    return () => {
      isNewest = false;
    };
  }, [isShown, edition]);

  /** Answers the path that became the server's world. */
  const bringAlong = async (findSource: () => Promise<string | undefined>): Promise<string | undefined> => {
    const { isImporting, setIsImporting } = useWorldSetupStore.getState();
    if (isImporting) return undefined;
    const type = wizardServerTypeOf(useServerConfigStore.getState().config);
    setIsImporting(true);
    setProblem(undefined);
    try {
      const sourcePath = await findSource();
      if (sourcePath === undefined) return undefined;
      const answer = await (isBedrock()
        ? host().importBedrockWorld({ sourcePath })
        : host().importWorld({ sourcePath }));
      // Meanwhile the user may have gone back and chosen another kind of server.
      if (wizardServerTypeOf(useServerConfigStore.getState().config) !== type) return undefined;
      if (answer.success) {
        takeWorld(answer);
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
      await bringAlong(async () => folderPath);
    },
    browse: async (source) => {
      const path = await bringAlong(() => pickSource(source));
      if (path === undefined) return;
      const name = path.split(/[/\\]/).at(-1) || 'New World';
      toast.success(t('setup.world.worldImportedSuccessfully'), {
        description: t('setup.world.worldImportedSuccessfullyDesc', { name }),
        duration: 3000,
      });
    },
  };
}
