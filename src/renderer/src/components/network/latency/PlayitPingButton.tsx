/*
 * Shows a button that opens the 'playit-ping' dialog, either as a bare icon with a label or as an
 * icon with text. The dialog is requested by name through `openDialog`, so the button needs no
 * state or callback from its parent.
 */
import { Activity } from 'lucide-react';
import { openDialog } from '../../../lib/dialog-events';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { IconButton } from '../../ui/IconButton';

const open = () => openDialog('playit-ping');

/** Opens the latency test of all locations of the tunnel service. */
export function PlayitPingButton({ iconOnly = false }: { readonly iconOnly?: boolean }) {
  const { t } = useTranslation('common');
  if (iconOnly) {
    return (
      <IconButton label={t('playitPing.open')} onClick={open}>
        <Activity aria-hidden />
      </IconButton>
    );
  }
  return (
    <Button variant="quiet" size="small" onClick={open}>
      <Activity aria-hidden />
      {t('playitPing.open')}
    </Button>
  );
}
