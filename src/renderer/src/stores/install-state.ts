import { wantsTunnel } from '#shared/rules/wizard-config';
import type { Failure, FailureCode } from '#shared/texts/failures';
import { type Stage, stageOf } from '#shared/texts/stages';
import type { CreationNews, WizardCreationPipelineResult } from '#shared/types/contract/servers/creation';
import type { ConsolePhrase } from '#shared/types/contract/servers/live';
import type { ServerErrorInfo } from '#shared/types/server-error-info';
import type { TunnelSelection } from '#shared/types/tunnels';
import type { WizardConfig } from '#shared/types/wizard-config';

/** The current activity of a step, and its progress if known. */
export interface StatusDetails {
  readonly text: string;
  /** The same text in translatable form. */
  readonly phrase?: Stage;
  readonly percent?: number;
}

export interface InstallFailure {
  readonly message: string;
  /** The failure with the user's next step, if the host knows one. */
  readonly failure?: Failure;
  /** The likely causes that the host found. */
  readonly errorInfo?: ServerErrorInfo;
}

export interface StartupConsoleMessage {
  readonly id: number;
  readonly text: string;
  /** The same text in translatable form; lines of the game have none. */
  readonly phrase?: ConsolePhrase;
}

/** A server that is being created. */
export interface InstallState {
  /** The finished server has the same id. */
  readonly serverId: string;
  /** The configuration of the creation, which a retry uses again. */
  readonly savedConfigSnapshot: WizardConfig;
  /** The user's choice of a tunnel when the account has no room for a new one. */
  readonly tunnelSelection?: TunnelSelection;
  /** The modpack's start script failed, so the application installs the mod loader itself. */
  readonly stripLauncherScriptsForLoaderInstall?: boolean;
  /** A failed creation stays until the user retries or cancels it. */
  readonly phase: 'running' | 'cancelling' | 'failed' | 'complete';
  /** The names of the steps. */
  readonly startupSteps: readonly Stage[];
  /** The index of the current step. */
  readonly currentStep: number;
  readonly minecraftServerStatusDetails?: StatusDetails;
  readonly failure?: InstallFailure;
  /** The port of the finished server. */
  readonly assignedPort?: number;
  /** What could not be set up although the server runs. */
  readonly warnings?: readonly Failure[];
  /** Why no tunnel could be set up: only players in the local network can join. */
  readonly tunnelFailure?: Failure;
  /** The last console lines, the oldest first. */
  readonly consoleMessages: readonly StartupConsoleMessage[];
  readonly showConsole: boolean;
}

/** The steps that are shown until the host names those of a creation. */
export const defaultSteps = (config: WizardConfig): readonly Stage[] => [
  stageOf('preparingFiles'),
  stageOf('startingMinecraft'),
  ...(wantsTunnel(config) ? [stageOf('settingUpTunnel')] : []),
];

export const createInitialInstallState = (serverId: string, config: WizardConfig): InstallState => ({
  serverId,
  savedConfigSnapshot: config,
  phase: 'running',
  startupSteps: defaultSteps(config),
  currentStep: 0,
  consoleMessages: [],
  showConsole: false,
});

/** "waiting": not begun. "pending": in progress. */
export type StepStatus = 'waiting' | 'pending' | 'success' | 'error';

export function statusOfStep(install: InstallState, index: number): StepStatus {
  const { phase, currentStep, startupSteps, tunnelFailure } = install;
  if (tunnelFailure && startupSteps[index]?.code === 'settingUpTunnel') return 'error';
  if (phase === 'complete' || index < currentStep) return 'success';
  if (index > currentStep) return 'waiting';
  return phase === 'failed' ? 'error' : 'pending';
}

const PERCENT = /:?\s*\b(\d{1,3})%\s*/;

/** Separates the percentage from a step's message. Progress within the same activity never goes down. */
function readDetails(message: string, before: StatusDetails | undefined): StatusDetails {
  const text = message.replace(PERCENT, ' ').trim() || message;
  const reportedPercent = PERCENT.exec(message)?.[1];
  const reached = before?.text === text ? before.percent : undefined;
  if (reportedPercent === undefined) return { text, percent: reached };
  return { text, percent: Math.min(100, Math.max(Number(reportedPercent), reached ?? 0)) };
}

/** The percentage is shown apart from the text. */
const withoutPercent = ({ progress, ...phrase }: Stage): Stage =>
  progress && 'megabytes' in progress ? { ...phrase, progress } : phrase;

export const withDetails = (install: InstallState, message: string, phrase?: Stage): InstallState => ({
  ...install,
  minecraftServerStatusDetails: {
    ...readDetails(message, install.minecraftServerStatusDetails),
    phrase: phrase && withoutPercent(phrase),
  },
});

/**
 * Applies a progress message of the host. The end of a creation is not among them: its request resolves after
 * the clean-up.
 */
