import { toast } from 'sonner';
import { create } from 'zustand';
import type { Failure } from '#shared/texts/failures';
import type { StartResult } from '#shared/types/contract/servers/running';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { PlainResult } from '#shared/types/result';
import type { ServerStatus } from '#shared/types/server-record';
import { BUTTON_BELOW, failureText, READING_MS, toastFailure } from '../lib/failure-text';
import { host } from '../lib/host';
import { t } from '../locales/i18n';
import { failureIn } from '../locales/useHostTexts';
import { askAboutUnsentPlay } from '../stores/unsent-play';
import { requiresAgreement } from '../stores/useNoticeStore';
import { useServerListStore } from '../stores/useServerListStore';
import { useServerStatusStore } from '../stores/useServerStatusStore';
import { useUIStateStore } from '../stores/useUIStateStore';
import { isFailureOnScreen } from './useLastFailure';

/**
 * `startWithoutMods` and `restartWithoutMods`: the user accepts that mods are missing, and that the world
 * loses their blocks. `startWithFittingJava`: replaces a Java that cannot run the server. `startFromCloud` and
 * `startFromLocal`: choose which copy of a shared world to continue, after both were played.
 */
type ServerControl =
  | 'start'
  | 'startWithoutMods'
  | 'startWithFittingJava'
  | 'startFromCloud'
  | 'startFromLocal'
  | 'cancel'
  | 'stop'
  | 'restart'
  | 'restartWithoutMods'
  | 'kill';

const CONTROLS = {
  start: {
    ask: (serverId) => host().ipc.invoke(IPC_CHANNELS.START_EXISTING_SERVER, { serverId }),
    failed: 'serverControl.startFailed',
  },
  startWithoutMods: {
    ask: (serverId) =>
      host().ipc.invoke(IPC_CHANNELS.START_EXISTING_SERVER, { serverId, withoutMissingMods: true }),
    failed: 'serverControl.startFailed',
  },
  startWithFittingJava: {
    ask: (serverId) =>
      host().ipc.invoke(IPC_CHANNELS.START_EXISTING_SERVER, { serverId, withFittingJava: true }),
    failed: 'serverControl.startFailed',
  },
  startFromCloud: {
    ask: (serverId) =>
      host().ipc.invoke(IPC_CHANNELS.START_EXISTING_SERVER, { serverId, downloadBeforeStart: true }),
    failed: 'serverControl.startFailed',
  },
  startFromLocal: {
    ask: (serverId) =>
      host().ipc.invoke(IPC_CHANNELS.START_EXISTING_SERVER, { serverId, downloadBeforeStart: false }),
    failed: 'serverControl.startFailed',
  },
  cancel: {
    ask: (serverId) => host().ipc.invoke(IPC_CHANNELS.CANCEL_SERVER_START, { serverId }),
    failed: 'serverControl.cancelFailed',
  },
  stop: {
    ask: (serverId) => host().ipc.invoke(IPC_CHANNELS.STOP_EXISTING_SERVER, { serverId }),
    failed: 'serverControl.stopFailed',
  },
  restart: {
    ask: (serverId) => host().ipc.invoke(IPC_CHANNELS.RESTART_EXISTING_SERVER, { serverId }),
    failed: 'serverControl.restartFailed',
  },
  restartWithoutMods: {
    ask: (serverId) =>
      host().ipc.invoke(IPC_CHANNELS.RESTART_EXISTING_SERVER, { serverId, withoutMissingMods: true }),
    failed: 'serverControl.restartFailed',
  },
  kill: {
    ask: (serverId) => host().ipc.invoke(IPC_CHANNELS.STOP_EXISTING_SERVER, { serverId, force: true }),
    failed: 'serverControl.killFailed',
  },
} as const satisfies Readonly<
  Record<ServerControl, { readonly ask: (serverId: string) => Promise<PlainResult>; readonly failed: string }>
>;

/** The requested action of each server, until its status shows that the host has begun it. */
const usePendingControls = create<ReadonlyMap<string, ServerControl>>()(() => new Map());

export const usePendingControl = (serverId: string): ServerControl | undefined =>
  usePendingControls((pending) => pending.get(serverId));

/** Whether the user has just asked for the end of the server's run. */
export const isAskedToStop = (serverId: string): boolean =>
  ['cancel', 'stop', 'restart', 'restartWithoutMods', 'kill'].includes(
    usePendingControls.getState().get(serverId) ?? '',
  );

/** The latest request for each server. */
const latest = new Map<string, symbol>();

const nameOf = (serverId: string): string | undefined =>
  useServerListStore.getState().servers.find(({ id }) => id === serverId)?.name;

/** The server is running, but the user should know about a problem. */
function warn(serverId: string, failure: Failure): void {
  toast.warning(nameOf(serverId), { description: failureText({ failure }), duration: READING_MS });
}

const statusOf = (serverId: string): ServerStatus =>
  useServerStatusStore.getState().statuses.get(serverId)?.status ?? 'offline';

const endedAt = (serverId: string): number | undefined =>
  useServerStatusStore.getState().statuses.get(serverId)?.lastEnd?.at;

