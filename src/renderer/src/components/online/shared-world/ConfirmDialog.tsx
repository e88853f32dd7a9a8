/*
 * Shows a question with a cancel button and a danger button, and leaves the open state and the
 * action to the caller.
 */
import type { ReactNode } from 'react';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  readonly title: string;
  readonly description: string;
  readonly confirmLabel: string;
  readonly onConfirm: () => void;
  /** Details of the affected item. */
  readonly children?: ReactNode;
}

/** Asks before an action that cannot be undone. */
export function ConfirmDialog(props: Props) {
  const { open, onOpenChange, title, description, confirmLabel, onConfirm, children } = props;
  const { t } = useTranslation('common');
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title={title}
      description={description}
      footer={
        <>
          <Button variant="quiet" onClick={() => onOpenChange(false)}>
            {t('common.cancel')}
          </Button>
          <Button
            variant="danger"
            onClick={() => {
              // Closes before the action starts, so the caller has to show progress and errors
              // elsewhere. In the reverse order, an onConfirm that opens another dialog through
              // the same state would see it closed again at once.
              onOpenChange(false);
              onConfirm();
            }}
          >
            {confirmLabel}
          </Button>
        </>
      }
    >
      {children}
    </Dialog>
  );
}
