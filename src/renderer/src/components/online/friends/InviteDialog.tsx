/*
 * Offers a text field and the list of friends for inviting users to one server. The text filters
 * the friends while typing, and submitting it invites that name, whether it belongs to a friend or
 * not. Both ways go through `send`, which lets one invitation run at a time and remembers its name
 * for the spinners.
 */
import { Plus, SendHorizontal } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import type { ServerRecord } from '#shared/types/server-record';
import { useTranslation } from '../../../locales/useTranslation';
import { Dialog } from '../../ui/Dialog';
import { IconButton } from '../../ui/IconButton';
import { Input } from '../../ui/Input';
import { UserAvatar } from '../shared/UserAvatar';
import { useInvite } from '../shared/useInvite';
import { useFriends } from './friend-entries';

interface Props {
  readonly server: ServerRecord;
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** Invites friends, or any user by name, to a server of this computer. */
export function InviteDialog({ server, open, onOpenChange }: Props) {
  const { t } = useTranslation('dashboard');
  const friends = useFriends();
  const invite = useInvite();
  const [search, setSearch] = useState('');
  // The name that is being invited, or `undefined` when no invitation runs. It serves as both the
  // lock and the source of the spinners.
  const [inviting, setInviting] = useState<string>();
  const typed = search.trim();
  // Ignores case, so "ada" matches the friend "Ada". With this, the submit button also shows a
  // spinner when the same name was invited from the list.
  const isTyped = (username: string) => username.toLowerCase() === typed.toLowerCase();
  // An empty field matches everyone, as every string includes the empty one. Friends that are
  // still loading are left out. If nobody remains, the list shows a hint that the whole name is
  // needed.
  const shown = friends.filter(
    ({ username, isLoading }) => !isLoading && username.toLowerCase().includes(typed.toLowerCase()),
  );

  // Returns whether the invitation was sent. A second call during a running one returns `false` at
  // once, without sending anything.
  const send = async (username: string, userId?: string) => {
    if (inviting !== undefined) return false;
    setInviting(username);
    const isSent = await invite(server, { username, userId });
    setInviting(undefined);
    return isSent;
  };
  // Prevents the browser's own form submission, which would reload the page. An empty or blank
  // field does nothing.
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (!typed) return;
    // A friend's stored spelling and id take priority over the typed text: " ada " becomes "Ada"
    // with her id. For any other user, the typed name goes out without an id. The field is cleared
    // only after success, so a name that failed can be corrected.
    const friend = friends.find(({ username }) => isTyped(username));
    if (await send(friend?.username ?? typed, friend?.id)) setSearch('');
  };

  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      width="small"
      title={t('inviteDialog.title')}
      description={t('inviteDialog.description')}
    >
      <form onSubmit={(event) => void submit(event)}>
        <Input
          aria-label={t('inviteDialog.searchPlaceholder')}
          placeholder={t('inviteDialog.searchPlaceholder')}
          value={search}
          onChange={(event) => setSearch(event.target.value)}
          end={
            <IconButton
              type="submit"
              size="small"
              label={t('inviteDialog.title')}
              disabled={!typed}
              loading={typed !== '' && inviting !== undefined && isTyped(inviting)}
              className="-mr-2"
            >
              <SendHorizontal aria-hidden />
            </IconButton>
          }
        />
      </form>
      <ul className="mt-3 flex min-h-44 flex-col">
        {shown.length === 0 && <li className="text-muted">{t('inviteDialog.needsWholeName')}</li>}
        {shown.map(({ id, username, status }) => (
          <li key={id} className="flex h-11 items-center gap-2.5">
            <UserAvatar userId={id} username={username} state={status} />
            <span className="min-w-0 flex-1">
              <span className="block truncate font-medium">{username}</span>
              {status && (
                <span className="block text-xs text-muted">
                  {t(status === 'online' ? 'friendsSidebar.online' : 'friendsSidebar.offline')}
                </span>
              )}
            </span>
            <IconButton
              label={`${t('inviteDialog.title')}: ${username}`}
              variant="soft"
              loading={inviting === username}
              onClick={() => void send(username, id)}
            >
              <Plus aria-hidden />
            </IconButton>
          </li>
        ))}
      </ul>
    </Dialog>
  );
}
