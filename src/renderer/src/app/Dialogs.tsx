import { type ComponentType, Suspense, useEffect, useState } from 'react';
import { type DialogName, onOpenDialog, openDialog } from '../lib/dialog-events';
import { host } from '../lib/host';
import { loadLater } from '../lib/load-later';
import { selectAccount, selectUser, useSupabaseCacheStore } from '../stores/useSupabaseCacheStore';

interface DialogProps {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

const DIALOGS: Readonly<Record<DialogName, ComponentType<DialogProps>>> = {
  settings: loadLater(async () => (await import('../components/app/settings/SettingsDialog')).SettingsDialog),
  'close-behavior': loadLater(
    async () => (await import('../components/app/CloseBehaviorDialog')).CloseBehaviorDialog,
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
    return ({ open, onOpenChange }: DialogProps) => (
      <MultihostLinkServerFlow selectOpen={open} onSelectOpenChange={onOpenChange} />
    );
  }),
  'whats-new': loadLater(
    async () => (await import('../components/app/whats-new/WhatsNewModal')).WhatsNewModal,
  ),
  'who-plays': loadLater(
    async () => (await import('../components/game/MinecraftSigninPrompt')).MinecraftSigninPrompt,
  ),
};

/** Whoever has no account to look at gets the way to one. */
function openable(name: DialogName): DialogName {
  const state = useSupabaseCacheStore.getState();
  const account = selectAccount(state);
  if ((name === 'my-account' || name === 'link-server') && !account) return 'login';
  // Signed in, but out of reach: there is nobody to sign in with either.
  return name === 'login' && account && !selectUser(state) ? 'my-account' : name;
}

/** Stands above the screens: a change of the screen closes no dialog and loses nothing that was typed in it. */
export function Dialogs() {
  /** Those that were opened so far, and whether they still are. */
  const [dialogs, setDialogs] = useState<ReadonlyMap<DialogName, boolean>>(new Map());
  const change = (name: DialogName, open: boolean) => setDialogs((before) => new Map(before).set(name, open));
  useEffect(
    () => onOpenDialog((name) => setDialogs((before) => new Map(before).set(openable(name), true))),
    [],
  );
  useEffect(() => host().ipc.on('SHOW_CLOSE_BEHAVIOR_DIALOG', () => openDialog('close-behavior')), []);

  return [...dialogs].map(([name, open]) => {
    const Dialog = DIALOGS[name];
    return (
      <Suspense key={name}>
        <Dialog open={open} onOpenChange={(open) => change(name, open)} />
      </Suspense>
    );
  });
}
