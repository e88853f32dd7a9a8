/*
 * Lists the members of a shared world and gives its owner the controls to add and remove them. A
 * click on a row's remove button stores the member's id and opens a question, and only its
 * confirmation starts the removal. The list itself is not edited here: it is drawn from the
 * members in the given world, so a removed member disappears when that data changes. Names are not
 * part of the membership rows and are looked up by id in the cache store.
 */
import { UserPlus, X } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import type { MultihostMembershipRow } from '#shared/types/backend-rows';
import { useTranslation } from '../../../locales/useTranslation';
import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { Badge } from '../../ui/Badge';
import { Button } from '../../ui/Button';
import { Card } from '../../ui/Card';
import { IconButton } from '../../ui/IconButton';
import { ScrollArea } from '../../ui/ScrollArea';
import { AddUsersDialog } from './AddUsersDialog';
import { MemberFace } from './MemberFace';
import { removeMember } from './members';
import { RemoveMemberDialog } from './RemoveMemberDialog';
import { type SharedWorld, usernameOf } from './useSharedWorld';

/** The members who may host this world. Its owner manages them. */
export function MultiHostUsers({ world }: { readonly world: SharedWorld }) {
  const { t } = useTranslation('dashboard');
  const { cloudServerId, members, isOwner, worldState } = world;
  const [isAdding, setIsAdding] = useState(false);
  // Kept apart from the open flag, so that closing the question does not clear the id. The dialog
  // can still show the member's name while it closes, and the removal still knows whom to remove.
  const [memberToRemove, setMemberToRemove] = useState('');
  const [isAsking, setIsAsking] = useState(false);

  // Runs after the confirmation and takes the id from state. The success message is shown only if
  // the removal reports success; the text for a failure is handed over with the call.
  const remove = async () => {
    if (await removeMember(t('multiHost.toast.failedToRemoveUser'), cloudServerId, memberToRemove)) {
      toast.success(t('multiHost.toast.userRemovedTitle'), {
        description: t('multiHost.toast.userRemovedDesc'),
      });
    }
  };
  // Users who are not the owner get neither the add button nor the remove buttons. Both dialogs
  // stay mounted and are shown through their open flags.
  return (
    <Card className="flex min-h-0 min-w-0 flex-col">
      <div className="flex h-12 shrink-0 items-center justify-between gap-2 pr-2 pl-4">
        <h3 className="font-semibold">{t('multiHost.users.title')}</h3>
        {isOwner && (
          <Button variant="quiet" onClick={() => setIsAdding(true)}>
            <UserPlus aria-hidden />
            {t('multiHost.users.addUsers')}
          </Button>
        )}
      </div>
      {members.length > 0 ? (
        // High enough for five members, and as high as the card beside it.
        <ScrollArea fade className="h-40 flex-auto">
          <ul className="px-4 pb-2">
            {members.map((member) => (
              <Member
                key={member.user_id}
                member={member}
                isHost={worldState.holder?.id === member.user_id}
                onRemove={
                  isOwner && !member.is_owner
                    ? () => {
                        // The id is set together with the open flag, so the question never opens
                        // with the member of an earlier click.
                        setMemberToRemove(member.user_id);
                        setIsAsking(true);
                      }
                    : undefined
                }
              />
            ))}
          </ul>
        </ScrollArea>
      ) : (
        <div className="px-4 pb-4">
          <p>{t('multiHost.users.noMembersYet')}</p>
          <p className="text-xs text-muted">{t('multiHost.users.addUsersToManage')}</p>
        </div>
      )}
      <AddUsersDialog cloudServerId={cloudServerId} open={isAdding} onOpenChange={setIsAdding} />
      <RemoveMemberDialog
        cloudServerId={cloudServerId}
        userId={memberToRemove}
        open={isAsking}
        onOpenChange={setIsAsking}
        onConfirm={() => void remove()}
      >
        <MemberName userId={memberToRemove} />
      </RemoveMemberDialog>
    </Card>
  );
}

/**
 * Takes only an id, because the question knows the member to remove by id and not by row. It shows
 * the same face and name as the list.
 */
function MemberName({ userId }: { readonly userId: string }) {
  const name = useSupabaseCacheStore(({ snapshot }) => usernameOf(userId, snapshot));
  return (
    <div className="flex items-center gap-2.5">
      <MemberFace userId={userId} name={name} size="small" />
      <strong className="min-w-0 truncate font-medium">{name}</strong>
    </div>
  );
}

/**
 * What one row needs from the list. The name is missing on purpose, as the row looks it up itself.
 */
interface MemberProps {
  readonly member: MultihostMembershipRow;
  /** The member hosts the world now. */
  readonly isHost: boolean;
  /**
   * Leaving this out hides the remove button. The list does so for the owner's own row and
   * whenever the viewer is not the owner.
   */
  readonly onRemove?: () => void;
}

function Member({ member: { user_id, is_owner }, isHost, onRemove }: MemberProps) {
  const { t } = useTranslation('dashboard');
  // Read from the cache in each row, so a name that arrives or changes later updates the row
  // without a new list of members.
  const username = useSupabaseCacheStore(({ snapshot }) => usernameOf(user_id, snapshot));
  return (
    <li className="group flex h-8 items-center gap-2.5">
      <MemberFace userId={user_id} name={username} size="small" state={isHost ? 'online' : undefined} />
      <span title={username} className="min-w-0 flex-1 truncate font-medium">
        {username}
      </span>
      {is_owner && <Badge>{t('multiHost.users.ownerBadge')}</Badge>}
      {onRemove && (
        <IconButton
          size="small"
          label={t('multiHost.users.removeUserTitle', { username })}
          className="-mr-1 [@media(hover)]:not-group-hover:not-focus-visible:opacity-0"
          onClick={onRemove}
        >
          <X aria-hidden />
        </IconButton>
      )}
    </li>
  );
}
