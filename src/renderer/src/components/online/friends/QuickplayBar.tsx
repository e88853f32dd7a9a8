/*
 * Shows a row of servers of other users in two groups, pinned and recently joined. The ids come
 * from the pins and from the store of joined servers, `useCloudServers` is asked for them, and the
 * rows are then looked up in the shared snapshot. Groups without a tile disappear, and if none is
 * left, a text or placeholder explains why. A click on a tile opens the detail dialog for that
 * server.
 */
import { Server } from 'lucide-react';
import { Fragment, Suspense, useState } from 'react';
import type { CloudServerRow } from '#shared/types/backend-rows';
import { cx } from '../../../lib/cx';
import { loadLater } from '../../../lib/load-later';
import { useTranslation } from '../../../locales/useTranslation';
import { useRecentlyJoinedStore } from '../../../stores/useRecentlyJoinedStore';
import { selectAccount, selectUser, useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { Avatar } from '../../ui/Avatar';
import { Skeleton } from '../../ui/Skeleton';
import { Tooltip } from '../../ui/Tooltip';
import { useCloudServers, useProfiles } from '../shared/cloud-row-hooks';
import { useQuickplayPins } from '../shared/useQuickplayPins';

const ExternalServerDetailDialog = loadLater(
  async () => (await import('../shared/ExternalServerDetailDialog')).ExternalServerDetailDialog,
);

/** Other users' servers that the user has pinned or joined, at the bottom of the home screen. */
export function QuickplayBar() {
  const { t } = useTranslation('dashboard');
  const user = useSupabaseCacheStore(selectUser);
  const rows = useSupabaseCacheStore(({ snapshot }) => snapshot.servers);
  const { pinned: pinnedIds } = useQuickplayPins();
  const joined = useRecentlyJoinedStore((state) => state.servers);
  // A pinned server isn't repeated as a recent one. With the pin `a` and the joined servers `b`,
  // `a`, `c`, the recent ids are `b`, `c`, and `ids` is `a`, `b`, `c`.
  const recentIds = joined.map(({ id }) => id).filter((id) => !pinnedIds.includes(id));
  const ids = [...pinnedIds, ...recentIds];
  const reading = useCloudServers(ids);
  // The pins are stored in the account.
  const isProfileMissing = useSupabaseCacheStore((state) =>
    Boolean(selectAccount(state) && !selectUser(state)),
  );
  const isOutOfReach = useSupabaseCacheStore(({ snapshot }) => snapshot.isOutOfReach === true);

  const byId = new Map(rows.map((row) => [row.id, row]));
  // Follows the order of the ids, not that of the rows. Ids without a row, and servers that belong
  // to the user, give an empty array, which `flatMap` drops. A group can thus be shorter than its
  // list of ids, or empty.
  const tiles = (ids: readonly string[]) =>
    ids.flatMap((id) => {
      const row = byId.get(id);
      return row && row.owner !== user?.id ? row : [];
    });
  // Without the account, it is unknown which of the recent servers are pinned.
  const groups = (
    isProfileMissing && !isOutOfReach
      ? []
      : [
          { label: t('quickplayBar.pinned'), servers: tiles(pinnedIds) },
          { label: t('quickplayBar.recent'), servers: tiles(recentIds) },
        ]
  ).filter(({ servers }) => servers.length > 0);
  // Asks for the profiles of the owners of visible servers only, so it has to come after the
  // filtering.
  useProfiles(groups.flatMap(({ servers }) => servers.map(({ owner }) => owner)));

  // Used only when no group is left. The default text is right if there are no ids, or if they
  // have been read and gave no tile.
  let nothing = <p className="text-muted">{t('quickplayBar.noQuickplayServers')}</p>;
  // Here the emptiness may be temporary: the profile is missing, or there are ids that haven't
  // been read. An unreachable backend or a failed read gives a text, anything else a placeholder.
  // With two ids, a reachable backend and a read that hasn't finished or failed, the placeholder
  // appears.
  if (isProfileMissing || (ids.length > 0 && reading !== 'read')) {
    nothing =
      isOutOfReach || reading === 'failed' ? (
        <p className="text-muted">{t('quickplayBar.notRead')}</p>
      ) : (
        <Skeleton className="h-7 w-48" />
      );
  }

  // Keeps the id after closing, so that the dialog stays mounted with its server while `isOpen`
  // alone changes.
  const [opened, setOpened] = useState<string>();
  const [isOpen, setIsOpen] = useState(false);
  const open = ({ id }: CloudServerRow) => {
    setOpened(id);
    setIsOpen(true);
  };

  return (
    <section
      aria-label={t('quickplayBar.quickplay')}
      onWheel={({ currentTarget, deltaY }) => {
        // The row overflows sideways and its scrollbar is hidden, so the vertical wheel moves it:
        // a `deltaY` of 100 scrolls 100 pixels to the right.
        currentTarget.scrollLeft += deltaY;
      }}
      className="flex h-14 shrink-0 items-center gap-1 overflow-x-auto border-t bg-surface px-5 [scrollbar-width:none]"
    >
      {groups.length === 0 && nothing}
      {groups.length > 0 && (
        <h2 className="mr-3 shrink-0 border-r pr-4 font-semibold whitespace-nowrap max-[1000px]:sr-only">
          {t('quickplayBar.quickplay')}
        </h2>
      )}
      {groups.map(({ label, servers }) => (
        <Fragment key={label}>
          <h3 className="mr-1 shrink-0 text-xs text-muted [ul+&]:ml-3">{label}</h3>
          {/* `contents` puts the tiles of all groups into the same row, so that all names shrink together. */}
          <ul className="contents">
            {servers.map((server) => (
              <li key={server.id} className="min-w-10">
                <Tile server={server} onOpen={() => open(server)} />
              </li>
            ))}
          </ul>
        </Fragment>
      ))}
      {opened !== undefined && (
        <Suspense>
          <ExternalServerDetailDialog serverId={opened} open={isOpen} onOpenChange={setIsOpen} />
        </Suspense>
      )}
    </section>
  );
}

interface TileProps {
  readonly server: CloudServerRow;
  readonly onOpen: () => void;
}

/**
 * A server without a name, or with a blank one, gets a general icon, because the avatar is made
 * from the name. In a narrow window the name beside the picture is hidden, and the tooltip and the
 * label still carry it.
 */
function Tile({ server: { server_name: name, version, status }, onOpen }: TileProps) {
  // Any other status, or none, mutes the name and leaves the avatar without a state, instead of
  // marking it as offline.
  const isOnline = status === 'online';
  return (
    <Tooltip
      text={
        <>
          <span className="block font-medium">{name}</span>
          {version}
        </>
      }
    >
      <button
        type="button"
        aria-label={name}
        onClick={onOpen}
        className="flex h-10 max-w-full items-center gap-2 rounded-lg px-1.5 font-medium transition-colors hover:bg-raised"
      >
        {name?.trim() ? (
          <Avatar square name={name} state={isOnline ? 'online' : undefined} className="size-7!" />
        ) : (
          <Server className="size-6 text-muted" aria-hidden />
        )}
        <span className={cx('max-w-40 truncate max-[1000px]:hidden', !isOnline && 'text-muted')}>{name}</span>
      </button>
    </Tooltip>
  );
}
