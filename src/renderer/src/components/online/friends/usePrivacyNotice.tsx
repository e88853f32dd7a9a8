/*
 * Puts a confirmation dialog between the wish to start a friendship and the call that starts it.
 * `agree` runs `proceed` at once if the user has opted out of the notice; otherwise it keeps the
 * friendship in state and opens the dialog, whose main button runs it. The component that uses the
 * hook has to render `notice`, or the user cannot confirm.
 */
import { type ReactNode, useState } from 'react';
import { useOnOpen } from '../../../hooks/useOnOpen';
import { readLocal, writeLocal } from '../../../lib/local-store';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Checkbox } from '../../ui/Checkbox';
import { Dialog } from '../../ui/Dialog';

const STORAGE_KEY = 'vezorivarive-hide-friend-ip-warning';

interface Friendship {
  /** The name of the future friend. */
  readonly username: string;
  readonly action: 'send' | 'accept';
  readonly proceed: () => Promise<unknown>;
}

interface PrivacyNotice {
  /** Starts the friendship, if necessary after the user has confirmed the notice. */
  readonly agree: (friendship: Friendship) => Promise<unknown>;
  readonly notice: ReactNode;
}

/**
 * Tells the user that friends can see each other's IP address, before the first friendship or before each
 * one.
 */
export function usePrivacyNotice(): PrivacyNotice {
  const { t } = useTranslation('dashboard');
  const [pending, setPending] = useState<Friendship>();
  const [isOpen, setIsOpen] = useState(false);
  const [hidesNextTime, setHidesNextTime] = useState(false);
  // A tick from a dialog that was cancelled must not be stored by the next one.
  useOnOpen(isOpen, () => setHidesNextTime(false));

  const agree = async (friendship: Friendship) => {
    if (readLocal(STORAGE_KEY) === 'true') return friendship.proceed();
    // On this path the promise resolves without waiting for the user's answer, so it does not tell
    // the caller that the friendship has started.
    setPending(friendship);
    setIsOpen(true);
  };
  const proceed = () => {
    // The choice is stored only on confirmation; cancelling with the box ticked changes nothing.
    if (hidesNextTime) writeLocal(STORAGE_KEY, 'true');
    // `pending` keeps its value, so the name and the button text do not change while the dialog
    // closes.
    setIsOpen(false);
    void pending?.proceed();
  };
  const notice = (
    <Dialog
      open={isOpen}
      onOpenChange={setIsOpen}
      width="small"
      title={t('friendsSidebar.privacyNotice')}
      footer={
        <>
          <Button onClick={() => setIsOpen(false)}>{t('friendsSidebar.cancel')}</Button>
          <Button variant="main" onClick={proceed}>
            {t(pending?.action === 'accept' ? 'friendsSidebar.acceptRequest' : 'friendsSidebar.sendRequest')}
          </Button>
        </>
      }
    >
      <p className="font-semibold">{t('friendsSidebar.onlyAddPeopleYouTrust')}</p>
      <p className="mt-1 mb-4 wrap-anywhere text-muted">
        {t('friendsSidebar.privacyDesc', { username: pending?.username ?? '' })}
      </p>
      <Checkbox checked={hidesNextTime} onCheckedChange={setHidesNextTime}>
        {t('friendsSidebar.dontShowAgain')}
      </Checkbox>
    </Dialog>
  );
  return { agree, notice };
}