export function withCreationProgress(install: InstallState, news: CreationNews): InstallState {
  switch (news.kind) {
    case 'layout':
      return {
        ...install,
        // Steps without a translation are shown with their own text.
        startupSteps: news.steps ?? news.stepLabels.map((text) => stageOf('said', { text })),
        currentStep: 0,
        minecraftServerStatusDetails: undefined,
      };
    case 'step_done': {
      if (!news.success) return install;
      const next = Math.min(news.stepIndex + 1, install.startupSteps.length - 1);
      return { ...install, currentStep: next, minecraftServerStatusDetails: undefined };
    }
    case 'detail':
      return withDetails(install, news.message, news.phrase);
    case 'console':
      return install; // the store adds console lines in batches
  }
}

const MAX_LINES = 500;

export const withLines = (install: InstallState, lines: readonly StartupConsoleMessage[]): InstallState => ({
  ...withScriptProgress(install, lines),
  consoleMessages: [...install.consoleMessages, ...lines].slice(-MAX_LINES),
});

/** A line of the game itself, such as "[12:34:56] [main/INFO]: Loading". */
const isOfGame = ({ text }: StartupConsoleMessage): boolean => /^\[[^\]]+\] \[[^\]]+\/[A-Z]+\]/.test(text);
const MAX_PROGRESS_LENGTH = 120;

/**
 * Shows the last line of a modpack's start script, which may download hundreds of mods before it starts the game.
 */
function withScriptProgress(install: InstallState, lines: readonly StartupConsoleMessage[]): InstallState {
  const { savedConfigSnapshot, startupSteps, currentStep, minecraftServerStatusDetails: shown } = install;
  const isStarting = startupSteps[currentStep]?.code === 'startingMinecraft';
  if (!savedConfigSnapshot.isModpack || !isStarting || install.consoleMessages.some(isOfGame)) return install;
  if (lines.some(isOfGame))
    return shown?.phrase ? install : { ...install, minecraftServerStatusDetails: undefined };
  const last = lines.findLast(({ text, phrase }) => !phrase && text.trim() !== '');
  return last ? withDetails(install, last.text.trim().slice(0, MAX_PROGRESS_LENGTH)) : install;
}

export const finished = (
  install: InstallState,
  { alignedListenPort, warnings, tunnelFailure }: WizardCreationPipelineResult,
): InstallState => ({
  ...install,
  phase: 'complete',
  minecraftServerStatusDetails: undefined,
  assignedPort: alignedListenPort,
  warnings,
  tunnelFailure,
});

export const failed = (install: InstallState, failure: InstallFailure): InstallState => ({
  ...install,
  phase: 'failed',
  minecraftServerStatusDetails: undefined,
  failure,
});

/** The next free form of a server's name or folder: "Survival", "Survival_1", "Survival_2". */
const nextName = (name: string): string => {
  const [, stem = name, number = '0'] = /^(.*)_(\d+)$/.exec(name) ?? [];
  return `${stem}_${Number(number) + 1}`;
};

/** Another folder may be free. */
const FOLDER_TAKEN: readonly (FailureCode | undefined)[] = [
  'newServerInOtherServer',
  'newServerFolderNotEmpty',
  'newServerFolderReplaced',
];

/** Whether the application can get around the failure by installing the mod loader itself. */
function isScriptAtFault({ config, failure }: { config: WizardConfig; failure?: InstallFailure }): boolean {
  const { kind, primaryCategory, hasScriptFailed, neededJava } = failure?.errorInfo ?? {};
  if (!config.isModpack || primaryCategory === 'out_of_memory') return false;
  if (primaryCategory === 'java_version_mismatch') {
    return neededJava !== undefined && neededJava === config.javaMajorVersion; // the script runs a Java of its own
  }
  return hasScriptFailed === true || (kind === 'start' && primaryCategory === 'java_not_found');
}

/** The creation reset for a retry, with the next folder name if its folder is taken, and the Java that it needs. */
export function resetForRetry(install: InstallState): InstallState {
  const { serverId, savedConfigSnapshot: config, tunnelSelection, showConsole, failure } = install;
  const { serverName, serverDirectory } = config;
  const next = FOLDER_TAKEN.includes(failure?.failure?.code) && {
    serverName: serverName && nextName(serverName),
    serverDirectory: nextName(serverDirectory),
  };
  const { neededJava } = failure?.errorInfo ?? {};
  const java = neededJava && { javaPath: `jdk-${neededJava}`, javaMajorVersion: neededJava };
  return {
    ...createInitialInstallState(serverId, { ...config, ...next, ...java }),
    tunnelSelection,
    stripLauncherScriptsForLoaderInstall:
      install.stripLauncherScriptsForLoaderInstall || isScriptAtFault({ config, failure }),
    showConsole,
  };
}
