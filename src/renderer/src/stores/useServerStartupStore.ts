import { toast } from 'sonner';
import { create } from 'zustand';
import { physicalLines } from '#shared/rules/console-line';
import { createServerId } from '#shared/rules/server-names';
import { stageOf } from '#shared/texts/stages';
import type {
  WizardCreationPipelineResult,
  WizardCreationUiUpdate,
} from '#shared/types/contract/servers/creation';
import type { ConsolePhrase } from '#shared/types/contract/servers/live';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { AppError, Result } from '#shared/types/result';
import type { ServerErrorInfo } from '#shared/types/server-error-info';
import type { TunnelSelection } from '#shared/types/tunnels';
import type { WizardConfig } from '#shared/types/wizard-config';
import { holdUnsavedChanges } from '../hooks/useUnsavedChanges';
import { longTextOptions, toastFailure } from '../lib/failure-text';
import { host } from '../lib/host';
import { t } from '../locales/i18n';
import { failureIn } from '../locales/useHostTexts';
import {
  createInitialInstallState,
  failed,
  finished,
  type InstallFailure,
  type InstallState,
  resetForRetry,
  type StartupConsoleMessage,
  withCreationProgress,
  withDetails,
  withLines,
} from './install-state';
import { useTunnelsStore } from './useTunnelsStore';

export const MAX_INSTALLATIONS = 3;

interface ServerStartupState {
  /** By server id, in the order of creation. Finished ones stay, cancelled ones are removed. */
  readonly installations: ReadonlyMap<string, InstallState>;
  /** Creations that are not finished. Failed ones stay until they are cancelled. */
  readonly getInstallingServers: () => readonly InstallState[];
  readonly canStartInstallation: () => boolean;
  /**
   * Creates a server. It appears in `installations` at once. Resolves with its id when the creation has
   * finished or failed, or with null when the limit of creations is reached, which the user is told.
   */
  readonly startServerSetup: (
    config: WizardConfig,
    tunnelSelection?: TunnelSelection,
  ) => Promise<string | null>;
  /** Retries a failed creation. */
  readonly handleRetry: (serverId: string) => Promise<void>;
  /** Resolves when all files of the creation are deleted. */
  readonly cancelSetup: (serverId: string) => Promise<void>;
  readonly setShowConsole: (serverId: string, showConsole: boolean) => void;
}

/** The servers created since the window was loaded, and those in creation. */
export const useServerStartupStore = create<ServerStartupState>()((set, get) => {
  const put = (install: InstallState) =>
    set(({ installations }) => ({ installations: new Map(installations).set(install.serverId, install) }));

  return {
    installations: new Map(),
    getInstallingServers: () => [...get().installations.values()].filter(({ phase }) => phase !== 'complete'),
    canStartInstallation: () => get().getInstallingServers().length < MAX_INSTALLATIONS,

    startServerSetup: async (config, tunnelSelection) => {
      if (!get().canStartInstallation()) {
        toast.warning(t('sidebar.installationLimitReached'), {
          description: t('sidebar.installationLimitDesc'),
        });
        return null;
      }
      const install = { ...createInitialInstallState(createServerId(), config), tunnelSelection };
      put(install);
      await run(install);
      return install.serverId;
    },

    handleRetry: async (serverId) => {
      const install = get().installations.get(serverId);
      if (install?.phase !== 'failed') return;
      const next = withoutTakenTunnels(resetForRetry(install));
      put(next);
      await run(next);
    },

    cancelSetup: async (serverId) => {
      const install = get().installations.get(serverId);
      if (install?.phase !== 'running' && install?.phase !== 'failed') return;
      put({ ...install, phase: 'cancelling' });
      try {
        const { isKept } = await host().ipc.invoke(IPC_CHANNELS.CANCEL_SERVER_STARTUP, { serverId });
        if (isKept) {
          const name = install.savedConfigSnapshot.serverName ?? '';
          toast(t('serverControl.setupKept', { name }), longTextOptions(t('serverControl.setupKeptDesc')));
        }
      } catch (error) {
        toastFailure(t('serverControl.cancelFailed'), error);
      }
      set(({ installations }) => ({
        installations: new Map([...installations].filter(([id]) => id !== serverId)),
      }));
    },

    setShowConsole: (serverId, showConsole) => {
      const install = get().installations.get(serverId);
      if (install) put({ ...install, showConsole });
    },
  };
});

/** The names of servers that are lost if the application ends now. */
export const unfinishedServers = (
  installations: ServerStartupState['installations'],
  listed: readonly { readonly id: string }[],
): readonly string[] =>
  [...installations.values()].flatMap(({ serverId, phase, savedConfigSnapshot }) =>
    phase === 'running' && !listed.some(({ id }) => id === serverId)
      ? [savedConfigSnapshot.serverName || serverId]
      : [],
  );

/** Makes the host create a server. */
function run(install: InstallState): Promise<void> {
  const { serverId, savedConfigSnapshot: config, tunnelSelection } = install;
  const { stripLauncherScriptsForLoaderInstall } = install;
  const request = { serverId, config, tunnelSelection, stripLauncherScriptsForLoaderInstall };
  return showEnd(serverId, () => host().ipc.invoke(IPC_CHANNELS.WIZARD_RUN_CREATION_PIPELINE, request));
}

