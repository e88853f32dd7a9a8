/*
 * Shows the owner and the other members of one shared server, with a form to add a member by name
 * and a button on each other member to remove them. The rows come from `useMembers` and the names
 * from the cached snapshot; two realtime subscriptions run while the dialog is open. Adding and
 * removing do not edit the list here: they send the request, show a toast on success and leave the
 * rows to the hook. Removal passes through a confirmation dialog first.
 */
import { UserMinus, UserPlus } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { toast } from 'sonner';
import { useBusy } from '../../../hooks/useBusy';
import { useSupabaseRealtime } from '../../../hooks/useSupabaseRealtime';
import { useMembers } from '../../../hooks/world-hosts';
import { useTranslation } from '../../../locales/useTranslation';
import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { Badge } from '../../ui/Badge';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { IconButton } from '../../ui/IconButton';
import { Input } from '../../ui/Input';
import { UserAvatar } from '../shared/UserAvatar';
import { addMembers, findNewMember, removeMember } from '../shared-world/members';
import { RemoveMemberDialog } from '../shared-world/RemoveMemberDialog';
import { usernameOf } from '../shared-world/useSharedWorld';

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  /** The server's id in the backend. */
  readonly serverId: string;
  readonly serverName: string;
}

/** Lets the owner of a shared server choose its other hosts. */
export function ServerUserManagementDialog({ open, onOpenChange, serverId, serverName }: Props) {
  const { t } = useTranslation('common');
  const members = useMembers(serverId);
  const snapshot = useSupabaseCacheStore((state) => state.snapshot);
  const [typed, setTyped] = useState('');
  const { isBusy: isAdding, during } = useBusy();
  // Kept apart from `isAsking`, so the id remains when the question closes. The confirmation
  // dialog still has a person to show, and `remove` still knows whom to remove.
  const [memberToRemove, setMemberToRemove] = useState('');
  const [isAsking, setIsAsking] = useState(false);
  // Covers the member rows of this server alone; the second subscription has no such filter.
  useSupabaseRealtime({
    table: 'multihost_server_users',
    filters: [{ column: 'server_id', operator: 'eq', value: serverId }],
    enabled: open,
    options: { postSubscribeFetch: true },
  });
  useSupabaseRealtime({
    table: 'multihost_servers',
    enabled: open,
    options: { postSubscribeFetch: true },
  });

  const add = async (event: FormEvent) => {
    event.preventDefault();
    // A name made of spaces counts as empty, in line with the disabled state of the button.
    if (isAdding || !typed.trim()) return;
    // Both requests share one busy period, so the field stays read-only from the search to the end
    // of the adding.
    const answer = await during(async () => {
      const member = await findNewMember(serverId, typed);
      // The search has three outcomes: nothing usable, the word 'member' for somebody who is
      // already in, or a record that can be added. The first two are returned as they are, without
      // a second request.
      if (!member || member === 'member') return member;
      return (await addMembers(serverId, [member])) ? member : undefined;
    });
    // The typed text stays after a failed search or a failed adding, so the user can correct it or
    // try again.
    if (!answer) return;
    setTyped('');
    // The person is in the list already, so the field is cleared but no success is announced.
    if (answer === 'member') return;
    toast.success(t('account.serverUsers.addedSuccess'), {
      description: t('account.serverUsers.addedSuccessDesc', { username: answer.username }),
    });
  };
  const remove = async () => {
    // The id stands in for a name that the snapshot does not have.
    const username = usernameOf(memberToRemove, snapshot) || memberToRemove;
    // Ends without a success message if the member was not removed; the first argument is the
    // title for that failure.
    if (!(await removeMember(t('account.serverUsers.failedToRemove'), serverId, memberToRemove))) return;
    toast.success(t('account.serverUsers.removedSuccess'), {
      description: t('account.serverUsers.removedSuccessDesc', { username }),
    });
  };

  // Undefined if no row is marked as owner, for example while the list is empty; a text then takes
  // the place of the owner. With three rows and one owner, the heading of the others shows 2.
  const [owner] = members.filter(({ is_owner }) => is_owner);
  const others = members.filter(({ is_owner }) => !is_owner);
  // Returns the avatar and the name without a wrapper. The owner line, the list rows and the
  // confirmation each supply their own flex row, which the truncated name needs.
  const person = (userId: string) => {
    const username = usernameOf(userId, snapshot) || userId;
    return (
      <>
        <UserAvatar userId={userId} username={username} size="small" />
        <span title={username} className="min-w-0 flex-1 truncate font-medium">
          {username}
        </span>
      </>
    );
  };
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title={t('account.serverUsers.title', { serverName })}
      description={t('dashboard:multiHost.users.friendsOnly')}
      height={440}
      footer={
        <form onSubmit={(event) => void add(event)} className="flex w-full gap-2">
          <div className="min-w-0 flex-1">
            <Input
              aria-label={t('account.serverUsers.placeholder')}
              placeholder={t('account.serverUsers.placeholder')}
              value={typed}
              readOnly={isAdding}
              onChange={(event) => setTyped(event.target.value)}
            />
          </div>
          <Button type="submit" variant="main" disabled={!typed.trim()} loading={isAdding}>
            <UserPlus aria-hidden />
            {t('account.serverUsers.btnAdd')}
          </Button>
        </form>
      }
    >
      <h3 className="text-xs text-muted">{t('account.serverUsers.ownerHeading')}</h3>
      <div className="flex h-10 items-center gap-2.5">
        {owner ? (
          <>
            {person(owner.user_id)}
            <Badge>{t('account.serverUsers.ownerBadge')}</Badge>
          </>
        ) : (
          <p className="text-muted">{t('account.serverUsers.noOwner')}</p>
        )}
      </div>
      <h3 className="mt-3 text-xs text-muted">
        {t('account.serverUsers.membersHeading')} ({others.length})
      </h3>
      {others.length === 0 && <p className="py-2.5 text-muted">{t('account.serverUsers.noMembers')}</p>}
      <ul>
        {others.map(({ user_id }) => (
          <li key={user_id} className="flex h-10 items-center gap-2.5">
            {person(user_id)}
            <IconButton
              label={t('account.serverUsers.removeTitle', {
                username: usernameOf(user_id, snapshot) || user_id,
              })}
              onClick={() => {
                // React applies both updates in one render, so the question opens with the right
                // person.
                setMemberToRemove(user_id);
                setIsAsking(true);
              }}
            >
              <UserMinus aria-hidden />
            </IconButton>
          </li>
        ))}
      </ul>
      <RemoveMemberDialog
        cloudServerId={serverId}
        userId={memberToRemove}
        open={isAsking}
        onOpenChange={setIsAsking}
        onConfirm={() => void remove()}
      >
        <div className="flex items-center gap-2.5">{person(memberToRemove)}</div>
      </RemoveMemberDialog>
    </Dialog>
  );
}
