/*
 * Draws the question before a mod's file is deleted, with a different description if the file
 * belongs to the modpack. It deletes nothing itself: the owner controls `open` and acts on the
 * callbacks.
 */
import { Trash2 } from 'lucide-react';
import type { InstalledContent } from '#shared/rules/installed-content';
import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { Dialog } from '../../../ui/Dialog';

interface Props {
  readonly mod: InstalledContent;
  /** The file belongs to the server's modpack. */
  readonly isOfPack: boolean;
  readonly open: boolean;
  /**
   * Called by the cancel button and by the dialog's own closing, so the owner must treat both as a
   * refusal.
   */
  readonly onClose: () => void;
  /**
   * The confirm button calls only this, not `onClose`. Closing the dialog afterwards is up to the
   * owner.
   */
  readonly onConfirm: () => void;
}

/** Asks before deleting a file that cannot be downloaded again. */
export function RemoveFileDialog({ mod: { name, fileName }, isOfPack, open, onClose, onConfirm }: Props) {
  const { t } = useTranslation('dashboard');
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      title={t('dashboard.mods.management.removeOwnTitle', { name })}
      description={t(
        isOfPack ? 'dashboard.mods.management.removeOfPackDesc' : 'dashboard.mods.management.removeOwnDesc',
        { file: fileName },
      )}
      footer={
        <>
          <Button variant="quiet" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button variant="danger" onClick={onConfirm}>
            <Trash2 aria-hidden />
            {t('dashboard.mods.management.removeOwnConfirm')}
          </Button>
        </>
      }
    />
  );
}