/** Shows the progress and the end of a creation. */
async function showEnd(
  serverId: string,
  askForEnd: () => Promise<Result<WizardCreationPipelineResult>>,
): Promise<void> {
  listen();
  const release = holdUnsavedChanges();
  const follow = (channel: typeof IPC_CHANNELS.SUBSCRIBE_LOGS | typeof IPC_CHANNELS.UNSUBSCRIBE_LOGS) =>
    host()
      .ipc.invoke(channel, serverId)
      .catch(() => {}); // the creation goes on without a console
  void follow(IPC_CHANNELS.SUBSCRIBE_LOGS);
  try {
    const answer = await askForEnd();
    changeRunning(serverId, (install) =>
      answer.success ? finished(install, answer.value) : failed(install, failureOf(answer.error)),
    );
  } catch (error) {
    changeRunning(serverId, (install) =>
      failed(install, { message: messageOf(error), failure: failureIn(error) }),
    );
  } finally {
    release();
    void follow(IPC_CHANNELS.UNSUBSCRIBE_LOGS);
  }
}

/** Drops a choice of tunnels that another running server has taken since. */
function withoutTakenTunnels(install: InstallState): InstallState {
  const { tunnelSelection: chosen, serverId } = install;
  const ids = typeof chosen === 'object' ? [chosen.javaTunnelId, chosen.bedrockTunnelId] : [chosen];
  const isTaken = useTunnelsStore
    .getState()
    .tunnels.some(({ tunnelId, openFor = serverId }) => ids.includes(tunnelId) && openFor !== serverId);
  return isTaken ? { ...install, tunnelSelection: undefined } : install;
}

const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

function failureOf({ userMessage, message, failure, context }: AppError): InstallFailure {
  const info = context.error_info as ServerErrorInfo | undefined;
  return { message: userMessage ?? message, failure, errorInfo: info?.primaryCategory ? info : undefined };
}

/** Ignores late messages of creations that have ended or were cancelled. */
function changeRunning(serverId: string, change: (install: InstallState) => InstallState): void {
  useServerStartupStore.setState((state) => {
    const install = state.installations.get(serverId);
    if (install?.phase !== 'running') return state;
    return { installations: new Map(state.installations).set(serverId, change(install)) };
  });
}

/** A starting server writes many lines at once, which are drawn together. */
const BATCH_MS = 100;
const batches = new Map<string, StartupConsoleMessage[]>();
let lineCount = 0;

/** Consoles of finished servers also arrive here while a screen follows them. */
function addConsoleMessages(serverId: string, message: string, phrase?: ConsolePhrase): void {
  if (useServerStartupStore.getState().installations.get(serverId)?.phase !== 'running') return;
  const batch = batches.get(serverId) ?? [];
  const texts = phrase ? [message] : physicalLines(message);
  for (const text of texts) batch.push({ id: lineCount++, text, phrase });
  if (batches.size === 0) setTimeout(flushBatches, BATCH_MS);
  batches.set(serverId, batch);
}

function flushBatches(): void {
  useServerStartupStore.setState(({ installations }) => {
    const next = new Map(installations);
    for (const [serverId, lines] of batches) {
      const install = next.get(serverId);
      if (install) next.set(serverId, withLines(install, lines));
    }
    batches.clear();
    return { installations: next };
  });
}

/** Plain status messages are ignored: a creation reports its progress in steps. */
const BARE_STATES: ReadonlySet<string> = new Set(['online', 'offline', 'starting', 'stopping', 'error']);

/** While a game generates its world, only its console reports the progress. */
const WORLD_PROGRESS = /Preparing spawn area: \d{1,3}%/;
const WORLD_STAGE = stageOf('preparingSpawnArea');

/** Shows a creation that began before the page was loaded. */
export function followCreation(update: WizardCreationUiUpdate): void {
  const { installations } = useServerStartupStore.getState();
  if (update.kind !== 'known' || installations.has(update.serverId)) return;
  const { serverId, config, tunnelSelection, stripLauncherScriptsForLoaderInstall } = update;
  const install: InstallState = {
    ...createInitialInstallState(serverId, config),
    tunnelSelection: tunnelSelection ?? undefined,
    stripLauncherScriptsForLoaderInstall,
  };
  useServerStartupStore.setState({ installations: new Map(installations).set(install.serverId, install) });
  void showEnd(serverId, () => host().ipc.invoke(IPC_CHANNELS.WIZARD_FOLLOW_CREATION, { serverId }));
}

let isListening = false;

/** Subscribes once for all creations, as long as the window lives. */
function listen(): void {
  if (isListening) return;
  isListening = true;
  const { ipc } = host();
  ipc.on(IPC_CHANNELS.WIZARD_CREATION_UI_UPDATE, ({ serverId, ...news }) => {
    if (news.kind === 'console') addConsoleMessages(serverId, news.message, news.phrase);
    else if (news.kind !== 'known') changeRunning(serverId, (install) => withCreationProgress(install, news));
  });
  ipc.on(IPC_CHANNELS.SERVER_CONSOLE_OUTPUT, (output) => {
    if (!('message' in output)) return;
    const { serverId, message, phrase } = output;
    addConsoleMessages(serverId, message, phrase);
    const [progress] = WORLD_PROGRESS.exec(output.message) ?? [];
    if (progress) changeRunning(output.serverId, (install) => withDetails(install, progress, WORLD_STAGE));
  });
  ipc.on(IPC_CHANNELS.SERVER_STATUS_UPDATE, ({ serverId, status, phrase }) => {
    if (!BARE_STATES.has(status)) changeRunning(serverId, (install) => withDetails(install, status, phrase));
  });
  ipc.on(IPC_CHANNELS.JAVA_DOWNLOAD_PROGRESS, ({ serverId, stage, phrase }) => {
    if (serverId) changeRunning(serverId, (install) => withDetails(install, stage, phrase));
  });
}
