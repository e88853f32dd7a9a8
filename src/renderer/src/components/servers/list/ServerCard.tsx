import { Copy, FolderOpen, History, Network, Pin, Users } from 'lucide-react';
import { type MouseEvent, memo } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import type { PropertyValue } from '#shared/rules/server-properties';
import type { ServerRecord } from '#shared/types/server-record';
import { useLiveStatus, useServerProperty } from '../../../hooks/server-hooks';
import { cx } from '../../../lib/cx';
import { openServerDashboard } from '../../../lib/server-dashboard';
import { formatServerTypeLabel } from '../../../lib/server-types';
import { useTranslation } from '../../../locales/useTranslation';
import { usePinnedServersStore } from '../../../stores/usePinnedServersStore';
import { IconButton } from '../../ui/IconButton';
import { ServerControlButtons } from '../shared/ServerControlButtons';
import { ServerIcon } from '../shared/ServerIcon';
import { ServerStatusBadge } from '../shared/ServerStatusBadge';
import { copyLanAddress, useLanAddress } from '../shared/useLanAddress';
import { formatLastActive } from './last-active';
import { NoNetwork } from './NoNetwork';

const USUAL_MAX_PLAYERS = 20;

const playerLimit = (value: PropertyValue | undefined): number => {
  const limit = Number.parseInt(String(value), 10);
  return Number.isNaN(limit) ? USUAL_MAX_PLAYERS : limit;
};

interface Props {
  readonly server: ServerRecord;
  /** The time to which "3 minutes ago" refers. */
  readonly now: number;
}

/** The face of one server: how it is, how to reach it, how to start it, and the way into its dashboard. */
export const ServerCard = memo(function ServerCard({ server, now }: Props) {
  const { t } = useTranslation('dashboard');
  const navigate = useNavigate();
  const status = useLiveStatus(server.id, (live) => live.status) ?? 'offline';
  const players = useLiveStatus(server.id, (live) => live.onlinePlayers.length) ?? 0;
  const maxPlayers = useServerProperty('max-players', server.id, playerLimit);
  const isPinned = usePinnedServersStore(({ pinnedServerIds }) => pinnedServerIds.includes(server.id));
  const kind = [formatServerTypeLabel(server.serverType), server.version].filter(Boolean).join(' · ');

  const open = () => openServerDashboard({ serverId: server.id, navigate });
  const openFromAnywhere = ({ target, currentTarget }: MouseEvent) => {
    // An open menu belongs to the card, too, but lies outside of it.
    if (target instanceof Element && currentTarget.contains(target) && !target.closest('button')) open();
  };

  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the name is a button that does the same.
    <article
      onClick={openFromAnywhere}
      className="group flex h-full cursor-pointer flex-col rounded-xl border bg-card shadow-card transition-colors hover:border-line-strong has-[h2>button:focus-visible]:border-accent"
    >
      <header className="flex gap-3 px-3.5 pt-3.5">
        <ServerIcon server={server} className="size-11 rounded-lg" />
        <div className="min-w-0 flex-1 self-center">
          <div className="flex items-center gap-3">
            <h2 className="flex min-w-0 flex-1 text-base font-semibold" title={server.name}>
              <button type="button" onClick={open} className="truncate outline-none">
                {server.name}
              </button>
            </h2>
            <ServerStatusBadge status={status} />
          </div>
          <p className="text-xs whitespace-nowrap text-muted">{kind}</p>
        </div>
      </header>
      <div className="flex flex-1 items-center gap-3 pr-2 pl-3.5 text-xs text-muted">
        <div className="flex min-w-0 flex-1 flex-col gap-2">
          <p className="flex items-center gap-2">
            <Users className="size-3.5" aria-hidden />
            <span>
              <strong className="font-semibold text-text">
                {players}/{maxPlayers}
              </strong>{' '}
              {t('serverCard.players')}
            </span>
          </p>
          {status !== 'offline' && <LanAddress server={server} />}
          {status === 'offline' && server.lastActive !== undefined && (
            <p className="flex items-center gap-2">
              <History className="size-3.5 shrink-0" aria-hidden />
              {t('serverCard.lastActive', { date: formatLastActive(server.lastActive, now, t) })}
            </p>
          )}
        </div>
        <PinButton serverId={server.id} isPinned={isPinned} />
      </div>
      <footer className="flex items-center gap-1 border-t p-2">
        <ServerControlButtons serverId={server.id} />
        {server.serverPath && <FolderPath path={server.serverPath} />}
      </footer>
    </article>
  );
});

/** The end of a path tells more than its beginning, so that is what is cut. */
function FolderPath({ path }: { readonly path: string }) {
  return (
    <p title={path} className="ml-auto flex min-w-0 items-center gap-1.5 pr-1.5 pl-4 text-xs text-muted">
      <FolderOpen className="size-3.5 shrink-0" aria-hidden />
      <span dir="rtl" className="truncate">
        <bdi dir="ltr">{path}</bdi>
      </span>
    </p>
  );
}

interface PinProps {
  readonly serverId: string;
  readonly isPinned: boolean;
}

function PinButton({ serverId, isPinned }: PinProps) {
  const { t } = useTranslation('dashboard');
  const toggle = () => {
    if (!usePinnedServersStore.getState().togglePin(serverId))
      toast.warning(t('localServers.maxPinsReached'));
    else if (isPinned) toast(t('localServers.serverUnpinned'));
    else toast.success(t('localServers.serverPinned'));
  };
  return (
    <IconButton
      label={t(isPinned ? 'localServers.unpinServer' : 'localServers.pinServer')}
      aria-pressed={isPinned}
      size="small"
      onClick={toggle}
      className={cx(!isPinned && 'not-group-hover:not-group-has-focus-visible:text-transparent')}
    >
      <Pin className={cx(isPinned && 'rotate-45 fill-current text-accent')} aria-hidden />
    </IconButton>
  );
}

function LanAddress({ server }: { readonly server: ServerRecord }) {
  const { t } = useTranslation('dashboard');
  const address = useLanAddress(server);
  if (!address) return null;
  if (address.isOnlyHere) return <NoNetwork address={address.text} />;
  return (
    <button
      type="button"
      title={t('serverHeader.clickToCopyAddress', { type: 'LAN' })}
      onClick={() => void copyLanAddress(address.text)}
      className="group/address flex max-w-full items-center gap-2 self-start rounded-sm"
    >
      <Network className="size-3.5 shrink-0" aria-hidden />
      LAN
      <span className="truncate font-mono text-text">{address.text}</span>
      <Copy
        className="size-3.5 shrink-0 text-faint transition-colors group-hover/address:text-text"
        aria-hidden
      />
    </button>
  );
}
