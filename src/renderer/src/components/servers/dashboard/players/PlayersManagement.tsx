/*
 * Shows the players of a server as a searchable grid with a tab for each list, and starts actions
 * for one player or for all ticked ones. The player data, online names and running bulk action
 * come from hooks; only the tab, search text, ticks and open dialog are local state. From these
 * each render derives `tab`, `shown` and `ticked`, which feed the grid, the menu and the dialogs.
 * While `run` is set, the cards and the selection controls are disabled, so the selection can't be
 * changed by hand during a bulk action.
 */
import {
  Ban,
  ChevronDown,
  ListPlus,
  ListX,
  Plus,
  RefreshCw,
  Search,
  ShieldMinus,
  ShieldPlus,
  Trash2,
  Undo2,
} from 'lucide-react';
import { useId, useMemo, useState } from 'react';
import { editionOf } from '#shared/rules/server-kinds';
import type { PlayerEntry } from '#shared/types/contract/servers/live';
import { useLiveStatus } from '../../../../hooks/server-hooks';
import { useAnnouncedCount } from '../../../../hooks/useAnnouncedCount';
import { useStableCallback } from '../../../../hooks/useStableCallback';
import { useIsHostedElsewhere } from '../../../../hooks/world-hosts';
import type { TabProps } from '../../../../lib/dashboard-tabs';
import { failureText } from '../../../../lib/failure-text';
import { useTranslation } from '../../../../locales/useTranslation';
import { Badge } from '../../../ui/Badge';
import { Button } from '../../../ui/Button';
import { EmptyState } from '../../../ui/EmptyState';
import { FailedState } from '../../../ui/FailedState';
import { IconButton } from '../../../ui/IconButton';
import { Input } from '../../../ui/Input';
import { LoadingState } from '../../../ui/LoadingState';
import { Menu } from '../../../ui/Menu';
import { Progress } from '../../../ui/Progress';
import { TabPage } from '../../../ui/TabPage';
import { TabPanel, Tabs } from '../../../ui/Tabs';
import { AddPlayerDialog } from './AddPlayerDialog';
import { changeListForAll, deleteDataOfAll, useBulkRun } from './bulk-runs';
import { PlayerActionsDialog } from './PlayerActionsDialog';
import { PLAYER_CARD_HEIGHT, PlayerCard } from './PlayerCard';
import { findPlayers, PLAYER_LISTS, type PlayerListId } from './player-lists';
import { RemovePlayerDataDialog } from './RemovePlayerDataDialog';
import {
  refreshPlayers,
  useHasWhitelist,
  useIsRefreshing,
  useOnlineNames,
  usePlayerData,
  useRegularRefresh,
} from './usePlayerData';
import { VirtualGrid } from './VirtualGrid';

/**
 * Stands in until the data has arrived. A shared constant keeps its identity, whereas a new `[]`
 * on each render would make the `useMemo` calls below compute again every time.
 */
const NO_PLAYERS: readonly PlayerEntry[] = [];
/**
 * The empty selection. It is shared, so it must not be changed; the code below copies the set
 * before editing.
 */
const NONE: ReadonlySet<string> = new Set();

/** Actions for all selected players, in groups. */
const BULK_CHANGES = [
  { change: 'op', label: 'players.actions.makeOperator', Icon: ShieldPlus, group: 'operators' },
  { change: 'deop', label: 'players.actions.removeOperator', Icon: ShieldMinus, group: 'operators' },
  { change: 'whitelist', label: 'players.actions.addToWhitelist', Icon: ListPlus, group: 'whitelist' },
  { change: 'unwhitelist', label: 'players.actions.removeFromWhitelist', Icon: ListX, group: 'whitelist' },
  { change: 'ban', label: 'players.actions.ban', Icon: Ban, group: 'banned' },
  { change: 'unban', label: 'players.actions.unban', Icon: Undo2, group: 'banned' },
] as const;