/**
 * Shows the requested action at once. The returned function removes it, unless another request has replaced
 * it.
 */
function showPending(serverId: string, control: ServerControl): () => void {
  usePendingControls.setState(new Map(usePendingControls.getState()).set(serverId, control), true);
  const before = statusOf(serverId);
  const end = () => {
    unsubscribe();
    const pending = new Map(usePendingControls.getState());
    if (pending.get(serverId) === control && pending.delete(serverId))
      usePendingControls.setState(pending, true);
  };
  const unsubscribe = useServerStatusStore.subscribe(() => {
    if (statusOf(serverId) !== before) end();
  });
  return end;
}

/** The id of the toast with the latest failure, by server. */
const failureNotices = new Map<string, string>();

const MODS_MISSING: readonly Failure['code'][] = [
  'requiredModsMissing',
  'requiredModsUnknown',
  'contentModNeeded',
];

/** The button that solves a failed start, if there is one. A server that refuses a restart is still running. */
function retryActionFor(failure: Failure, isRunning: boolean) {
  if (MODS_MISSING.includes(failure.code)) {
    const control = isRunning ? 'restartWithoutMods' : 'startWithoutMods';
    return { label: t('javaSecurity.startAnyway'), control } as const;
  }
  if (failure.code !== 'javaDoesNotFit') return undefined;
  const label = t('serverControl.startWithJava', { version: failure.values.needed });
  return { label, control: 'startWithFittingJava' } as const;
}

/**
 * Asks the host to start, stop or otherwise control a server. The server's status shows the progress; a
 * failure is shown in a toast, with a link to the console unless that is open. Resolves with true on success.
 */
export async function controlServer(
  serverId: string,
  control: ServerControl,
  openConsole?: () => void,
): Promise<boolean> {
  if (control !== 'cancel' && requiresAgreement(() => void controlServer(serverId, control, openConsole))) {
    return false;
  }
  if (usePendingControls.getState().get(serverId) === control) return false;
  const request = Symbol();
  latest.set(serverId, request);
  if (control === 'restart' || control === 'restartWithoutMods') {
    toast(t('serverControl.restarting'), { description: t('serverControl.restartingDesc') });
  }
  if (control === 'kill') {
    // In red, because the game ends without saving.
    toast.error(t('serverControl.killing'), { description: t('serverControl.killingDesc') });
  }

  // Each toast needs its own id: one that is just closing would remove a new toast with the same id.
  const earlierNotice = failureNotices.get(serverId);
  if (earlierNotice) toast.dismiss(earlierNotice);
  const endPending = showPending(serverId, control);
  const endedBefore = endedAt(serverId);
  const { ask, failed } = CONTROLS[control];
  const asked: Promise<StartResult> = ask(serverId);
  const problem = await asked.then(
    (answer) => {
      if (!answer.success) return answer;
      for (const failure of answer.warnings ?? []) warn(serverId, failure);
      return undefined;
    },
    (error: unknown) => error,
  );
  endPending();
  if (!problem) return true;
  // A start that the user has cancelled is not a failure.
  if (latest.get(serverId) !== request) return false;
  if (failureIn(problem).code === 'unsentPlay') {
    const start = (world: 'cloud' | 'local') =>
      void controlServer(serverId, world === 'cloud' ? 'startFromCloud' : 'startFromLocal', openConsole);
    askAboutUnsentPlay({ serverId, start });
    return false;
  }
  const isConsoleShown = useUIStateStore.getState().activeDashboardTab === 'console';
  const retryAction = retryActionFor(failureIn(problem), statusOf(serverId) === 'online');
  if (!retryAction && endedAt(serverId) !== endedBefore && isFailureOnScreen(serverId)) return false;
  const startOtherwise = retryAction && {
    label: retryAction.label,
    onClick: () => void controlServer(serverId, retryAction.control, openConsole),
  };
  const consoleAction = openConsole &&
    !isConsoleShown && { label: t('dashboard:sidebar.console'), onClick: openConsole };
  // Several servers may be starting at the same time.
  const id = `control-failed ${serverId} ${performance.now()}`;
  failureNotices.set(serverId, id);
  toastFailure([t(failed), nameOf(serverId)].filter(Boolean).join(': '), problem, {
    id,
    action: startOtherwise ?? (consoleAction || undefined),
    duration: retryAction ? Number.POSITIVE_INFINITY : READING_MS,
    classNames: retryAction ? BUTTON_BELOW : undefined,
  });
  return false;
}

const DOUBLE_CLICK_MS = 500;

/** When the main button of each server was last pressed. */
const mainButtonPressedAt = new Map<string, number>();

/**
 * The main button changes its action, for example from "Start" to "Cancel". The second click of a double click, or a
 * held key, must not trigger the new one.
 */
export function pressMainButton(serverId: string, control: ServerControl, openConsole: () => void): void {
  const now = performance.now();
  const before = mainButtonPressedAt.get(serverId) ?? Number.NEGATIVE_INFINITY;
  mainButtonPressedAt.set(serverId, now);
  if (now - before >= DOUBLE_CLICK_MS) void controlServer(serverId, control, openConsole);
}
