import { toast } from 'sonner';
import { create } from 'zustand';
import type {
  ClientLaunchEvents,
  ClientLaunchOptions,
  ClientLaunchResult,
  LaunchRefusal,
} from '#shared/types/contract/game/launch';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { openDialog } from '../../lib/dialog-events';
import { failureText, toastFailure } from '../../lib/failure-text';
import { host } from '../../lib/host';
import { t } from '../../locales/i18n';
import { failureIn } from '../../locales/useHostTexts';
import { askForMinecraftAccount } from './account-question';
import { selectActiveAccount, useMinecraftAccountsStore } from './minecraft-accounts';
import { nextPackProgress, type PackProgress } from './pack-progress';

type Event<Name extends keyof ClientLaunchEvents> = ClientLaunchEvents[Name][0];

/** How long the dialog stays open after the start, while the game opens its own window. */
const POST_LAUNCH_DIALOG_MS = 10_000;
const AFTER_END_MS = 1500;
const MAX_LINES = 500;

export type NotWhitelisted = Extract<LaunchRefusal, { readonly notWhitelisted: true }>;

interface LaunchLine extends Event<'CLIENT_LAUNCH_LOG'> {
  readonly id: number;
}

interface ClientLaunch {
  /** Whether the dialog is open. Its content stays during the closing animation. */
  readonly isOpen: boolean;
  /**
   * `fetching`: only the game itself is still downloading. `ended`: the player closed the game. `crashed`:
   * the game ended by itself.
   */
  readonly phase: 'preparing' | 'fetching' | 'running' | 'ended' | 'crashed' | 'refused';
  readonly lines: readonly LaunchLine[];
  readonly pack?: PackProgress;
  /** The options of the latest launch; undefined if the page was reloaded since. */
  readonly options?: ClientLaunchOptions;
  readonly refusal?: LaunchRefusal;
  readonly isCancelling: boolean;
}

const NONE: ClientLaunch = { isOpen: false, phase: 'preparing', lines: [], isCancelling: false };

/**
 * The state of the launch, from the click on Join to the game's own window. Only one game launches at a time.
 */
export const useClientLaunch = create<ClientLaunch>()(() => NONE);

/** The pending launch request. Its answer is more precise than the events, which are ignored until then. */
let request: symbol | undefined;
/** The user ended the game here and needs no message about it. */
let isEndWanted = false;
let closing: ReturnType<typeof setTimeout> | undefined;

export function closeLaunch(): void {
  clearTimeout(closing);
  useClientLaunch.setState({ isOpen: false, isCancelling: false });
}

function closeAfter(milliseconds: number, then?: () => void): void {
  clearTimeout(closing);
  closing = setTimeout(() => {
    closeLaunch();
    then?.();
  }, milliseconds);
}

function begin(options?: ClientLaunchOptions): void {
  clearTimeout(closing);
  isEndWanted = false;
  useClientLaunch.setState({ ...NONE, isOpen: true, options }, true);
  openDialog('client-launch');
}

const SIGNED_OUT_CODES: readonly string[] = [
  'noActiveMinecraftAccount',
  'minecraftSignedOut',
  'minecraftSignInMissing',
  'secretStoreClosed',
];

async function ask(options: ClientLaunchOptions): Promise<ClientLaunchResult> {
  try {
    return await host().ipc.invoke(IPC_CHANNELS.LAUNCH_CLIENT, options);
  } catch (error) {
    return { success: false, message: failureText(error), failure: failureIn(error) };
  }
}

const isSameServer = (one: ClientLaunchOptions, other: ClientLaunchOptions | undefined): boolean =>
  one.serverId === other?.serverId &&
  one.supabaseServerId === other?.supabaseServerId &&
  one.serverName === other?.serverName;

/**
 * Starts the game. The dialog shows the progress or the reason of a failure. Resolves with true when the game
 * runs. A second click on the same button does nothing.
 */
export async function launch(options: ClientLaunchOptions): Promise<boolean> {
  if (request && isSameServer(options, useClientLaunch.getState().options)) return false;
  const own = Symbol();
  request = own;
  begin(options);
  const answer = await ask(options);
  if (request !== own) return false;
  request = undefined;
  if (answer.success) {
    const { serverId, launchOrigin } = options;
    if (serverId && launchOrigin !== 'own_server') {
      host()
        .ipc.invoke(IPC_CHANNELS.RECENTLY_JOINED_MOVE_TO_FRONT, { serverId })
        .catch((error) => console.error('[Window] Could not store a recently joined server:', error));
    }
    return true;
  }
  if ('cancelled' in answer) closeLaunch();
  else if ('failure' in answer && SIGNED_OUT_CODES.includes(answer.failure?.code ?? '')) {
    closeLaunch();
    askForMinecraftAccount({ options, signedOut: failureIn(answer) });
  } else useClientLaunch.setState({ phase: 'refused', refusal: answer });
  return false;
}

