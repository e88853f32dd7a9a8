/*
 * Maps each routed dialog to a component that is loaded on demand, and renders the ones recorded
 * in the router's store. A request adds or updates an entry there, which is rendered here with its
 * inputs, and closing goes back through `closeDialog`. That marks the entry as closed but keeps
 * it, so the dialog stays in the tree with `open` set to false. Each dialog has its own boundary,
 * whose failure handler closes just that dialog.
 */
import { type ComponentType, Suspense, useEffect } from 'react';
import { DialogBoundary } from '../components/app/DialogBoundary';
import { loadLater } from '../lib/load-later';
import { quitApplication } from '../lib/quit-application';
import { navigateWithDashboardLeaveGuard } from '../stores/useUIStateStore';
import type { DialogInputs, RoutedDialog } from './dialog-requests';
import { closeDialog, followDialogRequests, useRoutedDialogs } from './dialog-router';

/**
 * Every dialog receives whatever inputs its request stored. They are all optional, so a dialog has
 * to cope with their absence.
 */
interface DialogProps extends DialogInputs {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/**
 * The `Record` type makes a missing dialog a type error when a name is added to `RoutedDialog`.
 * The components are created once at module level, because creating them during a render would
 * give React a new type each time and lose the dialog's state.
 */
const DIALOGS: Readonly<Record<RoutedDialog, ComponentType<DialogProps>>> = {
  settings: loadLater(async () => (await import('../components/app/settings/SettingsDialog')).SettingsDialog),
  'close-behavior': loadLater(
    async () => (await import('../components/app/CloseBehaviorDialog')).CloseBehaviorDialog,
  ),
  'unfinished-servers': loadLater(
    async () =>
      (await import('../components/servers/creation/UnfinishedServersDialog')).UnfinishedServersDialog,
  ),
  'edit-server': loadLater(
    async () => (await import('../components/servers/edit/EditServerModal')).EditServerModal,
  ),
  'playit-ping': loadLater(
    async () => (await import('../components/network/latency/PlayitPingModal')).PlayitPingModal,
  ),
  login: loadLater(async () => (await import('../components/online/account/LoginDialog')).LoginDialog),
  'my-account': loadLater(
    async () => (await import('../components/online/account/UserAccountDialog')).UserAccountDialog,
  ),
  'unsent-play': loadLater(
    async () =>
      (await import('../components/online/shared-world/ServerHashConflictDialog')).ServerHashConflictDialog,
  ),
  'client-launch': loadLater(
    async () => (await import('../components/game/ClientLaunchDialog')).ClientLaunchDialog,
  ),
  help: loadLater(async () => (await import('../components/app/help/HelpDialog')).HelpDialog),
  diagnostics: loadLater(
    async () => (await import('../components/app/diagnostics/SystemDiagnosticsModal')).SystemDiagnosticsModal,
  ),
  'upload-app-logs': loadLater(
    async () => (await import('../components/app/logs/UploadAppLogsDialog')).UploadAppLogsDialog,
  ),
  'link-server': loadLater(async () => {
    const { MultihostLinkServerFlow } = await import('../components/online/account/MultihostLinkServerFlow');
    // This flow names its properties differently, so a small wrapper translates them.
    return ({ open, onOpenChange }: DialogProps) => (
      <MultihostLinkServerFlow selectOpen={open} onSelectOpenChange={onOpenChange} />
    );
  }),
  'share-latest-log': loadLater(async () => {
    const { ShareLogDialog } = await import('../components/servers/dashboard/console/ShareLogDialog');
    // `serverId` is optional in the shared inputs, hence the default. `latestLogRequestIn` already
    // refuses a request without a usable id.
    return ({ open, onOpenChange, serverId = '', shareOptions }: DialogProps) => (
      <ShareLogDialog
        serverId={serverId}
        file={{ name: 'latest.log', category: 'log' }}
        shareOptions={shareOptions}
        open={open}
        onClose={() => onOpenChange(false)}
      />
    );
  }),
  'typed-path': loadLater(async () => (await import('../components/app/TypedPathDialog')).TypedPathDialog),
  'whats-new': loadLater(
    async () => (await import('../components/app/whats-new/WhatsNewModal')).WhatsNewModal,
  ),
  'minecraft-sign-in': loadLater(
    async () => (await import('../components/game/MinecraftSigninPrompt')).MinecraftSigninPrompt,
  ),
};

/** These dialogs ask about closing the application, which must also work when they fail. */
const CLOSING_QUESTIONS: readonly RoutedDialog[] = ['close-behavior', 'unfinished-servers'];

/**
 * Closes the dialog first, so that the store no longer holds it as open. A closing question that
 * cannot be shown then counts as a yes, though quitting still passes the leave guard.
 */
function onDialogFailure(name: RoutedDialog): void {
  closeDialog(name);
  if (CLOSING_QUESTIONS.includes(name)) void navigateWithDashboardLeaveGuard(quitApplication);
}

/** Rendered above the screens, so that changing the screen neither closes a dialog nor loses its input. */
export function Dialogs() {
  const dialogs = useRoutedDialogs((state) => state.dialogs);
  // The function returned by `followDialogRequests` serves as the effect's cleanup. The empty list
  // keeps one set of listeners for as long as this component is mounted.
  useEffect(followDialogRequests, []);
  // A map keeps the position of an existing key, so reopening a dialog does not reorder the list.
  // There is one entry per name, so a second request replaces the inputs instead of adding another
  // dialog.
  return [...dialogs].map(([name, { open, ...inputs }]) => {
    const Dialog = DIALOGS[name];
    return (
      <DialogBoundary key={name} retryOn={open} onFailure={() => onDialogFailure(name)}>
        <Suspense>
          <Dialog {...inputs} open={open} onOpenChange={(open) => !open && closeDialog(name)} />
        </Suspense>
      </DialogBoundary>
    );
  });
}
