/*
 * Asks for confirmation before the data of several players is deleted, and deletes nothing itself.
 * Cancelling and dismissing both end in `onClose`, while the danger button calls `onConfirm`.
 */
import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { Dialog } from '../../../ui/Dialog';
import { Notice } from '../../../ui/Notice';

interface Props {
  /** The number of players. */
  readonly count: number;
  readonly open: boolean;
  readonly onClose: () => void;
  /**
   * The dialog doesn't call `onClose` after this, so the handler has to close it and start the
   * deletion.
   */
  readonly onConfirm: () => void;
}

export function RemovePlayerDataDialog({ count, open, onClose, onConfirm }: Props) {
  const { t } = useTranslation('dashboard');
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      title={t('players.bulkDeleteModal.title')}
      description={t('players.bulkDeleteModal.description', { count })}
      footer={
        <>
          <Button variant="quiet" onClick={onClose}>
            {t('players.bulkDeleteModal.cancel')}
          </Button>
          <Button variant="danger" onClick={onConfirm}>
            {t('players.bulkDeleteModal.confirm')}
          </Button>
        </>
      }
    >
      <Notice tone="error" title={t('players.bulkDeleteModal.warning')}>
        {t('players.bulkDeleteModal.warningDesc', { count })}
      </Notice>
    </Dialog>
  );
}
