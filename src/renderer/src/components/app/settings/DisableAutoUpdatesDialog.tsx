/*
 * Asks for confirmation before automatic updates are turned off, and changes no setting itself.
 * The parent owns the open state and does the actual work in onConfirm; this component only
 * reports what the user chose. Cancelling calls onOpenChange alone, so the parent can leave its
 * setting untouched.
 */
import { openProductPage } from '../../../lib/product-pages';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { Notice } from '../../ui/Notice';

interface Props {
  readonly open: boolean;
  /**
   * Called with false by both footer buttons, so it says that the dialog should close and not
   * which answer was given.
   */
  readonly onOpenChange: (open: boolean) => void;
  readonly onConfirm: () => void;
}

/** Explains the disadvantages of turning automatic updates off. */
export function DisableAutoUpdatesDialog({ open, onOpenChange, onConfirm }: Props) {
  const { t } = useTranslation('settings');
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title={t('disableAutoUpdates.dialogTitle')}
      description={t('disableAutoUpdates.description')}
      footer={
        <>
          <Button variant="quiet" onClick={() => onOpenChange(false)}>
            {t('common.cancel')}
          </Button>
          <Button
            variant="danger"
            onClick={() => {
              // Runs before the closing call, so the parent hears of the consent while the dialog
              // is still open. If it throws, the dialog is not told to close.
              onConfirm();
              onOpenChange(false);
            }}
          >
            {t('disableAutoUpdates.confirm')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <Notice tone="warning" title={t('disableAutoUpdates.securityRisk')}>
          {t('disableAutoUpdates.securityRiskDescription')}
        </Notice>
        <p>{t('disableAutoUpdates.manualCheck')}</p>
        <Notice
          title={t('disableAutoUpdates.stayTuned')}
          action={
            <Button onClick={() => openProductPage('website', '/discord')}>
              {t('disableAutoUpdates.discord')}
            </Button>
          }
        >
          {t('disableAutoUpdates.discordDescription')}
        </Notice>
      </div>
    </Dialog>
  );
}
