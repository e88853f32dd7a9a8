/*
 * Offers to link this computer's new agent once the user has made room in the account. Linking
 * goes through the host by IPC, and the dialog closes itself only when the host reports success.
 * The page for removing agents opens separately, so the user can come back here and press the link
 * button afterwards.
 */
import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { useBusy } from '../../../hooks/useBusy';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { openPlayitPage } from './playit-pages';

interface Props {
  readonly open: boolean;
  readonly onClose: () => void;
  readonly agentSecretKey: string | undefined;
}

/** The tunnel account has reached its limit of agents: the user has to remove one to link this computer. */
export function AgentLimitDialog({ open, onClose, agentSecretKey }: Props) {
  const { t } = useTranslation('dashboard');
  const { isBusy: isLinking, during } = useBusy();

  const link = async () => {
    // Nothing can be linked without the key reference. The button is disabled in that case as
    // well.
    if (!agentSecretKey) return;
    await during(async () => {
      const answer = await host().ipc.invoke(IPC_CHANNELS.LINK_AGENT_TO_VEZORIVARIVE, { agentSecretKey });
      // An unsuccessful answer arrives as a normal value. Throwing it skips the success toast and
      // `onClose`, and passes the failure to `during`, which was given the text for a failed link.
      if (!answer.success) throw answer;
      toast(t('tunnels.playitAccount.toasts.agentLinked'), {
        description: t('tunnels.playitAccount.toasts.agentLinkedDesc'),
      });
      // Comes last, so that a failed attempt leaves the dialog open for another one.
      onClose();
    }, t('tunnels.playitAccount.toasts.linkFailed'));
  };

  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      title={t('tunnels.playitAccount.agentLimitTitle')}
      description={t('tunnels.playitAccount.agentLimitDesc1')}
      footer={
        <>
          <Button variant="quiet" onClick={onClose}>
            {t('tunnels.playitAccount.abortLinking')}
          </Button>
          <Button variant="main" disabled={!agentSecretKey} loading={isLinking} onClick={() => void link()}>
            {t('tunnels.playitAccount.linkNewAgent')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-2">
        <p>{t('tunnels.playitAccount.agentLimitDesc2')}</p>
        <p>
          {t('tunnels.playitAccount.visitAgentsPrefix')}
          <button
            type="button"
            onClick={() => openPlayitPage('account')}
            className="rounded-sm text-accent hover:underline"
          >
            Playit.gg
          </button>
          {t('tunnels.playitAccount.visitAgentsSuffix')}
        </p>
      </div>
    </Dialog>
  );
}
