/*
 * Offers the way out of a shared world and the button for its settings. The owner unlinks the
 * world, while other members leave it, so the same button has two labels, icons and dialogs. Both
 * actions run in the linking module, and the button takes its loading state from there.
 */
import { LogOut, Settings, Unlink } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { IconButton } from '../../ui/IconButton';
import { ConfirmDialog } from './ConfirmDialog';
import { leaveSharedServer, unlinkServer, useIsLinkChanging } from './linking';
import { MultiHostSettingsDialog } from './MultiHostSettingsDialog';
import { UnlinkServerDialog } from './UnlinkServerDialog';
import type { SharedWorld } from './useSharedWorld';

/** Rarely used actions: ending the sharing, and the upload settings. */
export function MultiHostFooter({ world }: { readonly world: SharedWorld }) {
  const { t } = useTranslation(['dashboard', 'common']);
  const { server, cloudServerId, isOwner, row } = world;
  // 'end' stands for both ways out; ownership decides below which of the two dialogs it opens.
  const [open, setOpen] = useState<'end' | 'settings'>();
  // Looked up by the cloud id, the id that both unlinking and leaving are called with.
  const isEnding = useIsLinkChanging(cloudServerId);
  const close = () => setOpen(undefined);

  // Reports success only when unlinkServer confirms it; otherwise no message is shown from here.
  const unlink = async () => {
    if (await unlinkServer(cloudServerId, server.id)) {
      toast.success(t('multiHost.toast.serverUnlinkedTitle'), {
        description: t('multiHost.toast.serverUnlinkedDesc'),
      });
    }
  };
  // Both ending dialogs are rendered, but their open conditions exclude each other through
  // isOwner.
  return (
    <>
      <Button
        variant="quietDanger"
        loading={isEnding}
        className="mr-auto -ml-3"
        onClick={() => setOpen('end')}
      >
        {isOwner ? <Unlink aria-hidden /> : <LogOut aria-hidden />}
        {isOwner
          ? t(isEnding ? 'multiHost.footer.unlinking' : 'multiHost.footer.unlinkServer')
          : t('multiHost.footer.leaveServer')}
      </Button>
      <IconButton label={t('multiHost.footer.settingsAria')} onClick={() => setOpen('settings')}>
        <Settings aria-hidden />
      </IconButton>
      <UnlinkServerDialog
        open={isOwner && open === 'end'}
        serverName={server.name}
        onCancel={close}
        onUnlink={() => void unlink()}
      />
      <ConfirmDialog
        open={!isOwner && open === 'end'}
        onOpenChange={close}
        title={t('multiHost.footer.leaveServer')}
        description={t('account.servers.confirmLeave')}
        confirmLabel={t('multiHost.footer.leaveServer')}
        onConfirm={() => void leaveSharedServer(cloudServerId, server.supabaseUserId ?? '')}
      />
      <MultiHostSettingsDialog
        open={open === 'settings'}
        onOpenChange={close}
        cloudServerId={cloudServerId}
        localServerId={server.id}
        multihostServerRow={row}
      />
    </>
  );
}
