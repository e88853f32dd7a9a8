/*
 * Shows the details of one server from the cached backend rows and lets the user join, pin or
 * remove it. While the dialog is open, it requests the server's full row, and the owner's profile
 * once that row names an owner. The content therefore passes from a placeholder to the facts, with
 * the mods added when they are known. Removal takes one of two paths: members of the shared world
 * must confirm first, others leave at once. Both end in the same function, which reports success
 * and closes the dialog.
 */
import { ChevronDown, Package, Pin, PinOff } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { toast } from 'sonner';
import type { RequiredModRow } from '#shared/types/server-record';
import { useDialogWork } from '../../../hooks/useDialogWork';
import { useOnOpen } from '../../../hooks/useOnOpen';
import { isMember } from '../../../hooks/world-hosts';
import { modsForPlayers, versionTextOf } from '../../../lib/cloud-servers';
import { cx } from '../../../lib/cx';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { AccountNeeded } from '../../game/AccountNeeded';
import { JoinServerButton } from '../../game/JoinServerButton';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { IconButton } from '../../ui/IconButton';
import { Notice } from '../../ui/Notice';
import { Skeleton } from '../../ui/Skeleton';
import { ConfirmDialog } from '../shared-world/ConfirmDialog';
import { CloudAddress } from './CloudAddress';
import { useCloudServers, useProfiles } from './cloud-row-hooks';
import { leaveGroup } from './leave-group';
import { retryBackend } from './retry-backend';
import { ServerFacts } from './ServerFacts';
import { UserAvatar } from './UserAvatar';
import { useIsWhitelisted } from './useIsWhitelisted';
import { useQuickplayPins } from './useQuickplayPins';

/**
 * The caller owns the open state. It also controls loading: while it is false, neither the server
 * nor its owner is requested by id.
 */
interface Props {
  readonly serverId: string;
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  /** For lists of public servers that the user has not joined. */
  readonly hideRemoveButton?: boolean;
  /** The owner's name, if the caller knows it. */
  readonly ownerUsername?: string;
}

/**
 * Stands for "request nothing": with an empty list, useCloudServers leaves its subscription
 * disabled and useProfiles finds nobody missing.
 */
const NO_IDS: readonly string[] = [];

