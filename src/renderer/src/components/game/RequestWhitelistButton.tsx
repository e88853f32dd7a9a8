import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { useBusy } from '../../hooks/useBusy';
import { attempt } from '../../lib/attempt';
import { openDialog } from '../../lib/dialog-events';
import { host } from '../../lib/host';
import { useTranslation } from '../../locales/useTranslation';
import { selectUser, useSupabaseCacheStore } from '../../stores/useSupabaseCacheStore';
import { Button } from '../ui/Button';
import { closeLaunch, type NotWhitelisted } from './client-launch';

interface Props {
  /** The refused player, and the server that refused them. */
  readonly player: NotWhitelisted;
  readonly owner?: string;
}

/** Asks the owner of a server to add the player to its whitelist. */
export function RequestWhitelistButton({ player, owner }: Props) {
  const { t } = useTranslation('dashboard');
  const { isBusy: isAsking, during } = useBusy();
  const isKnown = useSupabaseCacheStore((state) => selectUser(state) !== undefined);
  const request = async () => {
    // The owner must see who asks, so the user signs in first. This dialog stays open below the login dialog.
    if (!isKnown) return openDialog('login');
    const { serverId, minecraftUsername, minecraftId } = player;
    const isSent = await during(() =>
      attempt(t('externalServerDetail.failedToSendWhitelistRequest'), () =>
        host().ipc.invoke(IPC_CHANNELS.REQUEST_WHITELIST, { serverId, minecraftUsername, minecraftId }),
      ),
    );
    if (!isSent) return;
    toast.success(t('externalServerDetail.whitelistRequestSent'), {
      description: t('externalServerDetail.requestSentTo', {
        owner: owner || t('externalServerDetail.serverOwnerFallback'),
      }),
    });
    closeLaunch();
  };
  return (
    <Button variant="main" loading={isAsking} onClick={() => void request()}>
      {t('externalServerDetail.requestWhitelist')}
    </Button>
  );
}
