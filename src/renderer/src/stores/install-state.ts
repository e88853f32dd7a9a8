import type { Failure } from '#shared/texts/failures';
import { type Stage, stageOf } from '#shared/texts/stages';
import type { CreationNews, WizardCreationPipelineResult } from '#shared/types/contract/servers/creation';
import type { ConsolePhrase } from '#shared/types/contract/servers/live';
import type { ServerErrorInfo } from '#shared/types/server-error-info';
import type { TunnelSelection } from '#shared/types/tunnels';
import type { WizardConfig } from '#shared/types/wizard-config';

/** What a step does at this moment, and how far it is when that can be told. */
export interface StatusDetails {
  readonly text: string;
  /** The same, for the user's language. */
  readonly phrase?: Stage;
  readonly percent?: number;
}

export interface InstallFailure {
  readonly message: string;
  /** What the user can do about it, where the host knows. */
  readonly failure?: Failure;
  /** The likely causes, as far as the host could make them out. */
  readonly errorInfo?: ServerErrorInfo;
}

export interface StartupConsoleMessage {
  readonly id: number;
  readonly text: string;
  /** The same, for the user's language; what the game says has none. */
  readonly phrase?: ConsolePhrase;
}

/** A server on its way into the list, as the window follows it. */
export interface InstallState {
  /** The new server keeps it. */
  readonly serverId: string;
  /** What was asked for. Another attempt asks for the same. */
  readonly savedConfigSnapshot: WizardConfig;
  /** Picked for it because the account has no room for new ones. */
  readonly tunnelSelection?: TunnelSelection;
  /** The start script of the modpack has failed for its Java: the application installs the loader itself. */
  readonly stripLauncherScriptsForLoaderInstall?: boolean;
  /** A failed one waits until it is tried again or cancelled. */
  readonly phase: 'running' | 'cancelling' | 'failed' | 'complete';
  /** How the steps are called. */
  readonly startupSteps: readonly Stage[];
  /** Counts them from 0. */
  readonly currentStep: number;
  readonly minecraftServerStatusDetails?: StatusDetails;
  readonly failure?: InstallFailure;
  /** Where the finished server listens. */
  readonly assignedPort?: number;
  /** Why only players in the user's network can join it. */
  readonly tunnelFailure?: Failure;
  /** The last lines, the oldest first. */
  readonly consoleMessages: readonly StartupConsoleMessage[];
  readonly showConsole: boolean;
}

export const createInitialInstallState = (serverId: string, config: WizardConfig): InstallState => ({
  serverId,
  savedConfigSnapshot: config,
  phase: 'running',
  startupSteps: [stageOf('preparingFiles'), stageOf('startingMinecraft')],
  currentStep: 0,
  consoleMessages: [],
  showConsole: false,
});

export type StepStatus = 'waiting' | 'pending' | 'success' | 'error';

export function statusOfStep(install: InstallState, index: number): StepStatus {
  const { phase, currentStep, startupSteps, tunnelFailure } = install;
  if (tunnelFailure && startupSteps[index]?.code === 'settingUpTunnel') return 'error';
  if (phase === 'complete' || index < currentStep) return 'success';
  if (index > currentStep) return 'waiting';
  return phase === 'failed' ? 'error' : 'pending';
}

const PERCENT = /:?\s*\b(\d{1,3})%\s*/;

/** Takes the percentage out of what a step says of itself. One that begins something anew is not further back. */
function readDetails(message: string, before: StatusDetails | undefined): StatusDetails {
  const text = message.replace(PERCENT, ' ').trim() || message;
  const told = PERCENT.exec(message)?.[1];
  const reached = before?.text === text ? before.percent : undefined;
  if (told === undefined) return { text, percent: reached };
  return { text, percent: Math.min(100, Math.max(Number(told), reached ?? 0)) };
}

/** The percentage stands apart from the text. */
const withoutPercent = ({ progress, ...phrase }: Stage): Stage =>
  progress && 'megabytes' in progress ? { ...phrase, progress } : phrase;

export const withDetails = (install: InstallState, message: string, phrase?: Stage): InstallState => ({
  ...install,
  minecraftServerStatusDetails: {
    ...readDetails(message, install.minecraftServerStatusDetails),
    phrase: phrase && withoutPercent(phrase),
  },
});

/** What the host tells on the way. How a creation ends, its answer tells: then nothing more is to be tidied up. */
export function withNews(install: InstallState, news: CreationNews): InstallState {
  switch (news.kind) {
    case 'layout':
      return {
        ...install,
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
      return install;
  }
}

const MOST_LINES = 500;

export const withLines = (install: InstallState, lines: readonly StartupConsoleMessage[]): InstallState => ({
  ...install,
  consoleMessages: [...install.consoleMessages, ...lines].slice(-MOST_LINES),
});

export const finished = (
  install: InstallState,
  { alignedListenPort, tunnelFailure }: WizardCreationPipelineResult,
): InstallState => ({
  ...install,
  phase: 'complete',
  minecraftServerStatusDetails: undefined,
  assignedPort: alignedListenPort,
  tunnelFailure,
});

export const failed = (install: InstallState, failure: InstallFailure): InstallState => ({
  ...install,
  phase: 'failed',
  minecraftServerStatusDetails: undefined,
  failure,
});

/** The name and the folder that come next after those of a server: "Survival", "Survival_1", "Survival_2". */
const nextName = (name: string): string => {
  const [, stem = name, number = '0'] = /^(.*)_(\d+)$/.exec(name) ?? [];
  return `${stem}_${Number(number) + 1}`;
};

const JAVA_TROUBLE: readonly (string | undefined)[] = ['java_version_mismatch', 'java_not_found'];

/** The same from its beginning. Where its folder could not be used, it gets the next one. */
export function begunAgain(install: InstallState): InstallState {
  const { serverId, savedConfigSnapshot: config, tunnelSelection, showConsole, failure } = install;
  const { serverName, serverDirectory } = config;
  const { kind, primaryCategory } = failure?.errorInfo ?? {};
  const isFolderRefused = primaryCategory === 'invalid_path';
  const hasScriptFailed = config.isModpack && kind === 'start' && JAVA_TROUBLE.includes(primaryCategory);
  const next = isFolderRefused && {
    serverName: serverName && nextName(serverName),
    serverDirectory: nextName(serverDirectory),
  };
  return {
    ...createInitialInstallState(serverId, { ...config, ...next }),
    tunnelSelection,
    stripLauncherScriptsForLoaderInstall: install.stripLauncherScriptsForLoaderInstall || hasScriptFailed,
    showConsole,
  };
}
