import { toast } from 'sonner';
import type { ServerRecord } from '#shared/types/server-record';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { attempt } from './attempt';

/** Invites a user to a server of this computer. Resolves with true when the invitation is sent. */
export function useInvite() {
  const { t } = useTranslation('dashboard');
  return async ({ id, name }: Pick<ServerRecord, 'id' | 'name'>, username: string): Promise<boolean> => {
    const isSent = await attempt(t('inviteDialog.failedToSendInvite'), () =>
      host().serverInvites.send({ serverId: id, username }),
    );
    if (isSent) {
      toast.success(t('inviteDialog.inviteSent'), {
        description: t('inviteDialog.invitedTo', { username, serverName: name }),
      });
    }
    return isSent;
  };
}
