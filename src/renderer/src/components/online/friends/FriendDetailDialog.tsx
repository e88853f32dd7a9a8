/*
 * Shows one friend with the servers they own, and starts joining, pinning, inviting and removing.
 * The friend's profile and servers are read from the cache store, so the dialog follows changes
 * there, while the loading hook only tells how far the reading is. Each list item loads the
 * details of its own server once it is expanded. The invite dialog and the confirmation are
 * siblings of the main dialog and have their own open states, so the invite dialog can be open
 * after the main one has closed.
 */
import { ChevronDown, Pin, PinOff, Send, UserMinus } from 'lucide-react';
import { useMemo, useState } from 'react';
import { toast } from 'sonner';
import type { CloudServerRow } from '#shared/types/backend-rows';
import { useDialogWork } from '../../../hooks/useDialogWork';
import { useOnOpen } from '../../../hooks/useOnOpen';
import { attempt } from '../../../lib/attempt';
import { isOnline, modsForPlayers } from '../../../lib/cloud-servers';
import { cx } from '../../../lib/cx';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { useServerListStore } from '../../../stores/useServerListStore';
import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { AccountNeeded } from '../../game/AccountNeeded';
import { JoinServerButton } from '../../game/JoinServerButton';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { IconButton } from '../../ui/IconButton';
import { Notice } from '../../ui/Notice';
import { Skeleton } from '../../ui/Skeleton';
import { StatusDot } from '../../ui/StatusDot';
import { Tooltip } from '../../ui/Tooltip';
import { CloudAddress } from '../shared/CloudAddress';
import { type Reading, useCloudServers, useCloudServersOf } from '../shared/cloud-row-hooks';
import { retryBackend } from '../shared/retry-backend';
import { ServerFacts } from '../shared/ServerFacts';
import { UserAvatar } from '../shared/UserAvatar';
import { useQuickplayPins } from '../shared/useQuickplayPins';
import { ConfirmDialog } from '../shared-world/ConfirmDialog';
import type { FriendEntry } from './friend-entries';
import { InviteToServerDialog } from './InviteToServerDialog';

/**
 * One shared array, so that collapsed items pass the same reference in every render.
 */
const NO_IDS: readonly string[] = [];

