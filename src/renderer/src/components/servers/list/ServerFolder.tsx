/*
 * Shows the path of a server beside a button that hands the server to `moveServer`, which is
 * offered for offline servers and otherwise explains why it is not.
 */
import { FolderOpen, Pencil } from 'lucide-react';
import type { ServerRecord } from '#shared/types/server-record';
import { useLiveStatus } from '../../../hooks/server-hooks';
import { useBusy } from '../../../hooks/useBusy';
import { useTranslation } from '../../../locales/useTranslation';
import { ButtonWithReason } from '../../ui/ButtonWithReason';
import { moveServer } from './move-server';

/** The folder of a server, with a button to move it. */
export function ServerFolder({ server }: { readonly server: ServerRecord }) {
  const { t } = useTranslation('dashboard');
  // A server that is starting or stopping is refused too, since just `offline` passes. Without a
  // live status the server counts as offline, the same default that `displayList` uses.
  const isOffline = useLiveStatus(server.id, ({ status }) => status === 'offline') ?? true;
  // The move runs inside `during`, and `isMoving` follows it: the button is then shown as loading,
  // and the pencil is left out, which hovering would otherwise reveal.
  const { isBusy: isMoving, during } = useBusy();
  return (
    <div className="ml-auto flex min-w-0 items-center pr-1.5 pl-2.5 text-xs text-muted">
      <ButtonWithReason
        variant="quiet"
        size="small"
        square
        aria-label={t('serverCard.editPath')}
        title={t('serverCard.editPath')}
        reason={isOffline ? undefined : t('serverCard.pathOfflineOnly')}
        loading={isMoving}
        onClick={() => void during(() => moveServer(server))}
        className="group/folder size-6!"
      >
        <FolderOpen
          aria-hidden
          className="size-3.5! group-hover/folder:hidden group-focus-visible/folder:hidden"
        />
        {!isMoving && (
          <Pencil
            aria-hidden
            className="hidden size-3.5! group-hover/folder:block group-focus-visible/folder:block"
          />
        )}
      </ButtonWithReason>
      {/* Truncates the beginning of the path, because its end is more useful. */}
      <p title={server.serverPath} dir="rtl" className="truncate">
        <bdi dir="ltr">{server.serverPath}</bdi>
      </p>
    </div>
  );
}
