/*
 * Combines a server's stored record with live status, hosting, failure and tunnel state into one
 * card. The whole card, the name and the console link open the dashboard through one function,
 * which refuses locked servers. The body is a stack of rows sharing one two-column layout, and the
 * combination of offline, locked, hosted and failed decides which of them appear. Addresses are
 * worked out separately, with public ones before local ones.
 */
import { Cloud, Pin, TriangleAlert, Users } from 'lucide-react';
import { type MouseEvent, memo, type ReactNode } from 'react';
import { useNavigate } from 'react-router';
import type { ServerRecord } from '#shared/types/server-record';
import { useLiveStatus, useVersionNow } from '../../../hooks/server-hooks';
import { type LastFailure, useLastFailure } from '../../../hooks/useLastFailure';
import { useIsLocked } from '../../../hooks/world-hosts';
import { cx } from '../../../lib/cx';
import type { ServerDashboardTab } from '../../../lib/dashboard-tabs';
import { formatLastActive } from '../../../lib/last-active';
import { formatServerTypeLabel } from '../../../lib/server-types';
import { useTranslation } from '../../../locales/useTranslation';
import { openServerDashboard } from '../../../stores/server-dashboard';
import { usePinnedServersStore } from '../../../stores/usePinnedServersStore';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import {
  awaitedJoinAddresses,
  usePublicJoinAddresses,
  useTakenTunnel,
  useTunnelOutage,
} from '../../network/reachability/join-addresses';
import { NoNetwork } from '../../network/reachability/NoNetwork';
import { useLanAddress } from '../../network/reachability/useLanAddress';
import { MemberFace } from '../../online/shared-world/MemberFace';
import { useHostingMember } from '../../online/shared-world/useSharedWorld';
import { ContextMenu } from '../../ui/ContextMenu';
import { CopyableAddress } from '../../ui/CopyableAddress';
import { IconButton } from '../../ui/IconButton';
import { ServerIcon } from '../../ui/ServerIcon';
import { StatusDot } from '../../ui/StatusDot';
import { ServerControlButtons } from '../shared/ServerControlButtons';
import { ServerStatusBadge } from '../shared/ServerStatusBadge';
import { togglePin } from '../shared/toggle-pin';
import { usePlayerCount } from '../shared/usePlayerLimit';
import { useServerMenu } from '../shared/useServerMenu';
import { LockedServer } from './LockedServer';
import { ServerFolder } from './ServerFolder';

/**
 * The card is memoized and compares both props by identity. A new `now` therefore renders it
 * again, and so does a new record object with equal content.
 */
interface Props {
  readonly server: ServerRecord;
  /** The current time, for texts such as "3 minutes ago". */
  readonly now: number;
}

