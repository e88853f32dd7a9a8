/*
 * Opens the region dialog for all the tunnels that are linked to one server, and is disabled if
 * there are none.
 */
import { Globe } from 'lucide-react';
import { useState } from 'react';
import type { ServerRecord } from '#shared/types/server-record';
import { useTranslation } from '../../../locales/useTranslation';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import { IconButton } from '../../ui/IconButton';
import { PlayitRegionChangeDialog } from './PlayitRegionChangeDialog';

/** Moves all tunnels of a server to another region. */
export function PlayitRegionChangeButton({ server }: { readonly server: ServerRecord }) {
  const { t } = useTranslation('common');
  const [isOpen, setIsOpen] = useState(false);
  const all = useTunnelsStore((state) => state.tunnels);
  // Links without a tunnel in the store are dropped. The dialog thus gets the full tunnel data,
  // while the request itself names just the server.
  const tunnels = all.filter(({ tunnelId }) => server.tunnels?.some((link) => link.tunnelId === tunnelId));
  return (
    <>
      <IconButton
        label={t('playitRegion.changeAll')}
        disabled={tunnels.length === 0}
        onClick={() => setIsOpen(true)}
      >
        <Globe aria-hidden />
      </IconButton>
      <PlayitRegionChangeDialog
        open={isOpen}
        onClose={() => setIsOpen(false)}
        target={{ serverId: server.id }}
        tunnels={tunnels}
      />
    </>
  );
}
