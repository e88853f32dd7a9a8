/*
 * Draws a placeholder card for a shared server, with one button to set it up locally and one to
 * dismiss it. A single state value decides which of the two dialogs is open, so they can't be open
 * together. Setting up is tracked in a store shared by id, while leaving is tracked inside this
 * card. Confirming the dismissal sends the leave request to the host.
 */
import { CloudDownload, Plus, X } from 'lucide-react';
import { Suspense, useState } from 'react';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { useBusy } from '../../../hooks/useBusy';
import { attempt } from '../../../lib/attempt';
import { host } from '../../../lib/host';
import { loadLater } from '../../../lib/load-later';
import { useTranslation } from '../../../locales/useTranslation';
import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { ConfirmDialog } from '../../online/shared-world/ConfirmDialog';
import { type PhantomServerRecord, usePhantomServersStore } from '../../online/shared-world/phantom-servers';
import { usernameOf } from '../../online/shared-world/useSharedWorld';
import { Button } from '../../ui/Button';
import { IconButton } from '../../ui/IconButton';

/** Loaded later, because it contains large parts of the wizard. */
const ServerSetupDialog = loadLater(async () => (await import('./ServerSetupDialog')).ServerSetupDialog);

/** A shared server that is not on this computer yet, at the place of its future card. */
export function PhantomServer({ server }: { readonly server: PhantomServerRecord }) {
  const { t } = useTranslation('dashboard');
  const ownerName = useSupabaseCacheStore(({ snapshot }) => usernameOf(server.owner, snapshot));
  // Because this comes from the store, a card that is mounted again still shows a running setup.
  // Meanwhile the add button is loading and the dismiss button is disabled.
  const isSettingUp = usePhantomServersStore(({ settingUpServers }) => settingUpServers.has(server.id));
  // Undefined means that both dialogs are closed.
  const [open, setOpen] = useState<'setup' | 'dismissal'>();
  const { isBusy: isLeaving, during } = useBusy();
  /** Keeps the dialog mounted after its first opening, so that it keeps the user's input. */
  const [wasSetUpOpened, setWasSetUpOpened] = useState(false);
  // Uses `||` rather than `??`, so an empty name also becomes the text for an unknown owner.
  const from = t('phantomServer.from', { owner: ownerName || t('phantomServer.unknown') });
  // Both dialogs use this as onOpenChange. It ignores the argument, so every such call closes;
  // opening happens only through the buttons of the card.
  const close = () => setOpen(undefined);
  // React applies both updates in one render, so the first click mounts the dialog already open.
  // The Suspense boundary has no fallback and shows nothing while the dialog's code loads.
  const openSetUp = () => {
    setWasSetUpOpened(true);
    setOpen('setup');
  };
  /** If the user owns the server, this deletes the shared world for all members. */
  const leave = async () => {
    // The outer call drives isLeaving, the inner one carries the failure text. Nothing here hides
    // the card afterwards: it stays until the parent stops rendering it.
    await during(() =>
      attempt(t('multiHost.toast.failedToLeaveServer'), () =>
        host().ipc.invoke(IPC_CHANNELS.CLOUD_LEAVE_PHANTOM_SERVER, { serverId: server.id }),
      ),
    );
  };
  // Ownership changes only the words of the confirmation. Owners and members send the same
  // request, so the description is where an owner learns that the world goes away for everyone.
  return (
    <article className="flex h-full flex-col rounded-xl border-2 border-dotted border-line-strong">
      <header className="flex gap-3 px-3.5 pt-3.5">
        <span aria-hidden className="grid size-11 shrink-0 place-items-center rounded-lg bg-muted/12">
          <CloudDownload className="size-5" />
        </span>
        <div className="min-w-0 flex-1">
          <h2 title={server.name} className="h-6 truncate text-base/6 font-semibold">
            {server.name}
          </h2>
          <p title={from} className="truncate text-xs text-muted">
            {from}
          </p>
        </div>
        <span aria-hidden className="mt-1 h-4 w-14 rounded-md bg-muted/12" />
      </header>
      <div aria-hidden className="flex flex-1 flex-col gap-2 px-3.5 pt-4">
        <span className="h-3 w-24 rounded-md bg-muted/12" />
        <span className="h-3 w-52 max-w-full rounded-md bg-muted/12" />
      </div>
      <footer className="flex items-center gap-1 p-2">
        <Button variant="soft" loading={isSettingUp} onClick={openSetUp}>
          <Plus aria-hidden />
          {t(isSettingUp ? 'phantomServer.settingUp' : 'phantomServer.addLocally')}
        </Button>
        <span className="ml-auto text-xs text-muted">{server.version}</span>
        <IconButton
          label={t('phantomServer.dismiss')}
          disabled={isSettingUp}
          loading={isLeaving}
          onClick={() => setOpen('dismissal')}
        >
          {!isLeaving && <X aria-hidden />}
        </IconButton>
      </footer>
      <Suspense>
        {wasSetUpOpened && <ServerSetupDialog server={server} open={open === 'setup'} onOpenChange={close} />}
      </Suspense>
      <ConfirmDialog
        open={open === 'dismissal'}
        onOpenChange={close}
        title={`${t('phantomServer.dismiss')}: ${server.name}`}
        description={t(server.isOwn ? 'phantomServer.dismissOwned' : 'account.servers.confirmLeave')}
        confirmLabel={t(server.isOwn ? 'phantomServer.deleteForAll' : 'phantomServer.dismiss')}
        onConfirm={() => void leave()}
      />
    </article>
  );
}