/** One server with its status, addresses and start button. A click opens its dashboard. */
export const ServerCard = memo(function ServerCard({ server, now }: Props) {
  const { t } = useTranslation('dashboard');
  const navigate = useNavigate();
  // Without a live status the server counts as offline, just as a missing player list below counts
  // as 0 players.
  const status = useLiveStatus(server.id, (live) => live.status) ?? 'offline';
  const players = useLiveStatus(server.id, (live) => live.onlinePlayers.length) ?? 0;
  const playerCount = usePlayerCount(server.id, players);
  const hostingMember = useHostingMember(server);
  // True even if the member has no name. The row with the member's face checks the name
  // separately, so a nameless host still hides the last activity and the offline addresses.
  const isHosted = hostingMember !== undefined;
  const isOffline = status === 'offline';
  const isLocked = useIsLocked(server);
  const menu = useServerMenu(server);
  const failure = useLastFailure(server, now);
  const takenTunnel = useTakenTunnel(server);
  const outage = useTunnelOutage(server);
  // At most one join problem is shown, and a taken tunnel comes before an outage.
  const joinProblem = takenTunnel ?? outage;
  // Empty parts are dropped before joining. "Paper" and "1.21" give "Paper · 1.21", while a
  // missing version gives "Paper" without a trailing separator.
  const kind = [formatServerTypeLabel(server.serverType), useVersionNow(server)].filter(Boolean).join(' · ');
  // Holds false instead of a text while the server runs, is hosted by a member, has a failure to
  // show, or has no recorded activity. It is drawn inside the players row, so a locked card
  // doesn't show it either.
  const lastActive =
    isOffline &&
    !isHosted &&
    !failure &&
    server.lastActive !== undefined &&
    t('serverCard.lastActive', { date: formatLastActive(server.lastActive, now, t) });
  // Both ids are needed; a record with only one of them gets no shared mark.
  const isShared = Boolean(server.supabaseUserId && server.supabaseLocalServerId);

  // The lock is checked here so that it holds for every caller, including clicks on the card,
  // which has no disabled state of its own. Without a tab, undefined is passed on.
  const open = (tab?: ServerDashboardTab) => {
    if (!isLocked) openServerDashboard({ serverId: server.id, tab, navigate });
  };
  // Clicks inside a button are left to that button. Otherwise unpinning would also open the
  // dashboard, and a click on the name would open it twice. Looking for the closest button also
  // covers clicks on the icon inside one.
  const openFromAnywhere = ({ target, currentTarget }: MouseEvent) => {
    // An open menu also bubbles its events to the card, but is not inside its element.
    const isPlain = target instanceof Element && !target.closest('button');
    if (isPlain && currentTarget.contains(target)) open();
  };

  // A failure takes the place of the status badge. The address rows disappear only if the server
  // is offline and also locked, hosted or failed, so a running server always keeps them. The
  // failure row needs an unlocked server, because its link leads to the dashboard.
  return (
    <ContextMenu entries={menu}>
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the name is a button with the same action. */}
      <article
        onClick={openFromAnywhere}
        className={cx(
          'group flex h-full flex-col rounded-xl border bg-card shadow-card transition-colors has-[h2>button:focus-visible]:outline-2 has-[h2>button:focus-visible]:outline-offset-2 has-[h2>button:focus-visible]:outline-accent',
          !isLocked && 'cursor-pointer hover:border-line-strong',
        )}
      >
        <header className="flex gap-3 px-3.5 pt-3.5">
          <ServerIcon server={server} className="size-11 rounded-lg" />
          <div className="min-w-0 flex-1">
            <div className="flex h-6 items-center gap-2">
              <h2 className="flex min-w-0 flex-1 text-base font-semibold" title={server.name}>
                <button
                  type="button"
                  disabled={isLocked}
                  onClick={() => open()}
                  className="truncate outline-none"
                >
                  {server.name}
                </button>
              </h2>
              <PinButton serverId={server.id} />
              {failure ? (
                <StatusDot state="failed">{failure.state}</StatusDot>
              ) : (
                <ServerStatusBadge status={status} isHosted={isHosted} />
              )}
            </div>
            <div className="flex gap-1 text-xs text-muted">
              <p className="truncate">{kind}</p>
              {isShared && (
                <p className="flex shrink-0 items-center gap-1">
                  {'· '}
                  <Cloud className="size-3.5" aria-hidden />
                  {t('serverCard.shared')}
                </p>
              )}
            </div>
          </div>
        </header>
        <div className="flex flex-1 flex-col gap-0.5 px-3.5 pt-2.5 text-xs text-muted">
          {isLocked ? (
            <LockedServer server={server} />
          ) : (
            <Row about={<Users className="size-3.5" aria-hidden />}>
              <strong className="font-semibold text-text">{playerCount}</strong> {t('serverCard.players')}
              {lastActive && <span title={lastActive}>{` · ${lastActive}`}</span>}
            </Row>
          )}
          {isOffline && hostingMember?.name && (
            <Row
              about={
                <MemberFace
                  userId={hostingMember.id}
                  name={hostingMember.name}
                  size="small"
                  className="size-4!"
                />
              }
            >
              {hostingMember.name}
            </Row>
          )}
          {!(isOffline && (isLocked || isHosted || failure)) && (
            <Addresses server={server} isOffline={isOffline} />
          )}
          {joinProblem && <Warning color="text-starting">{joinProblem}</Warning>}
          {failure && !isLocked && <FailureRow failure={failure} openConsole={() => open('console')} />}
        </div>
        <footer className="flex items-center gap-1 border-t p-2">
          <ServerControlButtons server={server} menu={menu} mainVariant="soft" />
          {server.serverPath && <ServerFolder server={server} />}
        </footer>
      </article>
    </ContextMenu>
  );
});

interface RowProps {
  /** An icon or a word that names the row's content. */
  readonly about: ReactNode;
  readonly children: ReactNode;
}

/** The name of the row is below the server's icon, the content below the server's name. */
function Row({ about, children }: RowProps) {
  // The first column is as wide as the server icon in the header and uses the same gap, which
  // lines up the contents. Change the widths together, also in Warning and LockedServer. The
  // height is fixed and long content is cut off.
  return (
    <div className="flex h-5 items-center gap-3">
      <span className="w-11 shrink-0">{about}</span>
      <p className="min-w-0 flex-1 truncate">{children}</p>
    </div>
  );
}

