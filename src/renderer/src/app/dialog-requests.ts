import type { ShareServerLogOptions } from '#shared/types/contract/servers/logs';
import { ACCOUNT_TABS, type AccountTab, DIALOG_NAMES, type DialogName } from '../lib/dialog-events';

/** Dialogs that are opened by name. The list of shortcuts has its own state. */
export type RoutedDialog =
  Exclude<DialogName, 'keyboard-shortcuts'> | 'share-latest-log' | 'link-server' | 'typed-path';

/** The data that a dialog opens with. */
export interface DialogInputs {
  readonly tab?: AccountTab;
  readonly serverId?: string;
  readonly extraLogs?: Readonly<Record<string, string>>;
  readonly shareOptions?: ShareServerLogOptions;
  readonly title?: string;
}

export interface DialogRequest {
  readonly dialog: RoutedDialog | 'keyboard-shortcuts';
  readonly inputs?: DialogInputs;
  readonly afterSignIn?: () => void;
}

/**
 * The dialogs that open at a fragment of the window's address, such as `#help`. None of them acts before the user
 * presses a button.
 */
const ADDRESSES: ReadonlyMap<string, DialogName> = new Map([
  ['#user-dashboard', 'my-account'], // another name of that dialog, also used by banners
  ['#my-account', 'my-account'],
  ['#help', 'help'],
  ['#whats-new', 'whats-new'],
  ['#diagnostics', 'diagnostics'],
  ['#login', 'login'],
  ['#settings', 'settings'],
]);

export const dialogAtAddress = (hash: string): DialogName | undefined => ADDRESSES.get(hash);

export const hasAddress = (dialog: RoutedDialog): boolean =>
  [...ADDRESSES.values()].some((name) => name === dialog);

const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null;

const textIn = (value: unknown): string | undefined =>
  typeof value === 'string' && value !== '' ? value : undefined;

const ACCOUNT_TAB_PREFIX = 'my-account:';

function requestByName(name: string): DialogRequest | undefined {
  if (name.startsWith(ACCOUNT_TAB_PREFIX)) {
    const tabName = name.split(':')[1];
    return { dialog: 'my-account', inputs: { tab: ACCOUNT_TABS.find((tab) => tab === tabName) } };
  }
  if (name === 'user-dashboard') return { dialog: 'my-account' };
  const dialog = DIALOG_NAMES.find((dialogName) => dialogName === name);
  return dialog && { dialog };
}

/** Reads a dialog request from an event: a name, or a record with a name and the dialog's data. */
export function dialogRequestIn(detail: unknown): DialogRequest | undefined {
  if (typeof detail === 'string') return requestByName(detail);
  if (!isRecord(detail) || typeof detail.dialog !== 'string') return undefined;
  const request = requestByName(detail.dialog);
  const { afterSignIn } = detail;
  if (request && typeof afterSignIn === 'function') return { ...request, afterSignIn: () => afterSignIn() };
  if (request?.dialog !== 'upload-app-logs') return request;
  const extraLogs = isRecord(detail.extraLogs) ? (detail.extraLogs as DialogInputs['extraLogs']) : undefined;
  return { ...request, inputs: { serverId: textIn(detail.serverId), extraLogs } };
}

export function latestLogRequestIn(detail: unknown): DialogRequest | undefined {
  const { serverId, shareOptions } = isRecord(detail) ? detail : {};
  if (!textIn(serverId)) return undefined;
  return {
    dialog: 'share-latest-log',
    inputs: {
      serverId: textIn(serverId),
      shareOptions: isRecord(shareOptions) ? shareOptions : undefined,
    },
  };
}
