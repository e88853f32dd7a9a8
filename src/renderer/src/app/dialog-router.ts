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

/** The dialogs opened so far, and whether each is still open. */
export const useRoutedDialogs = create<{ readonly dialogs: ReadonlyMap<RoutedDialog, RoutedState> }>()(
  () => ({ dialogs: new Map() }),
);

const change = (name: RoutedDialog, state: RoutedState): void =>
  useRoutedDialogs.setState(({ dialogs }) => ({ dialogs: new Map(dialogs).set(name, state) }));

const stateOf = (name: RoutedDialog): RoutedState | undefined =>
  useRoutedDialogs.getState().dialogs.get(name);

const account = () => selectAccount(useSupabaseCacheStore.getState());

/** Without an account, the user gets the login dialog instead of the account dialog. */
function dialogToOpen(name: RoutedDialog): RoutedDialog {
  if ((name === 'my-account' || name === 'link-server') && !account()) return 'login';
  // Screens also ask for the login dialog when only the profile is missing. The account dialog then says why.
  const isProfileMissing = account() && !selectUser(useSupabaseCacheStore.getState());
  return name === 'login' && isProfileMissing ? 'my-account' : name;
}

/** The action that continues after the user has signed in. */
let pendingAction: (() => void) | undefined;

function show(request: DialogRequest | undefined): void {
  if (!request) return;
  if (request.dialog === 'keyboard-shortcuts') {
    useShortcutsStore.getState().setReferenceModalOpen(true);
    return;
  }
  const name = dialogToOpen(request.dialog);
  const next = request.dialog === 'link-server' ? () => show(request) : request.afterSignIn;
  if (next) pendingAction = name === 'login' ? next : undefined;
  change(name, { ...(name === request.dialog && request.inputs), open: true });
}

function hide(name: RoutedDialog): void {
  const state = stateOf(name);
  if (!state?.open) return;
  if (name === 'login' && !account()) pendingAction = undefined;
  change(name, { ...state, open: false });
}

export function closeDialog(name: RoutedDialog): void {
  if (!stateOf(name)?.open) return;
  if (location.hash && hasAddress(name)) clearAddress();
  hide(name);
}

/**
 * These dialogs close when another address opens one. Help and settings stay, since the user may still need
 * them.
 */
const CLOSED_BY_NEXT_ADDRESS = ['my-account', 'login', 'whats-new', 'diagnostics'] as const;

/**
 * Clears the address, so that the same one can be opened again. Setting `location.hash` instead would fire a late
 * event, which would close a dialog that has opened in the meantime.
 */
function clearAddress(): void {
  history.replaceState(history.state, '', location.pathname + location.search);
  CLOSED_BY_NEXT_ADDRESS.forEach(hide);
}

function openDialogAtAddress(): void {
  CLOSED_BY_NEXT_ADDRESS.forEach(hide);
  const dialog = dialogAtAddress(location.hash);
  if (dialog) show({ dialog });
}

function listen(type: string, take: (detail: unknown) => void): () => void {
  const listener = (event: Event) => take(event instanceof CustomEvent ? event.detail : undefined);
  addEventListener(type, listener);
  return () => removeEventListener(type, listener);
}

/** Opens the dialogs that the window's address and the screens ask for. The returned function stops that. */
export function followDialogRequests(): () => void {
  const ends = [
    listen('hashchange', openDialogAtAddress),
    listen(OPEN_DIALOG, (detail) => show(dialogRequestIn(detail))),
    listen(OPEN_SHARE_SERVER_LATEST_LOG, (detail) => show(latestLogRequestIn(detail))),
    listen(OPEN_MULTIHOST_LINK_SERVER, () => show({ dialog: 'link-server' })),
    host().ipc.on('SHOW_CLOSE_BEHAVIOR_DIALOG', () => openDialog('close-behavior')),
    host().ipc.on('ASK_FOR_PATH', (inputs) => show({ dialog: 'typed-path', inputs })),
    host().ipc.on(IPC_CHANNELS.AUTH_SIGNED_IN, () => {
      const next = pendingAction;
      pendingAction = undefined;
      next?.();
    }),
    // The same address can lead to another dialog after signing in or out.
    useSupabaseCacheStore.subscribe((now, before) => {
      if (!location.hash || selectAccount(now)?.id === selectAccount(before)?.id) return;
      if (selectAccount(now) && dialogAtAddress(location.hash) === 'login') closeDialog('login');
      else openDialogAtAddress();
    }),
  ];
  if (location.hash) openDialogAtAddress();
  return () => {
    for (const end of ends) end();
  };
}