interface Props {
  /** The friend's data when the dialog was opened. */
  readonly friend: FriendEntry;
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** A friend with their servers, and buttons to invite or remove the friend. */
export function FriendDetailDialog({ friend, open, onOpenChange }: Props) {
  const { t } = useTranslation('dashboard');
  const profile = useSupabaseCacheStore(({ snapshot }) => snapshot.users.find(({ id }) => id === friend.id));
  // The name in the store wins over the one from the time of opening. An empty name counts as
  // missing.
  const username = profile?.username || friend.username;
  const isOutOfReach = useSupabaseCacheStore(({ snapshot }) => snapshot.isOutOfReach === true);
  const isThere = profile?.status === 'online';
  const rows = useSupabaseCacheStore(({ snapshot }) => snapshot.servers);
  // Servers that are online come first: for an offline a and an online b the result is 1 - 0 = 1,
  // which puts b before a. Servers with the same state keep their order from the store. `filter`
  // makes a new array, so `sort` does not reorder the array in the store.
  const servers = useMemo(
    () =>
      rows
        .filter(({ owner }) => owner === friend.id)
        .sort((a, b) => Number(isOnline(b)) - Number(isOnline(a))),
    [rows, friend.id],
  );
  const reading = useCloudServersOf(friend.id, open);
  // An invitation needs a server in this computer's own list; the friend's servers do not count.
  const hasServers = useServerListStore((state) => state.servers.length > 0);
  const { pinned, changing, toggle } = useQuickplayPins();
  // The ids of the servers whose details are shown. The set is emptied on opening, so the details
  // start collapsed.
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  useOnOpen(open, () => setExpanded(new Set()));
  const [isInviting, setIsInviting] = useState(false);
  const [isAsking, setIsAsking] = useState(false);
  const {
    isBusy: isRemoving,
    during,
    close,
  } = useDialogWork({ item: friend.id, open, onClose: () => onOpenChange(false) });

  // `delete` tells whether the id was in the set, so one call both removes and checks. From {a,
  // b}, toggling a gives {b}; toggling it again finds nothing to delete and adds it. The change is
  // made in a copy, because React skips the update when it gets the same set back.
  const toggleServerExpanded = (id: string) =>
    setExpanded((before) => {
      const next = new Set(before);
      if (!next.delete(id)) next.add(id);
      return next;
    });
  // The invite dialog gets its open state from this component. The parent must therefore keep the
  // component mounted after `onOpenChange(false)`, or the state is lost and the invite dialog does
  // not appear.
  const invite = () => {
    onOpenChange(false);
    setIsInviting(true);
  };
  const remove = async () => {
    const isRemoved = await during(() =>
      attempt(t('friendDetail.failedToRemoveFriend'), () =>
        host().friends.remove({ friendUserId: friend.id }),
      ),
    );
    // After a failure the dialog stays open, so the user can try again. The success message and
    // the closing belong only to a finished removal.
    if (!isRemoved) return;
    toast.success(t('friendDetail.friendRemoved'), {
      description: t('friendDetail.friendRemovedDesc', { username }),
    });
    close();
  };

  // Used in two places of the footer: by itself when there is a server to invite to, or disabled
  // inside a focusable wrapper whose tooltip gives the reason.
  const inviteButton = (
    <Button variant="main" disabled={!hasServers} onClick={invite}>
      <Send aria-hidden />
      {t('friendDetail.inviteToServer')}
    </Button>
  );
  // The status is left out without a profile, and also while the backend is out of reach, because
  // the cached status may be outdated then. Cached servers are listed in any case; the reading
  // matters only when there are none.
  return (
    <>
      <Dialog
        open={open}
        onOpenChange={onOpenChange}
        title={username}
        header={
          <div className="flex items-center gap-3">
            <UserAvatar userId={friend.id} username={username} size="large" />
            <div className="min-w-0">
              <h2 className="truncate text-base font-semibold">{username}</h2>
              {profile && !isOutOfReach && (
                <StatusDot state={isThere ? 'online' : 'offline'}>
                  {t(isThere ? 'friendsSidebar.online' : 'friendsSidebar.offline')}
                </StatusDot>
              )}
            </div>
          </div>
        }
        footerNote={
          <Button
            variant="quietDanger"
            className="-ml-3"
            loading={isRemoving}
            onClick={() => setIsAsking(true)}
          >
            <UserMinus aria-hidden />
            {t('friendDetail.removeFriend')}
          </Button>
        }
        footer={
          hasServers ? (
            inviteButton
          ) : (
            <Tooltip text={t('friendDetail.addServerToInvite')}>
              {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a disabled button cannot show its tooltip itself */}
              <span tabIndex={0} className="rounded-lg">
                {inviteButton}
              </span>
            </Tooltip>
          )
        }
      >
        <h3 className="mb-2 text-xs text-muted">{t('friendDetail.serversHeading')}</h3>
        {servers.length === 0 && <NoServers reading={reading} />}
        <ul className="flex flex-col gap-2">
          {servers.map((server) => (
            <ServerListItem
              key={server.id}
              server={server}
              ownerName={username}
              isExpanded={expanded.has(server.id)}
              isPinned={pinned.includes(server.id)}
              isPinning={changing === server.id}
              onTogglePin={() => void toggle(server)}
              onToggleExpanded={() => toggleServerExpanded(server.id)}
            />
          ))}
        </ul>
        <AccountNeeded servers={servers} className="mt-3" />
      </Dialog>
      <InviteToServerDialog
        userId={friend.id}
        username={username}
        open={isInviting}
        onOpenChange={setIsInviting}
      />
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setIsAsking}
        title={`${t('friendDetail.removeFriend')}: ${username}`}
        description={t('friendDetail.confirmRemove')}
        confirmLabel={t('friendDetail.removeFriend')}
        onConfirm={() => void remove()}
      />
    </>
  );
}

