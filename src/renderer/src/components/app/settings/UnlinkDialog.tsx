/*
 * Confirms and carries out the unlinking through one call to the host. While the call runs, the
 * cancel button is disabled and the dialog ignores requests to close, so the outcome is still seen
 * in place. Success shows a toast and closes the dialog; failure shows a toast and leaves it open
 * for another try.
 */
import { useState } from 'react';
import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** Asks before the tunnel account is removed from this computer. */
export function UnlinkDialog({ open, onOpenChange }: Props) {
  const { t } = useTranslation('settings');
  const [isUnlinking, setIsUnlinking] = useState(false);

  const unlink = async () => {
    setIsUnlinking(true);
    try {
      const answer = await host().ipc.invoke(IPC_CHANNELS.UNLINK_PLAYIT_ACCOUNT);
      // A refusal comes as a normal answer, so it is thrown to share the failure toast with a
      // rejected call.
      if (!answer.success) throw answer;
      toast.success(t('playit.unlinkedTitle'), { description: t('playit.unlinkedDescription') });
      // Calls the parent directly, since the dialog's own handler still blocks closing at this
      // point.
      onOpenChange(false);
    } catch (problem) {
      toastFailure(t('playit.unlinkFailedTitle'), problem);
    }
    setIsUnlinking(false);
  };

  return (
    <Dialog
      open={open}
      onOpenChange={(isOpen) => !isUnlinking && onOpenChange(isOpen)}
      title={t('playit.unlinkDialogTitle')}
      description={t('playit.unlinkDialogDescription')}
      footer={
        <>
          <Button variant="quiet" disabled={isUnlinking} onClick={() => onOpenChange(false)}>
            {t('common.cancel')}
          </Button>
          <Button variant="danger" loading={isUnlinking} onClick={() => void unlink()}>
            {t(isUnlinking ? 'playit.unlinking' : 'playit.unlinkAccount')}
          </Button>
        </>
      }
    />
  );
}
