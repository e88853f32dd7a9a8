import { isServerNameDuplicate } from '#shared/rules/server-names';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { WizardConfig } from '#shared/types/wizard-config';
import { host } from '../../../lib/host';
import { usePerformanceSettingsStore } from '../../../stores/usePerformanceSettingsStore';
import { useServerListStore } from '../../../stores/useServerListStore';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';
import { getTemplateRam } from '../creation/template-rules';

const NAME = 'Vanilla-Server';
const RAM = 4096;
const USUAL_JAVA = 21;

/** A name that neither a server has, nor one on its way, nor anything in the folder where it will lie. */
async function freeName(baseServerDirectory: string): Promise<string> {
  const folders = await host().ipc.invoke(IPC_CHANNELS.GET_EXISTING_SERVERS, baseServerDirectory);
  const installing = useServerStartupStore.getState().getInstallingServers();
  const taken = [
    ...useServerListStore.getState().servers,
    ...folders.map((name) => ({ id: name, name })),
    ...installing.map(({ serverId: id, savedConfigSnapshot }) => ({
      id,
      name: savedConfigSnapshot.serverName ?? '',
    })),
  ];
  let name = NAME;
  for (let number = 1; isServerNameDuplicate(name, taken); number++) name = `${NAME}_${number}`;
  return name;
}

async function javaMajorFor(versionId: string): Promise<number> {
  const asked = { versionId, javaMajorVersion: USUAL_JAVA, serverType: 'vanilla' };
  const answer = await host()
    .ipc.invoke(IPC_CHANNELS.CHECK_JAVA_COMPATIBILITY, asked)
    .catch(() => undefined);
  return answer?.success ? answer.value.lowestCompatibleVersion : USUAL_JAVA;
}

/** A server that needs no further choice. Without a version, the host takes the newest release. */
export async function vanillaTemplate(
  baseServerDirectory: string,
  selectedMinecraftVersion: string | undefined,
): Promise<WizardConfig> {
  const [serverName, javaMajorVersion] = await Promise.all([
    freeName(baseServerDirectory),
    javaMajorFor(selectedMinecraftVersion ?? 'latest'),
  ]);
  return {
    serverType: 'vanilla',
    serverName,
    serverDirectory: await host().ipc.invoke(IPC_CHANNELS.JOIN_PATH, baseServerDirectory, serverName),
    selectedMinecraftVersion,
    ram: getTemplateRam(RAM, usePerformanceSettingsStore.getState().systemInfo),
    javaPath: `jdk-${javaMajorVersion}`,
    javaMajorVersion,
  };
}
