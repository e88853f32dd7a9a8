import { useRef } from 'react';
import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { Dialog } from '../../../ui/Dialog';
import { Notice } from '../../../ui/Notice';
import { warningFor } from './property-fields';

interface Props {
  /** What waits for the answer. */
  readonly change: { readonly key: string; readonly value: string } | undefined;
  readonly onAnswer: (isWanted: boolean) => void;
}

/** Asks before strangers are let in. */
export function SecurityQuestion({ change, onAnswer }: Props) {
  const { t } = useTranslation(['dashboard', 'common']);
  // It fades with its last words.
  const last = useRef(change);
  if (change) last.current = change;
  const warning = last.current && warningFor(last.current.key, last.current.value);
  return (
    <Dialog
      open={change !== undefined}
      onOpenChange={(open) => !open && onAnswer(false)}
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