/** Marks a pinned server, and unpins it. The menu pins a server. */
function PinButton({ serverId }: { readonly serverId: string }) {
  const { t } = useTranslation('dashboard');
  // The selector returns a boolean, so pinning another server doesn't render this button again.
  const isPinned = usePinnedServersStore(({ pinnedServerIds }) => pinnedServerIds.includes(serverId));
  if (!isPinned) return null;
  return (
    <IconButton label={t('localServers.unpinServer')} size="small" onClick={() => togglePin(serverId)}>
      <Pin className="rotate-45 fill-current text-accent" aria-hidden />
    </IconButton>
  );
}

interface AddressesProps {
  readonly server: ServerRecord;
  readonly isOffline: boolean;
}

/**
 * Public addresses are always shown, because they stay the same while the server is off. Without any, a
 * running server shows its address in the local network.
 */
function Addresses({ server, isOffline }: AddressesProps) {
  const { t } = useTranslation('dashboard');
  const publicOnes = usePublicJoinAddresses(server);
  const tunnels = useTunnelsStore((state) => state.tunnels);
  // The label becomes part of the translation key: a label "X" looks up
  // "serverCard.settingUpXTunnel". Each label that can be awaited needs such a text.
  const awaited = awaitedJoinAddresses(server, tunnels).map((label) => (
    <Row key={label} about={label}>
      {t(`serverCard.settingUp${label}Tunnel`)}
    </Row>
  ));
  // Needed only by a running server without public addresses, but hooks must run in the same order
  // on every render, so it stays above the early returns.
  const address = useLanAddress(server);
  if (publicOnes.length > 0) {
    // The labels are the React keys here and in `awaited`. Both lists end up in one array, so a
    // label should occur only once across them.
    const rows = publicOnes.map(({ label, host, port }) => (
      <Row key={label} about={label}>
        <CopyableAddress address={host} port={port} className="-my-0.5 max-w-full text-text" />
      </Row>
    ));
    // Usable addresses come first, followed by those still being set up. This list isn't
    // shortened, unlike the one for the local network.
    return [...rows, ...awaited];
  }
  if (isOffline) {
    if (awaited.length > 0) return awaited;
    // An offline server with nothing to list still gets one row. Its text tells apart a server
    // whose tunnels have no address yet from one with no tunnels; a missing list counts as empty.
    return (
      <Row about={null}>
        {t(server.tunnels?.length ? 'serverHeader.noAddresses' : 'serverCard.noTunnelsConfigured')}
      </Row>
    );
  }
  // No local address is known, so only the pending tunnels remain. With none of those either, the
  // array is empty and nothing is drawn.
  if (!address) return awaited;
  // An address that works only on this computer gets its own component instead of a row labelled
  // as LAN.
  const lan = address.isOnlyHere ? (
    <NoNetwork key="lan" address={address.text} className="h-5" />
  ) : (
    <Row key="lan" about="LAN">
      <CopyableAddress address={address.text} className="-my-0.5 max-w-full text-text" />
    </Row>
  );
  // The local address comes first and is therefore kept: with two pending tunnels, the second one
  // is dropped.
  return [lan, ...awaited].slice(0, 2); // the card has room for two
}

interface FailureProps {
  readonly failure: LastFailure;
  /**
   * The card passes its own open function with the console tab, so this link obeys the lock as
   * well.
   */
  readonly openConsole: () => void;
}

/** Why the server stopped unexpectedly, with a link to its last output. */
function FailureRow({ failure: { when, reason }, openConsole }: FailureProps) {
  // The floating button precedes the text in the markup, so that the text wraps around it. Without
  // a reason, only the time is shown and the separator is left out.
  const { t } = useTranslation('dashboard');
  return (
    <Warning color="text-danger">
      <button
        type="button"
        onClick={openConsole}
        className="float-right ml-3 rounded-sm text-accent hover:underline"
      >
        {t('sidebar.console')}
      </button>
      {when}
      {reason && ` · ${reason}`}
    </Warning>
  );
}

interface WarningProps {
  /** The class for the icon's colour. */
  readonly color: string;
  readonly children: ReactNode;
}

/** Shows the whole text, because warnings end with what the user can do. */
function Warning({ color, children }: WarningProps) {
  // Unlike Row, this has no fixed height and doesn't truncate. The icon stays at the first line
  // while the text wraps, and even a long unbroken word, such as an address, breaks instead of
  // overflowing the card.
  return (
    <div className="flex items-start gap-3 pb-2">
      <span className={cx('w-11 shrink-0 pt-0.5', color)}>
        <TriangleAlert className="size-3.5" aria-hidden />
      </span>
      <p className="min-w-0 flex-1 wrap-anywhere">{children}</p>
    </div>
  );
}
