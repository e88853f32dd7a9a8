/*
 * Offers two actions in place of a locked server's usual content: a link that opens the login
 * dialog, and a button that has the host copy the server. The copy runs inside `during`, whose
 * busy flag drives the button's loading state.
 */
import { Lock } from 'lucide-react';
import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerRecord } from '#shared/types/server-record';
import { useBusy } from '../../../hooks/useBusy';
import { openDialog } from '../../../lib/dialog-events';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { usernameOf } from '../../online/shared-world/useSharedWorld';
import { Button } from '../../ui/Button';

/**
 * A shared world that was linked with an account that is not signed in. The user can keep the local copy as a
 * separate server.
 */
export function LockedServer({ server }: { readonly server: ServerRecord }) {
  const { t } = useTranslation('dashboard');
  // Looked up in the cached snapshot, so the text below changes when the name arrives there.
  const username = useSupabaseCacheStore(({ snapshot }) => usernameOf(server.supabaseUserId ?? '', snapshot));
  const { isBusy: isCopying, during } = useBusy();
  // The success message waits for the host's answer. A rejected call skips it and reaches
  // `during`, which was given the failure text.
  const copy = async () => {
    await host().ipc.invoke(IPC_CHANNELS.COPY_SERVER, { serverId: server.id });
    toast.success(t('serverCard.createdNonVersionedCopy'));
  };
  // A missing or empty name leads to the general request to sign in, so the text never has a gap
  // where the name belongs.
  const why = username ? t('serverCard.signInto', { username }) : t('serverCard.signInToAccess');
  return (
    <div className="flex gap-3">
      <span className="w-11 shrink-0 pt-0.5">
        <Lock className="size-3.5" aria-hidden />
      </span>
      <div className="min-w-0 flex-1">
        <button
          type="button"
          title={why}
          onClick={() => openDialog('login')}
          className="block rounded-sm text-left text-accent hover:underline"
        >
          <span className="line-clamp-2">{why}</span>
        </button>
        <Button
          variant="quiet"
          size="small"
          loading={isCopying}
          onClick={() => void during(copy, t('serverCard.failedToCreateCopy'))}
          className="-ml-2.5 h-5!"
        >
          {t('serverCard.createNonVersionedCopy')}
        </Button>
      </div>
    </div>
  );
}
