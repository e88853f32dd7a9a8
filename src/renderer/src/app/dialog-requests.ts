import type { ShareServerLogOptions } from '#shared/types/contract/servers/logs';
import { ACCOUNT_TABS, type AccountTab, DIALOG_NAMES, type DialogName } from '../lib/dialog-events';

/** Those that have an event of their own are not opened by name; the list of shortcuts has a state of its own. */
export type RoutedDialog = Exclude<DialogName, 'keyboard-shortcuts'> | 'share-latest-log' | 'link-server';

/** What a dialog is opened with. */
export interface DialogInputs {
  readonly tab?: AccountTab;
  readonly serverId?: string;
  readonly extraLogs?: Readonly<Record<string, string>>;
  readonly shareOptions?: ShareServerLogOptions;
}

export interface DialogRequest {
  readonly dialog: RoutedDialog | 'keyboard-shortcuts';
  readonly inputs?: DialogInputs;
  readonly afterSignIn?: () => void;
}

/** An address only shows something: nothing that it opens acts before the user has pressed a button. */
const ADDRESSES: ReadonlyMap<string, DialogName> = new Map([
  ['#user-dashboard', 'my-account'],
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

const ACCOUNT = 'my-account:';

function requestByName(name: string): DialogRequest | undefined {
  if (name.startsWith(ACCOUNT)) {
    const wanted = name.split(':')[1];
    return { dialog: 'my-account', inputs: { tab: ACCOUNT_TABS.find((tab) => tab === wanted) } };
  }
  if (name === 'user-dashboard') return { dialog: 'my-account' };
  const dialog = DIALOG_NAMES.find((known) => known === name);
  return dialog && { dialog };
}

/** What somebody asks for by a name, or by a record with a name and what the dialog is to be opened with. */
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
