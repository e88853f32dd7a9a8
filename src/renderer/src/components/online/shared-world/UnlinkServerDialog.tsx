/*
 * Requires a fixed word to be typed before the world can be unlinked. The button and the Enter key
 * share one function that checks the word again, tells the caller to unlink and then closes the
 * dialog.
 */
import { useState } from 'react';
import { useOnOpen } from '../../../hooks/useOnOpen';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { Input } from '../../ui/Input';

/** The word to type as a confirmation, the same in every language. */
const CONFIRMATION = 'unlink';

interface Props {
  readonly open: boolean;
  readonly serverName: string;
  /**
   * Called for every way of closing, also right after a confirmed unlink, so it must not undo
   * anything.
   */
  readonly onCancel: () => void;
  readonly onUnlink: () => void;
}

/** Asks before the world in the cloud is deleted. */
export function UnlinkServerDialog({ open, serverName, onCancel, onUnlink }: Props) {
  const { t } = useTranslation('dashboard');
  const [typed, setTyped] = useState('');
  // Otherwise the word from an earlier opening would leave the button enabled.
  useOnOpen(open, () => setTyped(''));
  // Spaces around the word are ignored, but case counts: ' unlink ' is accepted and 'Unlink' is
  // not.
  const isConfirmed = typed.trim() === CONFIRMATION;
  const unlink = () => {
    // The disabled button does not stop Enter in the field, which submits the form and arrives
    // here too.
    if (!isConfirmed) return;
    // The dialog closes without waiting for the unlinking to finish, so the caller has to report
    // its result.
    onUnlink();
    onCancel();
  };
  return (
    <Dialog
      open={open}
      onOpenChange={onCancel}
      title={t('unlinkDialog.title')}
      footer={
        <>
          <Button variant="quiet" onClick={onCancel}>
            {t('common.cancel')}
          </Button>
          <Button variant="danger" disabled={!isConfirmed} onClick={unlink}>
            {t('unlinkDialog.unlinkButton')}
          </Button>
        </>
      }
    >
      <form
        className="flex flex-col gap-3"
        onSubmit={(event) => {
          // Keeps the browser from submitting the form and reloading the page.
          event.preventDefault();
          unlink();
        }}
      >
        <p>
          {t('unlinkDialog.bodyPrefix')} <strong className="break-words">{serverName}</strong>{' '}
          {t('unlinkDialog.bodySuffix')}{' '}
          <code className="rounded-sm bg-raised px-1 font-mono">{CONFIRMATION}</code>{' '}
          {t('unlinkDialog.belowAndClick')}{' '}
          <strong className="text-danger">{t('unlinkDialog.unlinkAction')}</strong>
        </p>
        <p className="text-muted">{t('unlinkDialog.forEverybody')}</p>
        <Input
          aria-label={t('unlinkDialog.inputPlaceholder')}
          placeholder={t('unlinkDialog.inputPlaceholder')}
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
        />
      </form>
    </Dialog>
  );
}
