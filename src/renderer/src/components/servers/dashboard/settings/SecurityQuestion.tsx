/*
 * Asks the user to confirm one risky property change and shows the warning that belongs to its key
 * and value. It doesn't apply the change: `onAnswer` reports the decision, and the owner acts on
 * it and closes the dialog.
 */
import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { Dialog } from '../../../ui/Dialog';
import { Notice } from '../../../ui/Notice';
import { warningFor } from './property-fields';

interface Props {
  readonly open: boolean;
  /** The change that waits for the user's answer. It stays during the closing animation. */
  readonly change: { readonly key: string; readonly value: string } | undefined;
  /**
   * Gets false for the cancel button and for any other way of closing the dialog, so the change
   * goes ahead only after an explicit confirmation.
   */
  readonly onAnswer: (isWanted: boolean) => void;
}

/** Asks before a change that lets strangers join. */
export function SecurityQuestion({ open, change, onAnswer }: Props) {
  const { t } = useTranslation(['dashboard', 'common']);
  // Undefined before the first question, when the dialog is mounted but closed, so the text is
  // left out then.
  const warning = change && warningFor(change.key, change.value);
  return (
    <Dialog
      open={open}
      onOpenChange={(next) => !next && onAnswer(false)}
      title={t('security.title')}
      footer={
        <>
          <Button variant="quiet" onClick={() => onAnswer(false)}>
            {t('common.cancel')}
          </Button>
          <Button variant="danger" onClick={() => onAnswer(true)}>
            {t('securityWarning.confirm')}
          </Button>
        </>
      }
    >
      <Notice tone="warning" title={t('securityWarning.title')}>
        {warning && <p>{t(warning)}</p>}
      </Notice>
    </Dialog>
  );
}
