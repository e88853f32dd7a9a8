/*
 * Shows a card whose button has the host copy the current server. While the request runs the
 * button shows its loading state, and a toast then reports the result with the names of both
 * servers, or the failure.
 */
import { Copy } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { toastFailure } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { SettingsCard } from './SettingsCard';
import { useServerSettings } from './settings-context';

/** Duplicates the server. */
export function CopyServerCard({ className }: { readonly className: string }) {
  const { t } = useTranslation('dashboard');
  const { id: serverId, name } = useServerSettings().server;
  const [isCopying, setIsCopying] = useState(false);

  const copy = async () => {
    setIsCopying(true);
    try {
      // The request carries only the id, so the name of the copy is known only from the answer. A
      // rejected request skips the success toast and goes to the catch block.
      const { name: newName } = await host().ipc.invoke(IPC_CHANNELS.COPY_SERVER, { serverId });
      toast.success(t('copyServer.serverCopied'), {
        description: t('copyServer.serverCopiedDesc', { name, newName }),
      });
    } catch (problem) {
      toastFailure(t('copyServer.copyFailed'), problem, {
        description: t('copyServer.couldNotCopy', { name }),
      });
    } finally {
      // Runs after success and failure alike, so the button never stays in its loading state.
      setIsCopying(false);
    }
  };

  return (
    <SettingsCard
      className={className}
      title={t('copyServer.title')}
      description={t('copyServer.subtitle')}
      icon={Copy}
    >
      <div className="flex items-center justify-between gap-4 px-4 py-2">
        <span className="min-w-0 truncate">{t('copyServer.server', { name })}</span>
        <Button loading={isCopying} onClick={() => void copy()}>
          {t(isCopying ? 'copyServer.copying' : 'copyServer.copyServer')}
        </Button>
      </div>
    </SettingsCard>
  );
}
