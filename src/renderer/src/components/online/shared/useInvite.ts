import { toast } from 'sonner';
import type { ServerInvite } from '#shared/types/contract/online/social';
import type { ServerRecord } from '#shared/types/server-record';
import { attempt } from '../../../lib/attempt';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';

/** A user who is invited: a friend, or only a name that the user has typed. */
type Invited = Pick<ServerInvite, 'username' | 'userId'>;

/** Invites a user to a server of this computer. Resolves with true when the invitation is sent. */
export function useInvite() {
  const { t } = useTranslation('dashboard');
  return async ({ id, name }: Pick<ServerRecord, 'id' | 'name'>, invited: Invited): Promise<boolean> => {
    const { username } = invited;
    const isSent = await attempt(t('inviteDialog.failedToSendInvite'), () =>
      host().serverInvites.send({ ...invited, serverId: id }),
    );
    if (isSent) {
      toast.success(t('inviteDialog.inviteSent'), {
        description: t('inviteDialog.invitedTo', { username, serverName: name }),
      });
    }
    return isSent;
  };
}
