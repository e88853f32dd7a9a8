/*
 * Draws one public server as a grid line, and a placeholder line on the same grid. The row keeps
 * no state: the server and its pin flags come in as props, and clicks go out through callbacks.
 * The name button opens the server, the pin button toggles its pin, and the join button hands what
 * it read to onRead together with the row's id, so that the owner of the list can replace or
 * remove that entry.
 */
import { Pin, Users } from 'lucide-react';
import { memo } from 'react';
import type { CloudServerRow } from '#shared/types/backend-rows';
import type { PublicServer } from '#shared/types/contract/online/social';
import { cx } from '../../../lib/cx';
import { formatServerTypeLabel } from '../../../lib/server-types';
import { useTranslation } from '../../../locales/useTranslation';
import { JoinServerButton } from '../../game/JoinServerButton';
import { IconButton } from '../../ui/IconButton';
import { Landscape } from '../../ui/pictures/Landscape';
import { Skeleton } from '../../ui/Skeleton';
import { StatusDot } from '../../ui/StatusDot';

/** Used for servers that do not report their limit. */
const DEFAULT_MAX_PLAYERS = 20;

/** One line with columns. When space is short, status and version move below the name. */
const ROW =
  'grid min-h-14 grid-cols-[2.25rem_minmax(0,1fr)_6.5rem_11rem_5.5rem_2rem_auto] items-center gap-x-3 border-b px-3 py-2 last:border-b-0 @max-[54rem]:grid-cols-[2.25rem_minmax(0,1fr)_6.5rem_9rem_5rem_2rem_auto]';
/**
 * From 54rem up, a fact is centred across both lines of the row. Below that it moves to the second
 * line, which frees columns 2 to 4 of the first line for the name; the heading's column end relies
 * on this.
 */
const FACT =
  'row-span-2 row-start-1 @max-[54rem]:row-span-1 @max-[54rem]:row-start-2 @max-[54rem]:self-start';

interface Props {
  readonly server: PublicServer;
  readonly isPinned: boolean;
  readonly isPinning: boolean;
  /**
   * Gets the server without the wanted state, so the caller works out whether to pin or unpin.
   */
  readonly onTogglePin: (server: PublicServer) => void;
  readonly onOpen: (server: PublicServer) => void;
  /** Receives the current row of the server with this id, or undefined if the server is gone. */
  readonly onRead: (id: string, server: CloudServerRow | undefined) => void;
}

/**
 * memo compares props by identity, so a row skips rendering only while the caller passes the same
 * server object and the same callbacks.
 */
export const ServerRow = memo(function ServerRow(props: Props) {
  const { server, isPinned, isPinning, onTogglePin, onOpen, onRead } = props;
  const { t } = useTranslation('dashboard');
  const isOnline = server.status === 'online';
  // With ||, an empty text falls back just as null does. A type labelled Paper without a version
  // gives "Paper · " and the text for unknown.
  const kind = [
    formatServerTypeLabel(server.server_type ?? undefined) || t('publicServers.unknownServer'),
    server.version || t('publicServers.unknownServer'),
  ].join(' · ');

  // The name button's overlay covers the row, so the pin and join buttons sit in later, relative
  // spans that are painted above it; otherwise a click on them would open the server. An unpinned
  // button is hidden by opacity alone, so the keyboard still reaches it. With a null limit, 3
  // players show as 3/20, while a limit of 0 stays 0.
  return (
    <li
      className={cx(
        ROW,
        'group relative transition-colors [contain-intrinsic-height:auto_3.5rem] [content-visibility:auto] hover:bg-card',
        !isOnline && 'text-muted',
      )}
    >
      <Landscape seed={server.id} className="col-start-1 row-span-2 row-start-1 size-9 rounded-lg" />
      <h2 className="col-start-2 row-start-1 flex min-w-0 self-end text-base font-semibold @max-[54rem]:col-end-5">
        {/* This button fills the row, so that the whole row is clickable. */}
        <button
          type="button"
          onClick={() => onOpen(server)}
          className="truncate after:absolute after:inset-0"
        >
          {server.server_name || t('publicServers.unnamedServer')}
        </button>
      </h2>
      <p className="col-start-2 row-start-2 truncate self-start text-xs text-muted">
        {t('publicServers.by', { creator: server.owner_username || t('publicServers.unknownServer') })}
      </p>
      <StatusDot state={isOnline ? 'online' : 'offline'} className={cx('col-start-3', FACT)}>
        {t(isOnline ? 'publicServers.online' : 'publicServers.offline')}
      </StatusDot>
      <span title={kind} className={cx('col-start-4 truncate text-muted @max-[54rem]:text-xs', FACT)}>
        {kind}
      </span>
      <span className="col-start-5 row-span-2 row-start-1 flex items-center justify-end gap-2 font-mono text-xs text-muted">
        <span>
          <span className={isOnline ? 'text-text' : undefined}>{server.online_player_count}</span>/
          {server.max_players ?? DEFAULT_MAX_PLAYERS}
        </span>
        <Users className="size-3.5" aria-hidden />
      </span>
      <span
        className={cx(
          'relative col-start-6 row-span-2 row-start-1',
          !isPinned && 'opacity-0 transition-opacity group-focus-within:opacity-100 group-hover:opacity-100',
        )}
      >
        <IconButton
          label={t(isPinned ? 'publicServers.unpinFromQuickplay' : 'publicServers.pinToQuickplay')}
          aria-description={server.server_name}
          aria-pressed={isPinned}
          loading={isPinning}
          onClick={() => onTogglePin(server)}
        >
          <Pin className={cx(isPinned && 'rotate-45 fill-current text-accent')} aria-hidden />
        </IconButton>
      </span>
      <span className="relative col-start-7 row-span-2 row-start-1">
        <JoinServerButton
          server={server}
          ownerName={server.owner_username ?? undefined}
          origin="server_list"
          label={t('publicServers.joinServer')}
          onRead={(current) => onRead(server.id, current)}
          labelClass="@max-[54rem]:hidden"
          className="text-text group-hover:enabled:bg-accent-soft group-hover:enabled:text-accent hover:bg-accent/22!"
        />
      </span>
    </li>
  );
});

/** A placeholder for a loading server. */
export function ServerRowPlaceholder() {
  // Sharing ROW keeps the columns and the minimum height equal to those of a real row, so the list
  // hardly shifts when servers arrive.
  return (
    <li aria-hidden className={ROW}>
      <Skeleton className="col-start-1 row-span-2 row-start-1 size-9 rounded-lg" />
      <Skeleton className="col-start-2 row-start-1 h-3.5 w-44 max-w-full" />
      <Skeleton className="col-start-2 row-start-2 h-3 w-24" />
    </li>
  );
}
