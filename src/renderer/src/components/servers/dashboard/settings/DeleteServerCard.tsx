/*
 * Shows a card that deletes the current server after the user has typed a confirmation word in a
 * dialog. The button on the card only opens the dialog; the one inside it starts the removal and
 * stays disabled until the word matches. The result arrives as a toast, whose text depends on
 * folders that were left behind and on what became of the server's tunnels.
 */
import { Trash2 } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { failureText, longTextOptions, toastFailure } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { useTranslation } from '../../../../locales/useTranslation';
import { hasSharedTunnels, wereTunnelsDeleted } from '../../../network/links/removed-tunnels';
import { Button } from '../../../ui/Button';
import { Dialog } from '../../../ui/Dialog';
import { Input } from '../../../ui/Input';
import { Notice } from '../../../ui/Notice';
import { SettingsCard } from './SettingsCard';
import { useServerSettings } from './settings-context';

/** The word to type as a confirmation, the same in every language. */
const CONFIRMATION = 'delete';

/** Deletes the server with all its data. */
export function DeleteServerCard({ className }: { readonly className: string }) {
  const { t } = useTranslation('dashboard');
  const { server } = useServerSettings();
  const { id, name } = server;
  const [isDeleting, setIsDeleting] = useState(false);
  const [isAsking, setIsAsking] = useState(false);
  // Compared with the confirmation word after trimming, so ' delete ' is accepted but 'Delete' is
  // not.
  const [typed, setTyped] = useState('');

  // Empties the input on opening as well as on closing, so a word typed earlier can't enable the
  // delete button the next time.
  const ask = (open: boolean) => {
    setTyped('');
    setIsAsking(open);
  };
  const remove = async () => {
    setIsDeleting(true);
    // The dialog closes before the request is sent, and from then on the button on the card shows
    // the progress.
    setIsAsking(false);
    try {
      const answer = await host().ipc.invoke(IPC_CHANNELS.REMOVE_SERVER, id);
      // The host can report a failure in its answer instead of rejecting. Throwing that answer
      // sends both kinds through the same catch block.
      if (!answer.success) throw answer;
      // The dashboard has closed by now, so a toast shows the result.
      const left = answer.leftFolders ?? [];
      const wereDeleted = await wereTunnelsDeleted(server);
      // This key is used only if no folder is left and the tunnels were deleted. One left folder
      // is enough to show the folder text instead, whatever happened to the tunnels; with no
      // folder left and tunnels not yet deleted, the text is tunnelsFollow.
      const outcome = hasSharedTunnels(server) ? 'tunnelsStay' : 'serverDeletedDesc';
      const resultText =
        left.length > 0
          ? failureText({ failure: { code: 'serverFoldersLeft', values: { folders: left.join(', ') } } })
          : t(`deleteServer.${wereDeleted ? outcome : 'tunnelsFollow'}`, { name });
      toast.warning(t('deleteServer.serverDeleted'), longTextOptions(resultText));
    } catch (problem) {
      // Reset only after a failure, when the card is still there for another try. After a success
      // the dashboard has closed.
      setIsDeleting(false);
      toastFailure(t('deleteServer.deletionFailed'), problem, {
        description: t('deleteServer.couldNotDelete', { name }),
      });
    }
  };

  return (
    <SettingsCard
      className={className}
      title={t('deleteServer.title')}
      description={t('deleteServer.subtitle')}
      icon={Trash2}
    >
      <div className="flex flex-col gap-3 px-4 py-2">
        <div className="flex items-center justify-between gap-4">
          <span className="min-w-0 truncate">{t('server.server', { name })}</span>
          <Button variant="danger" loading={isDeleting} onClick={() => ask(true)}>
            <Trash2 aria-hidden />
            {t(isDeleting ? 'deleteServer.deleting' : 'deleteServer.title')}
          </Button>
        </div>
        <Notice form="line" tone="warning" title={t('deleteServer.warningLabel')}>
          {t('deleteServer.warningText')}
        </Notice>
      </div>
      <Dialog
        open={isAsking}
        onOpenChange={ask}
        title={t('deleteDialog.title')}
        footer={
          <>
            <Button variant="quiet" onClick={() => ask(false)}>
              {t('common.cancel')}
            </Button>
            <Button variant="danger" disabled={typed.trim() !== CONFIRMATION} onClick={() => void remove()}>
              {t('deleteDialog.deleteButton')}
            </Button>
          </>
        }
      >
        <div className="flex flex-col gap-3">
          <p>
            {t('deleteDialog.bodyPrefix')} <strong className="break-words">{name}</strong>
            {t('deleteDialog.typePrompt')}{' '}
            <code className="rounded-sm bg-raised px-1 font-mono">{CONFIRMATION}</code>{' '}
            {t('deleteDialog.belowAndClick')}{' '}
            <span className="text-danger">{t('deleteDialog.deleteAction')}</span>
          </p>
          <p className="text-muted">{t('deleteDialog.warning')}</p>
          <Input
            aria-label={t('deleteDialog.inputPlaceholder')}
            placeholder={t('deleteDialog.inputPlaceholder')}
            value={typed}
            onChange={(event) => setTyped(event.target.value)}
          />
        </div>
      </Dialog>
    </SettingsCard>
  );
}
