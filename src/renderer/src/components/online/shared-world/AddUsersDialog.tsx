/*
 * Collects users in a local list and adds them to a shared world in one request. Submitting the
 * form looks up the typed name and appends the result to the list; the main button then sends the
 * whole list and, on success, empties it and closes the dialog. One state names the running
 * action, and the field, the buttons and their labels all follow it.
 */
import { Plus, X } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { toast } from 'sonner';
import { whileBusy } from '../../../hooks/useBusy';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { Field } from '../../ui/Field';
import { IconButton } from '../../ui/IconButton';
import { Input } from '../../ui/Input';
import { MemberFace } from './MemberFace';
import { addMembers, findNewMember, type PendingMember } from './members';

interface Props {
  readonly cloudServerId: string;
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** Looks up each name, and then adds all users together. The list is kept when the dialog closes. */
export function AddUsersDialog({ cloudServerId, open, onOpenChange }: Props) {
  const { t } = useTranslation('dashboard');
  const [typed, setTyped] = useState('');
  const [pending, setPending] = useState<readonly PendingMember[]>([]);
  // Undefined while nothing runs.
  const [work, setWork] = useState<'verifying' | 'adding'>();

  // Marks the given kind of work as running for as long as the promise takes, and passes on its
  // answer. The comma in <Answer,> is needed because a .tsx file would read <Answer> as a JSX tag.
  const during = <Answer,>(kind: typeof work, run: () => Promise<Answer>) =>
    whileBusy((isBusy) => setWork(isBusy ? kind : undefined), run);
  const verify = async (event: FormEvent) => {
    // Without this, the browser would submit the form itself and reload the page.
    event.preventDefault();
    const username = typed.trim();
    if (work || !username) return;
    // Compares without case, so typing "ALEX" when "Alex" is listed shows a note and clears the
    // field without a lookup.
    if (pending.some((other) => other.username.toLowerCase() === username.toLowerCase())) {
      toast(t('multiHost.toast.alreadyAddedTitle'), {
        description: t('multiHost.toast.alreadyInList', { username }),
      });
      return setTyped('');
    }
    const newMember = await during('verifying', () => findNewMember(cloudServerId, username));
    // Without an answer the typed name stays in the field, so that the user can correct it or try
    // again.
    if (!newMember) return;
    setTyped('');
    // The answer 'member' stands for someone who needs no adding: the field is cleared, but the
    // list stays as it is. The list is updated from its latest value because entries can still be
    // removed during the lookup.
    if (newMember !== 'member') setPending((before) => [...before, newMember]);
  };
  const add = async () => {
    // Sends the list as it was at the click. Removing entries and submitting names are disabled
    // meanwhile, so the count in the message below matches what was sent.
    const isDone = await during('adding', () => addMembers(cloudServerId, pending));
    // On failure the dialog stays open with its list, ready for another try.
    if (!isDone) return;
    toast.success(t('multiHost.toast.usersAddedTitle'), {
      description: t('multiHost.toast.usersAddedDesc', { count: pending.length }),
    });
    // Closing alone would keep the added users in the list for the next opening.
    setPending([]);
    onOpenChange(false);
  };

  const count = pending.length;
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title={t('multiHost.users.modalTitle')}
      description={t('multiHost.users.modalDesc')}
      footer={
        <>
          <Button variant="quiet" disabled={work === 'adding'} onClick={() => onOpenChange(false)}>
            {t('multiHost.users.cancel')}
          </Button>
          <Button
            variant="main"
            disabled={count === 0}
            loading={work === 'adding'}
            onClick={() => void add()}
          >
            {work === 'adding' ? t('multiHost.users.adding') : t('multiHost.users.addUsersCount', { count })}
          </Button>
        </>
      }
    >
      <form onSubmit={(event) => void verify(event)} className="flex items-end gap-2">
        <Field label={t('multiHost.users.usernameLabel')} className="min-w-0 flex-1">
          <Input
            value={typed}
            readOnly={work !== undefined}
            placeholder={t('multiHost.users.usernamePlaceholder')}
            onChange={(event) => setTyped(event.target.value)}
          />
        </Field>
        <Button type="submit" disabled={!typed.trim() || work === 'adding'} loading={work === 'verifying'}>
          <Plus aria-hidden />
          {t(work === 'verifying' ? 'multiHost.users.verifying' : 'multiHost.users.add')}
        </Button>
      </form>
      <p className="mt-2 text-xs text-muted">{t('multiHost.users.friendsOnly')}</p>
      {count > 0 && (
        <section className="mt-4">
          <h3 className="text-xs text-muted">{t('multiHost.users.usersToBeAdded', { count })}</h3>
          <ul>
            {pending.map(({ userId, username }) => (
              <li key={userId} className="flex h-10 items-center gap-2.5 border-b last:border-b-0">
                <MemberFace userId={userId} name={username} size="small" />
                <span title={username} className="min-w-0 flex-1 truncate font-medium">
                  {username}
                </span>
                <span className="text-xs text-muted">{t('multiHost.users.readyToAdd')}</span>
                <IconButton
                  size="small"
                  label={t('multiHost.users.removeUserTitle', { username })}
                  disabled={work === 'adding'}
                  onClick={() => setPending(pending.filter((other) => other.userId !== userId))}
                >
                  <X aria-hidden />
                </IconButton>
              </li>
            ))}
          </ul>
        </section>
      )}
    </Dialog>
  );
}
