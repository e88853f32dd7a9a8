import type { ShareServerLogOptions, UploadAppLogsOptions } from '#shared/types/contract/servers/logs';

/** The dialogs that any screen can open by name. */
export const DIALOG_NAMES = [
  'settings',
  'close-behavior',
  'unfinished-servers',
  'edit-server',
  'playit-ping',
  'login',
  'my-account',
  'unsent-play', // asks which copy of a shared world to continue
  'client-launch',
  'minecraft-sign-in',
  'help',
  'diagnostics',
  'upload-app-logs',
  'whats-new',
  'keyboard-shortcuts',
] as const;
export type DialogName = (typeof DIALOG_NAMES)[number];

export const ACCOUNT_TABS = ['profile', 'notifications', 'servers'] as const;
export type AccountTab = (typeof ACCOUNT_TABS)[number];

/** Which logs to offer for upload besides the application's own. */
export interface LogUploadRequest extends Pick<UploadAppLogsOptions, 'serverId' | 'extraLogs'> {
  readonly dialog: 'upload-app-logs';
}

/** Opens the account dialog. Without an account, the login dialog opens, and `afterSignIn` runs after the sign-in. */
interface AccountRequest {
  readonly dialog: 'my-account';
  readonly afterSignIn: () => void;
}

interface LatestLogRequest {
  readonly serverId: string;
  readonly shareOptions?: ShareServerLogOptions;
}

export const OPEN_DIALOG = 'OPEN_DIALOG';
export const OPEN_SHARE_SERVER_LATEST_LOG = 'OPEN_SHARE_SERVER_LATEST_LOG';
export const OPEN_MULTIHOST_LINK_SERVER = 'OPEN_MULTIHOST_LINK_SERVER';

const sendEvent = (event: string, detail?: unknown): void => {
  dispatchEvent(new CustomEvent(event, { detail }));
};

export const openDialog = (
  dialog: DialogName | `my-account:${AccountTab}` | LogUploadRequest | AccountRequest,
): void => sendEvent(OPEN_DIALOG, dialog);

/** Offers to share the server's log since its last start. */
export const openLatestLogShare = (request: LatestLogRequest): void =>
  sendEvent(OPEN_SHARE_SERVER_LATEST_LOG, request);

/** Lets the user choose a server that a group will host in turns. */
export const openServerLinking = (): void => sendEvent(OPEN_MULTIHOST_LINK_SERVER);