/** Another user's server: its owner, its address and its requirements. */
export function ExternalServerDetailDialog(props: Props) {
  const { serverId, open, onOpenChange, hideRemoveButton, ownerUsername } = props;
  const { t } = useTranslation('dashboard');
  // Undefined while the cache has no row for this id, so everything below must cope without a
  // server. A row from a list can be present but still lack required_mods.
  const server = useSupabaseCacheStore(({ snapshot }) => snapshot.servers.find(({ id }) => id === serverId));
  const owner = useSupabaseCacheStore(({ snapshot }) =>
    snapshot.users.find(({ id }) => id === server?.owner),
  );
  // The answer matters differently with and without a cached row. A row without mods is hidden
  // only during 'reading', so after 'failed' its other facts appear. Without a row, the
  // placeholder stays until 'read', and 'failed' turns it into a notice with a retry button.
  const reading = useCloudServers(open ? [serverId] : NO_IDS);
  // Lists are loaded without the mods. If the mods cannot be read, all other data is still shown.
  const needsPlaceholder =
    server?.required_mods === undefined && (server ? reading === 'reading' : reading !== 'read');
  // The owner's id comes from the server's row, so this request can only follow the first one.
  useProfiles(open && server ? [server.owner] : NO_IDS);
  const { pinned, changing, toggle } = useQuickplayPins();
  const {
    isBusy: isRemoving,
    during,
    close,
  } = useDialogWork({ item: serverId, open, onClose: () => onOpenChange(false) });
  const isWhitelisted = useIsWhitelisted(server, open);
  const isPinned = pinned.includes(serverId);
  /** Members may also host the world, and lose that right when they remove the server. */
  const isMemberHere = useSupabaseCacheStore(({ snapshot: { user, multihost_server_users: all } }) =>
    all.some((row) => row.server_id === serverId && row.user_id === user?.id && isMember(row)),
  );
  // Separate from the open state of the main dialog, because the confirmation is a second dialog
  // beside it.
  const [isAsking, setIsAsking] = useState(false);
  // Uses || so that empty names are skipped too: '' from the caller and 'mara' from the profile
  // give 'mara'. If both are empty, the result is undefined, which selects '?' for the avatar and
  // the text for an unknown owner.
  const ownerName = ownerUsername || owner?.username || undefined;
  const address = server?.server_url;

  // Reached directly from the footer button or through the confirmation. Running inside during()
  // ties the work to isRemoving, which puts the button into its loading state.
  const remove = async () => {
    // The button is disabled without a row, but the confirmation is not, and the row may leave the
    // cache while it is open.
    if (!server) return;
    await during(() =>
      leaveGroup({
        failureTitle: t('externalServerDetail.failedToRemoveServer'),
        // leaveGroup supplies keepsLastPlay; this callback only passes it on to the host together
        // with the server's id.
        leave: (keepsLastPlay) => host().externalServers.leave({ serverId, keepsLastPlay }),
        // The name comes from the row captured when the removal began, so the message can still
        // show it if the row has since left the cache.
        onLeft: () => {
          toast.success(t('externalServerDetail.serverRemoved'), {
            description: t('externalServerDetail.serverRemovedDesc', { serverName: server.server_name }),
          });
          close();
        },
      }),
    );
  };

  return (
    <>
      <Dialog
        open={open}
        onOpenChange={onOpenChange}
        title={server?.server_name || t('externalServerDetail.defaultServerName')}
        description={server && <ServerFacts server={server} />}
        footerNote={
          !hideRemoveButton && (
            <Button
              variant="quietDanger"
              className="-ml-3"
              disabled={!server}
              loading={isRemoving}
              onClick={() => (isMemberHere ? setIsAsking(true) : void remove())}
            >
              {t(isRemoving ? 'externalServerDetail.removing' : 'externalServerDetail.removeServer')}
            </Button>
          )
        }
        footer={
          <>
            <IconButton
              label={t(
                isPinned ? 'externalServerDetail.unpinFromQuickplay' : 'externalServerDetail.pinToQuickplay',
              )}
              disabled={!server}
              loading={changing !== undefined}
              onClick={() => server && void toggle(server)}
            >
              {isPinned ? <PinOff aria-hidden /> : <Pin aria-hidden />}
            </IconButton>
            <JoinServerButton
              server={server}
              ownerName={ownerName}
              origin="server_list"
              variant="main"
              label={t('externalServerDetail.join')}
              onJoined={() => onOpenChange(false)}
            />
          </>
        }
      >
        {needsPlaceholder ? (
          <DetailsPlaceholder isFailed={reading === 'failed'} />
        ) : (
          <>
            <dl className="flex flex-col gap-4">
              <Fact about={t('externalServerDetail.owner')}>
                <span className="flex items-center gap-2.5 font-medium">
                  <UserAvatar userId={server?.owner} username={ownerName ?? '?'} />
                  <span className="min-w-0 wrap-anywhere">
                    {ownerName ?? t('externalServerDetail.unknownOwner')}
                  </span>
                </span>
              </Fact>
              <Fact about={t('externalServerDetail.serverAddress')}>
                {address ? (
                  <CloudAddress address={address} className="-my-0.5 max-w-full" />
                ) : (
                  <span className="text-muted">{t('externalServerDetail.noAddressAvailable')}</span>
                )}
              </Fact>
            </dl>
            {server?.required_mods !== undefined && (
              <RequiredMods key={serverId} mods={modsForPlayers(server)} isShown={open} />
            )}
            {isWhitelisted && (
              <Notice
                form="line"
                tone="success"
                title={t('externalServerDetail.whitelisted')}
                className="mt-4"
              />
            )}
            {server && <AccountNeeded servers={[server]} className="mt-4" />}
          </>
        )}
      </Dialog>
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setIsAsking}
        title={`${t('externalServerDetail.removeServer')}: ${server?.server_name ?? ''}`}
        description={t('account.servers.confirmLeave')}
        confirmLabel={t('multiHost.footer.leaveServer')}
        onConfirm={() => void remove()}
      />
    </>
  );
}

