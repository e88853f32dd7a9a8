import { create } from 'zustand';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import {
  OPEN_DIALOG,
  OPEN_MULTIHOST_LINK_SERVER,
  OPEN_SHARE_SERVER_LATEST_LOG,
  openDialog,
} from '../lib/dialog-events';
import { host } from '../lib/host';
import { useShortcutsStore } from '../stores/useShortcutsStore';
import { selectAccount, selectUser, useSupabaseCacheStore } from '../stores/useSupabaseCacheStore';
import {
  type DialogInputs,
  type DialogRequest,
  dialogAtAddress,
  dialogRequestIn,
  hasAddress,
  latestLogRequestIn,
  type RoutedDialog,
} from './dialog-requests';

interface RoutedState extends DialogInputs {
  readonly open: boolean;
}

/** Those that were opened so far, and whether they still are. */
export const useRoutedDialogs = create<{ readonly dialogs: ReadonlyMap<RoutedDialog, RoutedState> }>()(
  () => ({ dialogs: new Map() }),
);

const change = (name: RoutedDialog, state: RoutedState): void =>
  useRoutedDialogs.setState(({ dialogs }) => ({ dialogs: new Map(dialogs).set(name, state) }));

const stateOf = (name: RoutedDialog): RoutedState | undefined =>
  useRoutedDialogs.getState().dialogs.get(name);

const account = () => selectAccount(useSupabaseCacheStore.getState());

/** Whoever has no account to look at gets the way to one. */
function openable(name: RoutedDialog): RoutedDialog {
  if ((name === 'my-account' || name === 'link-server') && !account()) return 'login';
  // Signed in, but out of reach: there is nobody to sign in with either.
  const isOutOfReach = account() && !selectUser(useSupabaseCacheStore.getState());
  return name === 'login' && isOutOfReach ? 'my-account' : name;
}

/** What somebody wanted to do who is signing in for it. */
let awaited: (() => void) | undefined;

function show(request: DialogRequest | undefined): void {
  if (!request) return;
  if (request.dialog === 'keyboard-shortcuts') {
    useShortcutsStore.getState().setReferenceModalOpen(true);
    return;
  }
  const name = openable(request.dialog);
  const next = request.dialog === 'link-server' ? () => show(request) : request.afterSignIn;
  if (next) awaited = name === 'login' ? next : undefined;
  change(name, { ...(name === request.dialog && request.inputs), open: true });
}

function hide(name: RoutedDialog): void {
  const state = stateOf(name);
  if (!state?.open) return;
  if (name === 'login' && !account()) awaited = undefined;
  change(name, { ...state, open: false });
}

export function closeDialog(name: RoutedDialog): void {
  if (!stateOf(name)?.open) return;
  if (location.hash && hasAddress(name)) leaveAddress();
  hide(name);
}

/** What an address has opened gives way to the next one. Help and settings stay: they may be half read or half done. */
const GIVES_WAY = ['my-account', 'login', 'whats-new', 'diagnostics'] as const;

/**
 * Else the same address could not be opened again. Nothing is told of this change: the event would come late, and close
 * what the closed dialog has led to.
 */
function leaveAddress(): void {
  history.replaceState(history.state, '', location.pathname + location.search);
  GIVES_WAY.forEach(hide);
}

function followAddress(): void {
  GIVES_WAY.forEach(hide);
  const dialog = dialogAtAddress(location.hash);
  if (dialog) show({ dialog });
}

function listen(type: string, take: (detail: unknown) => void): () => void {
  const listener = (event: Event) => take(event instanceof CustomEvent ? event.detail : undefined);
  addEventListener(type, listener);
  return () => removeEventListener(type, listener);
}

/** Opens what the address of the window and the screens ask for. The returned function ends it. */
export function followDialogRequests(): () => void {
  const ends = [
    listen('hashchange', followAddress),
    listen(OPEN_DIALOG, (detail) => show(dialogRequestIn(detail))),
    listen(OPEN_SHARE_SERVER_LATEST_LOG, (detail) => show(latestLogRequestIn(detail))),
    listen(OPEN_MULTIHOST_LINK_SERVER, () => show({ dialog: 'link-server' })),
    host().ipc.on('SHOW_CLOSE_BEHAVIOR_DIALOG', () => openDialog('close-behavior')),
    host().ipc.on(IPC_CHANNELS.AUTH_SIGNED_IN, () => {
      const next = awaited;
      awaited = undefined;
      next?.();
    }),
    // An address can mean another dialog to somebody who has signed in or out.
    useSupabaseCacheStore.subscribe((now, before) => {
      if (location.hash && selectAccount(now)?.id !== selectAccount(before)?.id) followAddress();
    }),
  ];
  if (location.hash) followAddress();
  return () => {
    for (const end of ends) end();
  };
}