/**
 * The action of every Join button. A player without an account first chooses to sign in or to play as a
 * guest.
 */
export async function joinServer(options: ClientLaunchOptions): Promise<boolean> {
  if (selectActiveAccount(useMinecraftAccountsStore.getState())) {
    return launch({ ...options, ...launchSuccessToastFields(options) });
  }
  askForMinecraftAccount({ options });
  return false;
}

/** The notice that follows the dialog when the game runs. */
export const launchSuccessToastFields = ({ serverName: name = '' }: ClientLaunchOptions) => ({
  launchSuccessToast: {
    title: t('joining.running'),
    description: t('dashboard:publicServers.joining', { name }),
  },
});

export async function cancelLaunch(): Promise<void> {
  clearTimeout(closing); // its notice would say that the game runs
  isEndWanted = true;
  useClientLaunch.setState({ isCancelling: true });
  try {
    await host().ipc.invoke(IPC_CHANNELS.CLIENT_LAUNCH_CANCEL);
    request = undefined;
    // Only a running game still reports its end. An earlier game may go on, and its crash must be shown.
    if (useClientLaunch.getState().phase !== 'running') isEndWanted = false;
    closeLaunch();
  } catch (problem) {
    isEndWanted = false;
    useClientLaunch.setState({ isCancelling: false });
    toastFailure(t('joining.cancelFailed'), problem);
  }
}

let lineCount = 0;

function onLog(line: Event<'CLIENT_LAUNCH_LOG'>): void {
  lineCount++;
  const { phrase } = line;
  useClientLaunch.setState(({ lines, pack, phase }) => {
    const kept = lines.at(-1)?.isTransient ? lines.slice(0, -1) : lines;
    return {
      lines: [...kept, { ...line, id: lineCount }].slice(-MAX_LINES),
      pack: phrase ? nextPackProgress(pack, phrase) : pack,
      phase: phrase?.code === 'fetchingGame' ? 'fetching' : phase,
    };
  });
}

/** After a reload, the page also receives this event for a game that it did not launch itself. */
function onStarted(): void {
  if (request) useClientLaunch.setState({ lines: [], pack: undefined });
  else begin();
}

function onReady({ launchSuccessToast }: Event<'CLIENT_LAUNCH_READY'>): void {
  if (!useClientLaunch.getState().isOpen) return;
  useClientLaunch.setState({ phase: 'running', pack: undefined });
  closeAfter(POST_LAUNCH_DIALOG_MS, () => {
    const { title, description } = launchSuccessToast ?? {};
    if (title && description) toast(title, { description });
  });
}

function onEnded({ exitCode, cancelled, refusal }: Event<'CLIENT_LAUNCH_ENDED'>): void {
  // A previous game ended while another one is being prepared, or the answer is about to report the failure.
  if (request && useClientLaunch.getState().phase !== 'running') return;
  if (isEndWanted || cancelled) {
    isEndWanted = false;
    closeLaunch();
  } else if (exitCode !== 0) {
    clearTimeout(closing);
    useClientLaunch.setState({ isOpen: true, phase: refusal ? 'refused' : 'crashed', refusal });
    openDialog('client-launch');
  } else if (useClientLaunch.getState().isOpen) {
    useClientLaunch.setState({ phase: 'ended' });
    closeAfter(AFTER_END_MS);
  }
}

/** Subscribes to the host's events about the game, for as long as the window lives. */
export function followClientLaunch(): () => void {
  const { ipc } = host();
  const ends = [
    ipc.on(IPC_CHANNELS.CLIENT_LAUNCH_STARTED, onStarted),
    ipc.on(IPC_CHANNELS.CLIENT_LAUNCH_LOG, onLog),
    ipc.on(IPC_CHANNELS.CLIENT_LAUNCH_READY, onReady),
    ipc.on(IPC_CHANNELS.CLIENT_LAUNCH_ENDED, onEnded),
  ];
  return () => {
    for (const end of ends) end();
  };
}