/** The Players tab. */
export function PlayersManagement({ server }: TabProps) {
  const { t } = useTranslation(['dashboard', 'common']);
  const panelId = useId();
  const { items, problem, retry } = usePlayerData(server.id);
  const players = items ?? NO_PLAYERS;
  const online = useOnlineNames(server.id);
  // Concerns the server itself, while `online` holds the names of players. An unknown status
  // counts as offline, which disables the refresh button.
  const isOnline = useLiveStatus(server.id, ({ status }) => status === 'online') ?? false;
  const hasWhitelist = useHasWhitelist(server.id);
  const isHostedElsewhere = useIsHostedElsewhere(server);
  const isRefreshing = useIsRefreshing(server.id);
  // Undefined unless a bulk action runs for this server. The state lives outside the component, so
  // a run started earlier shows up again when the user returns to the tab.
  const run = useBulkRun(server.id);
  useRegularRefresh(server.id);

  // The tab the user chose, which isn't always available; use `tab` below for everything that is
  // drawn.
  const [wantedTab, setTab] = useState<PlayerListId | 'all'>('all');
  const [query, setQuery] = useState('');
  // Holds ids instead of entries, so that a refresh of the data can't leave outdated players in
  // the selection.
  const [tickedIds, setTickedIds] = useState(NONE);
  // Kept after the dialog closes, so that its content remains during the closing animation.
  const [acted, setActed] = useState<PlayerEntry>();
  // A single value for three dialogs, so at most one of them is open at a time.
  const [open, setOpen] = useState<'actions' | 'add' | 'delete'>();

  // The lists this server has, which decide both the tabs and the groups in the bulk menu. A
  // Bedrock server with a whitelist gets `whitelist` and `operators`, but not `banned`.
  const lists = (['whitelist', 'operators', 'banned'] as const).filter(
    (list) =>
      (list !== 'whitelist' || hasWhitelist) &&
      (list !== 'banned' || editionOf(server.serverType) !== 'bedrock'),
  );
  // Falls back to all players if the chosen list isn't available. If the whitelist disappears
  // while its tab is open, `all` is shown; since `wantedTab` stays as it was, the whitelist tab
  // returns together with the list.
  const tab = lists.find((list) => list === wantedTab) ?? 'all';
  const shown = useMemo(() => findPlayers(players, tab, query), [players, tab, query]);
  useAnnouncedCount(query, shown.length);
  // Taken from all players, not from `shown`: with three players ticked and a search that leaves
  // one visible, a bulk action still affects three. Ticked ids that are no longer in the data drop
  // out here.
  const ticked = useMemo(() => players.filter(({ id }) => tickedIds.has(id)), [players, tickedIds]);
  // The length check is needed because `every` returns true for an empty list.
  const areAllTicked = shown.length > 0 && shown.every(({ id }) => tickedIds.has(id));

  // Needs a stable identity, as does `act`, because both are passed to the memoized cards.
  const tick = useStableCallback(({ id }: PlayerEntry) => {
    const next = new Set(tickedIds);
    // `delete` returns false if the id wasn't in the set, which means that the player has to be
    // added.
    if (!next.delete(id)) next.add(id);
    setTickedIds(next);
  });
  // Changes only the visible players and leaves other ticks alone. With five ticked and two of
  // them shown, it unticks those two and three remain. If only one of the two shown is ticked,
  // both end up ticked.
  const tickShown = () => {
    const next = new Set(tickedIds);
    for (const { id } of shown) areAllTicked ? next.delete(id) : next.add(id);
    setTickedIds(next);
  };
  const act = useStableCallback((player: PlayerEntry) => {
    setActed(player);
    setOpen('actions');
  });
  // Runs after the confirmation. The dialog closes first, since the deletion can take a while and
  // reports its progress in the tab and in a toast. The ticks are cleared once the run has ended,
  // even if some deletions failed.
  const deleteTicked = async () => {
    setOpen(undefined);
    await deleteDataOfAll(server.id, ticked);
    setTickedIds(NONE);
  };

  // The groups are filtered before the separators are placed, so `all` contains only the entries
  // that remain. Without a whitelist these are op, deop, ban and unban: a separator goes before
  // ban, at index 2, because the entry at index 1 belongs to `operators`. The first entry gets
  // none.
  const bulkActions = [
    ...BULK_CHANGES.filter(({ group }) => lists.includes(group)).flatMap(
      ({ change, label, Icon, group }, index, all) => [
        ...(index > 0 && all[index - 1]?.group !== group ? [{ kind: 'separator', id: group } as const] : []),
        {
          kind: 'action',
          id: change,
          label: t(label),
          icon: <Icon aria-hidden />,
          danger: change === 'ban',
          // Starts at once, without a confirmation. The function shows its own result toast, so
          // all that is left here is to clear the ticks.
          onSelect: () =>
            void changeListForAll(server.id, ticked, change, t(label)).then(() => setTickedIds(NONE)),
        } as const,
      ],
    ),
    // The player files of the member who hosts the world replace those here.
    ...(isHostedElsewhere
      ? []
      : [
          { kind: 'separator', id: 'data' } as const,
          {
            kind: 'action',
            id: 'delete',
            label: t('players.actions.removePlayerData'),
            icon: <Trash2 aria-hidden />,
            danger: true,
            // Only opens the confirmation; the deletion starts in `deleteTicked`.
            onSelect: () => setOpen('delete'),
          } as const,
        ]),
  ];

  // Players that are already known take precedence over a problem, so a failed refresh doesn't
  // hide them. Only with nothing to show does the panel turn to the failure, then to loading while
  // `items` is undefined, and last to the empty state. The progress row appears only for deletions
  // and counts the current player as done: the third of eight gives 37.5, shown as 38%.
  return (
    <TabPage
      fills
      title={t('players.managementTitle')}
      description={t('players.managementDescription')}
      actions={
        <>
          {tab !== 'all' && (
            <Button variant="soft" onClick={() => setOpen('add')}>
              <Plus aria-hidden />
              {t(PLAYER_LISTS[tab].addLabel)}
            </Button>
          )}
          <Input
            className="w-56 max-[72rem]:w-46"
            icon={<Search aria-hidden />}
            aria-label={t('players.searchPlaceholder')}
            placeholder={t('players.searchPlaceholder')}
            value={query}
            onChange={(event) => setQuery(event.target.value)}
          />
          <IconButton
            label={t(isOnline ? 'players.refreshList' : 'players.serverOffline')}
            disabled={!isOnline}
            loading={isRefreshing}
            onClick={() => void refreshPlayers(server.id)}
          >
            <RefreshCw aria-hidden />
          </IconButton>
        </>
      }
    >
      <div className="flex h-full flex-col gap-3 pt-3">
        <div className="flex shrink-0 flex-wrap items-center gap-x-3 gap-y-2 px-4">
          <Tabs
            label={t('players.managementTitle')}
            panelId={panelId}
            value={tab}
            onValueChange={setTab}
            tabs={[
              { id: 'all', label: t('players.tabAll') },
              ...lists.map((id) => ({ id, label: t(PLAYER_LISTS[id].tab) })),
            ]}
          />
          <div className="flex h-8 min-w-104 flex-1 items-center gap-1">
            <span className="text-xs text-muted">{t('players.playerCount', { count: shown.length })}</span>
            {shown.length > 0 && (
              <Button size="small" variant="quiet" disabled={run !== undefined} onClick={tickShown}>
                {t(areAllTicked ? 'players.deselectAll' : 'players.selectAll')}
              </Button>
            )}
            {ticked.length > 0 && (
              <>
                <Badge tone="accent" className="ml-auto">
                  {t('players.selectedCount', { count: ticked.length })}
                </Badge>
                <Button variant="quiet" disabled={run !== undefined} onClick={() => setTickedIds(NONE)}>
                  {t('players.clearSelection')}
                </Button>
                <Menu entries={bulkActions}>
                  <Button variant="soft" disabled={run !== undefined}>
                    {t('players.actionsWithCount', { count: ticked.length })}
                    <ChevronDown aria-hidden />
                  </Button>
                </Menu>
              </>
            )}
          </div>
        </div>
        {run?.deletes && (
          <div className="mx-4 flex items-center gap-3 rounded-lg border bg-card px-3 py-2">
            <span className="shrink-0">{t('players.bulkDeletingTitle', run)}</span>
            <Progress label={t('players.bulkDeletingTitle', run)} value={(run.current / run.total) * 100} />
            <span className="tabular-nums">{Math.round((run.current / run.total) * 100)}%</span>
          </div>
        )}
        <TabPanel id={panelId} value={tab} className="min-h-0 flex-1">
          {shown.length > 0 ? (
            <VirtualGrid
              className="h-full"
              label={t('players.managementTitle')}
              items={shown}
              keyOf={({ id }) => id}
              height={PLAYER_CARD_HEIGHT}
              minWidth={250}
              draw={(player) => (
                <PlayerCard
                  player={player}
                  isOnline={online.has(player.name)}
                  isTicked={tickedIds.has(player.id)}
                  hasWhitelist={hasWhitelist}
                  isBusy={run !== undefined}
                  onOpen={act}
                  onTick={tick}
                />
              )}
            />
          ) : problem ? (
            <FailedState
              className="h-full"
              title={t('players.failedToRefresh')}
              description={failureText(problem)}
              onRetry={retry}
            />
          ) : !items ? (
            <LoadingState className="h-full" title={t('players.loading')} />
          ) : (
            <EmptyState
              className="h-full"
              title={t('players.noPlayersFound')}
              action={
                query && (
                  <Button variant="soft" onClick={() => setQuery('')}>
                    {t('players.clearSearch')}
                  </Button>
                )
              }
            />
          )}
        </TabPanel>
      </div>
      {acted && (
        <PlayerActionsDialog
          server={server}
          player={{
            ...(players.find(({ id }) => id === acted.id) ?? acted),
            isOnline: online.has(acted.name),
          }}
          open={open === 'actions'}
          onClose={() => setOpen(undefined)}
        />
      )}
      {tab !== 'all' && (
        <AddPlayerDialog
          server={server}
          list={tab}
          players={players}
          online={online}
          open={open === 'add'}
          onClose={() => setOpen(undefined)}
        />
      )}
      <RemovePlayerDataDialog
        count={ticked.length}
        open={open === 'delete'}
        onClose={() => setOpen(undefined)}
        onConfirm={() => void deleteTicked()}
      />
    </TabPage>
  );
}
