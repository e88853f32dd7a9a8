/*
 * Draws the question before a mod's file is deleted, naming the mod in the title and the file in
 * the description. The owner holds the open state and does the deletion.
 */
import { Trash2 } from 'lucide-react';
import type { InstalledContent } from '#shared/rules/installed-content';
import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { Dialog } from '../../../ui/Dialog';

interface Props {
  readonly mod: InstalledContent;
  readonly open: boolean;
  /**
   * Called for the cancel button and whenever the dialog asks to change its open state.
   */
  readonly onClose: () => void;
  /**
   * Does not close the dialog by itself, because the confirm button leaves `onClose` uncalled.
   */
  readonly onConfirm: () => void;
}

/** Asks before a file is deleted that no catalogue has. */
export function RemoveOwnFileDialog({ mod: { name, fileName }, open, onClose, onConfirm }: Props) {
  const { t } = useTranslation('dashboard');
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      title={t('dashboard.mods.management.removeOwnTitle', { name })}
      description={t('dashboard.mods.management.removeOwnDesc', { file: fileName })}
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
