import { PanelRightClose, PanelRightOpen, RefreshCw, UserPlus } from 'lucide-react';
import { Suspense, useState } from 'react';
import { isBedrockServer } from '#shared/rules/crossplay';
import type { ServerRecord } from '#shared/types/server-record';
import { useLiveStatus } from '../../../hooks/server-hooks';
import { useMediaQuery } from '../../../hooks/useMediaQuery';
import { useIsHostedElsewhere } from '../../../hooks/world-hosts';
import { openDialog } from '../../../lib/dialog-events';
import { loadLater } from '../../../lib/load-later';
import { useTranslation } from '../../../locales/useTranslation';
import { selectUser, useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { AdComponent } from '../../online/promotion/AdComponent';
import { Button } from '../../ui/Button';
import { Head } from '../../ui/Head';
import { IconButton } from '../../ui/IconButton';
import { ScrollArea } from '../../ui/ScrollArea';
import { Tooltip } from '../../ui/Tooltip';
import { usePlayerCount } from '../shared/usePlayerLimit';
import { OnlinePlayerActions } from './players/OnlinePlayerActions';
import { refreshPlayers, useIsRefreshing } from './players/usePlayerData';

const InviteDialog = loadLater(async () => (await import('../../online/friends/InviteDialog')).InviteDialog);

/** The number of heads in the collapsed panel. */
const COLLAPSED_COUNT = 3;
const NO_PLAYERS: readonly string[] = [];

/** The online players, shown beside every tab. The dialogs stay open when the panel collapses. */
export function PlayersList({ server }: { readonly server: ServerRecord }) {
  const [clicked, setClicked] = useState<string>();
  const [isActing, setIsActing] = useState(false);
  const [isInviting, setIsInviting] = useState<boolean>();
  const act = (name: string) => {
    setClicked(name);
    setIsActing(true);
  };
  return (
    <>
      <PlayersPanel server={server} onAct={act} onInvite={() => setIsInviting(true)} />
      {clicked && (
        <OnlinePlayerActions
          server={server}
          name={clicked}
          open={isActing}
          onClose={() => setIsActing(false)}
        />
      )}
      {isInviting !== undefined && (
        <Suspense>
          <InviteDialog server={server} open={isInviting} onOpenChange={setIsInviting} />
        </Suspense>
      )}
    </>
  );
}

interface PanelProps {
  readonly server: ServerRecord;
  readonly onAct: (playerName: string) => void;
  readonly onInvite: () => void;
}

/** In a small window the panel is collapsed at first. */
function PlayersPanel({ server, onAct, onInvite }: PanelProps) {
  const { t } = useTranslation('dashboard');
  const isSmall = useMediaQuery('(max-width: 1000px)');
  const [isWanted, setIsWanted] = useState<boolean>();
  const isOpen = isWanted ?? !isSmall;
  const isOffline = useLiveStatus(server.id, (live) => live.status !== 'online') ?? true;
  const isHostedElsewhere = useIsHostedElsewhere(server);
  const players = useLiveStatus(server.id, (live) => live.onlinePlayers) ?? NO_PLAYERS;
  const count = usePlayerCount(server.id, players.length);
  const title = t('players.title');
  const isRefreshing = useIsRefreshing(server.id);

  if (!isOpen) {
    return (
      <aside
        aria-label={title}
        className="flex w-12 shrink-0 flex-col items-center gap-2 rounded-xl border bg-surface py-2"
      >
        <IconButton label={t('players.expand')} tooltipSide="left" onClick={() => setIsWanted(true)}>
          <PanelRightOpen />
        </IconButton>
        {players.slice(0, COLLAPSED_COUNT).map((name) => (
          <span key={name} title={name}>
            <Head name={name} size="small" />
          </span>
        ))}
        <span title={players.join('\n')} className="text-xs text-muted">
          {count}
        </span>
      </aside>
    );
  }
  return (
    <aside aria-label={title} className="flex w-58 shrink-0 flex-col rounded-xl border bg-surface">
      <header className="flex items-center gap-2 py-2 pr-2 pl-4">
        <h2 className="truncate font-semibold">{title}</h2>
        <span className="flex-1 text-muted">{count}</span>
        <span className="flex">
          <IconButton
            label={t(isOffline && !isHostedElsewhere ? 'players.serverOffline' : 'players.refresh')}
            disabled={isOffline}
            loading={isRefreshing}
            onClick={() => void refreshPlayers(server.id)}
          >
            <RefreshCw />
          </IconButton>
          <IconButton label={t('players.collapse')} onClick={() => setIsWanted(false)}>
            <PanelRightClose />
          </IconButton>
        </span>
      </header>
      <InviteButton server={server} onInvite={onInvite} />
      {players.length > 0 ? (
        <ScrollArea className="min-h-0 flex-1">
          <ul className="px-2 pb-2">
            {players.map((name) => (
              <li key={name}>
                <button
                  type="button"
                  title={name}
                  onClick={() => onAct(name)}
                  className="flex h-10 w-full items-center gap-3 rounded-lg px-2 text-left font-medium transition-colors hover:bg-raised"
                >
                  <Head name={name} />
                  <span className="truncate">{name}</span>
                </button>
              </li>
            ))}
          </ul>
        </ScrollArea>
      ) : (
        <p className="px-4 py-1 text-muted">
          {t(isOffline && !isHostedElsewhere ? 'players.serverOffline' : 'players.nobodyOnline')}
        </p>
      )}
      <AdComponent placement="server_dashboard" className="m-2 mt-auto" />
    </aside>
  );
}

/** Invites other users of the application to this server. */
function InviteButton({ server, onInvite }: Omit<PanelProps, 'onAct'>) {
  const { t } = useTranslation('dashboard');
  const isSignedIn = Boolean(useSupabaseCacheStore(selectUser));
  const isBedrock = isBedrockServer(server);
  const button = (
    <Button
      disabled={isBedrock}
      className="w-full"
      onClick={isSignedIn ? onInvite : () => openDialog({ dialog: 'my-account', afterSignIn: onInvite })}
    >
      <UserPlus aria-hidden />
      {t('players.invite')}
    </Button>
  );
  return (
    <div className="px-2 pb-2">
      {isBedrock ? (
        <Tooltip text={t('players.bedrockInvitesNotSupported')} side="left">
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a disabled button cannot show its tooltip itself */}
          <div tabIndex={0} className="rounded-lg">
            {button}
          </div>
        </Tooltip>
      ) : (
        button
      )}
    </div>
  );
}
