/*
 * Holds the typed name and sends it to the host as a friend request. Submitting does not call
 * `send` directly: `agree` from the privacy notice hook receives it as `proceed`, and the notice
 * of that hook is rendered inside the form. The outcome appears as a toast.
 */
import { SendHorizontal } from 'lucide-react';
import { type FormEvent, type Ref, useState } from 'react';
import { toast } from 'sonner';
import { failureText } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { IconButton } from '../../ui/IconButton';
import { Input } from '../../ui/Input';
import { usePrivacyNotice } from './usePrivacyNotice';

/** Sends a friend request to a user, by name. */
export function AddFriendForm({ inputRef }: { readonly inputRef?: Ref<HTMLInputElement> }) {
  const { t } = useTranslation('dashboard');
  const [text, setText] = useState('');
  const [isSending, setIsSending] = useState(false);
  const { agree, notice } = usePrivacyNotice();
  const username = text.trim();

  // The field is cleared only on success, so a name that failed can be corrected. A refusal by the
  // host shows its own reason, a call that throws shows a general text, and `finally` ends the
  // loading state in both cases.
  const send = async () => {
    setIsSending(true);
    try {
      const answer = await host().friends.sendRequest({ username });
      if (!answer.success) toast.error(failureText(answer));
      else {
        setText('');
        toast.success(t('friendsSidebar.friendRequestSent'));
      }
    } catch {
      toast.error(t('friendsSidebar.failedToSendRequest'));
    } finally {
      setIsSending(false);
    }
  };
  const submit = (event: FormEvent) => {
    // Stops the browser from submitting the form itself, which would load the page anew.
    event.preventDefault();
    if (username && !isSending) void agree({ username, action: 'send', proceed: send });
  };

  return (
    <form onSubmit={submit}>
      <Input
        ref={inputRef}
        aria-label={t('friendsSidebar.addFriend')}
        placeholder={t('friendsSidebar.addFriendPlaceholder')}
        value={text}
        onChange={(event) => setText(event.target.value)}
        end={
          <IconButton
            type="submit"
            size="small"
            label={t('friendsSidebar.sendRequest')}
            disabled={!username}
            loading={isSending}
            className="-mr-2"
          >
            <SendHorizontal aria-hidden />
          </IconButton>
        }
      />
      {notice}
    </form>
  );
}
