import { toast } from 'sonner';
import {
  chooseFile,
  fileOfModrinth,
  fits,
  loadersFor,
  projectOfModrinth,
} from '#shared/rules/catalogue-records';
import { hasGeyser } from '#shared/rules/crossplay';
import { isGeyserOrFloodgate } from '#shared/rules/geyser-compatibility';
import { serverKindOf } from '#shared/rules/server-kinds';
import { hasVoiceChatItself, isVoiceChatItself } from '#shared/rules/voice-chat';
import type { Failure } from '#shared/texts/failures';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { RequiredModRow, SelectedPlugin, ServerRecord } from '#shared/types/server-record';
import { failureText, longTextOptions, toastFailure } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { t } from '../../../../locales/i18n';
import { isRunningOrStarting, useServerStatusStore } from '../../../../stores/useServerStatusStore';
import type { CompanionTunnelType } from '../../../network/quick-setup/companion-tunnels';
import { whileInstalling } from './installing';
import { contentOwnerOf } from './server-content';

const TEXTS = 'dashboard:mods.management';
const VOICE_CHAT = { slug: 'simple-voice-chat', name: 'Simple Voice Chat' } as const;

async function installGeyser({ id: serverId }: ServerRecord): Promise<void> {
  const geyser = { source: 'modrinth', id: 'geyser', slug: 'geyser', name: 'Geyser', fileName: 'geyser.jar' };
  const shown = { ...geyser, isModpack: false, isOnServer: true, isForPlayers: false, isEnabled: true };
  const answer = await whileInstalling(serverId, [shown], () =>
    host().ipc.invoke(IPC_CHANNELS.SETUP_PAPER_GEYSER, { serverId }),
  );
  if (!answer.success) throw answer;
  for (const failure of answer.warnings)
    toast.warning(geyser.name, longTextOptions(failureText({ failure })));
  toast.success(t(`${TEXTS}.geyserInstalledTitle`));
}

/** The plugin and the mods of Simple Voice Chat are versions of one project on Modrinth. */
async function installVoiceChat(server: ServerRecord): Promise<void> {
  const { slug, name } = VOICE_CHAT;
  const { add, loader } = contentOwnerOf(server, 'server');
  const gameVersion = server.version ?? '';
  const fit = { gameVersion, isExact: true, loader };
  const [project, versions] = await Promise.all([
    host().modrinthProjectDetails({ projectIdOrSlug: slug }),
    host().getModpackVersions(slug, { loaders: loadersFor(loader) }),
  ]);
  if (!project.success) throw project;
  if ('error' in versions) throw versions;
  const files = versions.flatMap((version) => fileOfModrinth(version) ?? []);
  const file = chooseFile(
    files.filter((each) => fits(each, fit)),
    fit,
  );
  if (!file) {
    const failure: Failure = { code: 'noCompatibleBuild', values: { name, version: gameVersion, loader } };
    throw { failure };
  }
  await add({ project: projectOfModrinth(project.data), file, gameVersion, loader }, async () => false);
  toast.success(t(`${TEXTS}.pluginAddedTitle`, { name }));
  // Lists the mod for players at once, because they need it even if the server gets no tunnel.
  host()
    .writeSvcVoiceChatServerProperties({ serverId: server.id })
    .catch(() => {});
}

/** Also shown when everything was already installed, to confirm the click. */
const showReadyToast = (title: string, needsRestart: boolean) =>
  toast.success(title, {
    description: needsRestart ? t('dashboard:tunnels.restartRequiredMessage') : undefined,
  });

async function connectGeyser(serverId: string): Promise<void> {
  const answer = await host().ipc.invoke(IPC_CHANNELS.REPATCH_GEYSER_CONFIG, { serverId });
  if (!answer.success) throw answer;
  showReadyToast(t(`${TEXTS}.geyserReady`), answer.needsRestart === true);
}

/** The host waits for the tunnel's address, and adds the mod to those that players need. */
async function connectVoiceChat(serverId: string): Promise<void> {
  const answer = await host().writeSvcVoiceChatServerProperties({ serverId });
  if (!answer.success) return toastFailure(t(`${TEXTS}.voiceChatConfigTitle`), answer);
  showReadyToast(t(`${TEXTS}.voiceChatReady`), isRunningOrStarting(serverId));
}

/** Geyser's settings on Paper can only change while the server is stopped, since it would overwrite them. */
const geyserObstacle = (server: ServerRecord): Failure | undefined => {
  const status = useServerStatusStore.getState().statuses.get(server.id)?.status ?? 'offline';
  return serverKindOf(server.serverType)?.content === 'plugins' && status !== 'offline'
    ? { code: 'serverMustStop', values: { server: server.name } }
    : undefined;
};

export type QuickSetupKind = 'geyser' | 'voicechat';

interface Setup {
  readonly tunnelType: CompanionTunnelType;
  /** Whether the server has the content, enabled or disabled. */
  readonly isInstalled: (server: ServerRecord) => boolean;
  /** Whether a mod or plugin belongs to the content. */
  readonly isPart: (row: RequiredModRow | SelectedPlugin) => boolean;
  readonly install: (server: ServerRecord) => Promise<void>;
  /** Why the installation is not possible now. */
  readonly obstacleOf?: (server: ServerRecord) => Failure | undefined;
  /** Connects the content with its tunnel. */
  readonly connect: (serverId: string) => Promise<void>;
}

/** The steps of each quick setup: the content, its tunnel, and the settings that connect both. */
export const QUICK_SETUPS: Readonly<Record<QuickSetupKind, Setup>> = {
  geyser: {
    tunnelType: 'nethernet', // for Bedrock players
    isInstalled: hasGeyser,
    isPart: isGeyserOrFloodgate,
    install: installGeyser,
    obstacleOf: geyserObstacle,
    connect: connectGeyser,
  },
  voicechat: {
    tunnelType: 'mc-simple-voice-chat',
    isInstalled: hasVoiceChatItself,
    isPart: isVoiceChatItself,
    install: installVoiceChat,
    connect: connectVoiceChat,
  },
};

/** Installs the content, or enables it if the user has disabled it. */
export async function provideContent(kind: QuickSetupKind, server: ServerRecord): Promise<void> {
  const { isInstalled, isPart, install } = QUICK_SETUPS[kind];
  if (!isInstalled(server)) return install(server);
  const { serverType, required_mods = [], selectedPlugins = [] } = server;
  const rows = serverKindOf(serverType)?.content === 'plugins' ? selectedPlugins : required_mods;
  const disabled = rows.filter((row) => row.enabled === false && isPart(row));
  for (const { fileName = '' } of disabled) {
    const answer = await host().toggleServerModEnabled({ serverId: server.id, fileName, enable: true });
    if (!answer.success) throw answer;
  }
}
