/*
 * Shows a blocking dialog while the host reports that it is finishing work, and closes it when the
 * host reports that it is done. Messages from the host set the title and the open flag, and the
 * skip button sends a request back. There is no other way to close it: Escape is suppressed and
 * the dialog has no handler for closing itself.
 */
import { AlertDialog } from 'radix-ui';
import { useEffect, useState } from 'react';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Spinner } from '../../ui/Spinner';

/** The titles that the host sends in English, with the keys of their translations. */
const HEADERS: Readonly<
  Record<string, 'account.signOutWait.defaultHeader' | 'account.signOutWait.closingApp'>
> = {
  'Signing Out': 'account.signOutWait.defaultHeader',
  'Closing App': 'account.signOutWait.closingApp',
};

/**
 * Covers the window while work is finished before a sign-out or the end of the application. The user can skip
 * the wait.
 */
export function SignOutWaitDialog() {
  const { t, language } = useTranslation('common');
  const [header, setHeader] = useState('');
  const [isOpen, setIsOpen] = useState(false);
  // Subscribes once for as long as the component is mounted. The function returned by the
  // subscription serves as the effect's cleanup, so the braces must not be added without a return.
  useEffect(
    () =>
      host().ipc.on(IPC_CHANNELS.AUTH_SIGN_OUT_WAIT, (wait) => {
        // The last title is kept when the wait is done, so the text does not change while the
        // dialog disappears.
        if (!wait.done) setHeader(wait.header);
        setIsOpen(!wait.done);
      }),
    [],
  );
  // Closes at once without waiting for the host's answer, and ignores a failed request. A later
  // message about an unfinished wait opens the dialog again.
  const skip = () => {
    setIsOpen(false);
    void host()
      .ipc.invoke(IPC_CHANNELS.AUTH_SIGN_OUT_SKIP)
      .catch(() => {});
  };
  const textKey = HEADERS[header];
  // English shows the host's title as it is. In another language 'Closing App' is translated,
  // while a title without an entry in the table is shown untranslated. The default title is used
  // only before a title has been received.
  const title =
    header && (language === 'en' || !textKey) ? header : t(textKey ?? 'account.signOutWait.defaultHeader');
  return (
    <AlertDialog.Root open={isOpen}>
      <AlertDialog.Portal>
        <AlertDialog.Overlay
          data-dialog
          className="fixed inset-0 z-60 grid animate-appear place-items-center bg-[oklch(0_0_0/65%)] p-5"
        >
          <AlertDialog.Content
            onEscapeKeyDown={(event) => event.preventDefault()}
            className="flex w-full max-w-96 flex-col items-center gap-4 rounded-xl border border-line-strong bg-card p-6 text-center shadow-card outline-none"
          >
            <Spinner className="size-6 text-accent" />
            <div>
              <AlertDialog.Title className="text-base font-semibold">{title}</AlertDialog.Title>
              <AlertDialog.Description className="mt-1 text-muted">
                {t(
                  header === 'Closing App'
                    ? 'account.signOutWait.closingDescription'
                    : 'account.signOutWait.description',
                )}
              </AlertDialog.Description>
            </div>
            <Button variant="danger" onClick={skip}>
              {t('account.signOutWait.skip')}
            </Button>
          </AlertDialog.Content>
        </AlertDialog.Overlay>
      </AlertDialog.Portal>
    </AlertDialog.Root>
  );
}