/** Shown until the server's data has loaded. */
function DetailsPlaceholder({ isFailed }: { readonly isFailed: boolean }) {
  const { t } = useTranslation('dashboard');
  // Still reading, so there is nothing to retry yet.
  if (!isFailed) return <Skeleton className="h-28 rounded-xl" />;
  return (
    <Notice
      title={t('common.offline.silentTitle')}
      action={<Button onClick={retryBackend}>{t('errorPanel.tryAgain')}</Button>}
    />
  );
}

/**
 * Renders a dt and dd pair, so it belongs directly inside a dl.
 */
const Fact = ({ about, children }: { readonly about: string; readonly children: ReactNode }) => (
  <div>
    <dt className="mb-1.5 text-xs text-muted">{about}</dt>
    <dd>{children}</dd>
  </div>
);

interface ModsProps {
  readonly mods: readonly RequiredModRow[];
  readonly isShown: boolean;
}

/**
 * Expects a known list: the dialog leaves this component out while required_mods is undefined, so
 * an empty list really means that no mods are required. The dialog also keys it by server id, so
 * another server starts with a folded list.
 */
function RequiredMods({ mods, isShown }: ModsProps) {
  const { t } = useTranslation('dashboard');
  const [isOpen, setIsOpen] = useState(false);
  // Folds the list for a new opening of the dialog, which the key does not cover when the server
  // stays the same. It must stay above the early return, since hooks have to run in the same order
  // on every render.
  useOnOpen(isShown, () => setIsOpen(false));
  if (mods.length === 0) return <p className="mt-4 text-muted">{t('externalServerDetail.noModsRequired')}</p>;
  // The second line of a mod joins only the parts that exist: '1.2.0' and Minecraft '1.20.1' give
  // '1.2.0 • MC 1.20.1', and without a Minecraft version no separator is left over.
  return (
    <>
      <Button
        variant="quiet"
        className="mt-3 -ml-3"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        {t('externalServerDetail.requiredModsWithCount', { count: mods.length })}
        <ChevronDown className={cx('transition-transform', isOpen && 'rotate-180')} aria-hidden />
      </Button>
      {isOpen && (
        <ul aria-label={t('aria.requiredMods')} className="mt-1 flex flex-col">
          {mods.map((mod) => (
            <li key={`${mod.source} ${mod.id} ${mod.fileName}`} className="flex h-11 items-center gap-2.5">
              <ModIcon address={mod.icon_url} />
              <span className="min-w-0">
                <span className="block truncate font-medium">{mod.name}</span>
                <span className="block truncate text-xs text-muted">
                  {[versionTextOf(mod), mod.mcVersion && `MC ${mod.mcVersion}`].filter(Boolean).join(' • ')}
                </span>
              </span>
            </li>
          ))}
        </ul>
      )}
    </>
  );
}

/**
 * Only pictures from the catalogues are shown: other addresses chosen by the owner could track the user or
 * overload the window.
 */
const CATALOGUE_PICTURE = /^https:\/\/(?:cdn\.modrinth\.com|[\w-]+\.forgecdn\.net)\//;

/**
 * Falls back to the package symbol when the address is absent, does not match the pattern or fails
 * to load. The pattern requires https and a slash right after the host, so a longer host that
 * merely begins with cdn.modrinth.com is rejected.
 */
function ModIcon({ address }: { readonly address?: string }) {
  // Stays true as long as this icon is mounted. Folding the list removes the icons, so opening it
  // again gives the picture another try.
  const [isBroken, setIsBroken] = useState(false);
  return (
    <span className="grid size-8 shrink-0 place-items-center overflow-hidden rounded-lg bg-raised text-muted">
      {address && CATALOGUE_PICTURE.test(address) && !isBroken ? (
        <img src={address} alt="" className="size-full object-cover" onError={() => setIsBroken(true)} />
      ) : (
        <Package className="size-4" aria-hidden />
      )}
    </span>
  );
}