/**
 * Only a finished reading proves that the friend has no servers. What is neither 'read' nor
 * 'reading' is treated as a failure and gets a retry button.
 */
function NoServers({ reading }: { readonly reading: Reading }) {
  const { t } = useTranslation('dashboard');
  if (reading === 'read') return <p>{t('friendDetail.noServersYet')}</p>;
  if (reading === 'reading') return <Skeleton className="h-18 rounded-xl" />;
  return (
    <Notice
      title={t('common.offline.silentTitle')}
      action={<Button onClick={retryBackend}>{t('errorPanel.tryAgain')}</Button>}
    />
  );
}

interface ItemProps {
  readonly server: CloudServerRow;
  readonly ownerName: string;
  readonly isExpanded: boolean;
  readonly isPinned: boolean;
  /**
   * True while the pin of this server is being changed; the pin button shows it as loading.
   */
  readonly isPinning: boolean;
  readonly onTogglePin: () => void;
  readonly onToggleExpanded: () => void;
}

function ServerListItem(props: ItemProps) {
  const { server, ownerName, isExpanded, isPinned, isPinning, onTogglePin, onToggleExpanded } = props;
  const { t } = useTranslation('dashboard');
  // The hook has to run in every render, so a collapsed item passes an empty list instead of
  // skipping the call.
  useCloudServers(isExpanded ? [server.id] : NO_IDS); // loads the row with its mods
  // An undefined `required_mods` means that the column is not loaded yet, while null counts as
  // read. The details then have three cases: a placeholder while it is undefined, the text for
  // none at a count of 0, and the number at a count such as 3.
  const areModsRead = server.required_mods !== undefined;
  // This also runs for rows whose mods are not loaded, so `modsForPlayers` must accept them. The
  // count is not shown until `areModsRead` is true.
  const { length: count } = modsForPlayers(server);
  return (
    <li className="rounded-xl border p-3">
      <div className="flex items-center gap-1">
        <div className="min-w-0 flex-1">
          <h4 className="truncate font-semibold" title={server.server_name}>
            {server.server_name}
          </h4>
          <ServerFacts server={server} />
        </div>
        <IconButton
          label={t(isPinned ? 'friendDetail.unpinFromQuickplay' : 'friendDetail.pinToQuickplay')}
          aria-description={server.server_name}
          loading={isPinning}
          onClick={onTogglePin}
        >
          {isPinned ? <PinOff aria-hidden /> : <Pin aria-hidden />}
        </IconButton>
        <IconButton
          label={t(isExpanded ? 'friendDetail.hideDetails' : 'friendDetail.showDetails')}
          aria-description={server.server_name}
          aria-expanded={isExpanded}
          onClick={onToggleExpanded}
        >
          <ChevronDown className={cx('transition-transform', isExpanded && 'rotate-180')} aria-hidden />
        </IconButton>
        <JoinServerButton
          server={server}
          ownerName={ownerName}
          origin="friends_tab"
          variant="soft"
          label={t('friendDetail.play')}
          className="ml-1"
        />
      </div>
      {isExpanded && (
        <dl className="mt-2 grid grid-cols-[auto_1fr] items-center gap-x-3 border-t pt-2 text-xs">
          <dt className="text-muted">{t('friendDetail.addressLabel')}</dt>
          <dd className="flex h-6 min-w-0 items-center">
            {server.server_url ? <CloudAddress address={server.server_url} /> : '—'}
          </dd>
          <dt className="text-muted">{t('friendDetail.requiredModsLabel')}</dt>
          <dd>
            {areModsRead ? (
              count ? (
                t('friendDetail.modsCount', { count })
              ) : (
                t('friendDetail.none')
              )
            ) : (
              <Skeleton className="h-4 w-16" />
            )}
          </dd>
        </dl>
      )}
    </li>
  );
}
