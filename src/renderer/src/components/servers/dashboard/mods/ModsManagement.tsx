/*
 * Shows a server's own mods or plugins, and the mods its players need, as tabs over one list.
 * Mounting the tab, changing the server or the return of its folder makes the host scan the
 * folder, while the listed content comes from the `server` prop. That content goes through the
 * chosen side, the search text and the running installations to the removal hook, whose cards are
 * drawn. New content comes from the search dialog or, if the server takes mods or plugins itself,
 * from dropped files. Without cards, the panel distinguishes a running scan, a failed scan and an
 * empty list.
 */
import { Plus, Search, Upload } from 'lucide-react';
import { useEffect, useId, useMemo, useState } from 'react';
import type { ContentSide } from '#shared/rules/content-fit';
import { contentOf } from '#shared/rules/installed-content';
import { serverKindOf } from '#shared/rules/server-kinds';
import { useFolderReturns } from '../../../../hooks/useFolderReturns';
import type { TabProps } from '../../../../lib/dashboard-tabs';
import { failureText } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { useTranslation } from '../../../../locales/useTranslation';
import { useFileDrop } from '../../../content/search/jar-files';
import { ModSearchDialog } from '../../../content/search/ModSearchDialog';
import { Button } from '../../../ui/Button';
import { EmptyState } from '../../../ui/EmptyState';
import { FailedState } from '../../../ui/FailedState';
import { Input } from '../../../ui/Input';
import { ScrollArea } from '../../../ui/ScrollArea';
import { TabPage } from '../../../ui/TabPage';
import { TabPanel, Tabs } from '../../../ui/Tabs';
import { useInstallingMods } from './installing';
import { ModCards } from './ModCards';
import { QuickSetup } from './QuickSetup';
import { contentOwnerOf, importDroppedFiles } from './server-content';
import { modsOfSide, shownMods } from './shown-mods';
import { useModRemoval } from './useModRemoval';
import { useModSwitch } from './useModSwitch';

/**
 * Makes the host scan the folder. Returns whether the scan is running, why it failed, and which jars belong to a
 * modpack.
 */
function useFolderScan(serverId: string) {
  // Starts as true, so the first render does not claim that nothing is installed before the host
  // has answered. A later scan leaves it false, so a rescan runs without changing what the panel
  // shows.
  const [isScanning, setIsScanning] = useState(true);
  // Holds the host's whole unsuccessful answer, because `failureText` makes the description from
  // it when the panel is drawn.
  const [problem, setProblem] = useState<unknown>();
  const [packJars, setPackJars] = useState<readonly string[]>([]);
  const folderReturns = useFolderReturns(serverId);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a folder that is back is scanned again.
  useEffect(() => {
    // Each run of the effect has its own flag. The cleanup clears it, so a late answer for the
    // previous server cannot overwrite the problem or the pack's jars of the current one.
    let isWanted = true;
    // Forgets the previous jars before the new answer arrives. Otherwise files of this server
    // could be taken for parts of another server's modpack.
    setPackJars([]);
    const scan = async () => {
      // Only the outcome and the pack's jars are read from the answer. The mods themselves reach
      // the tab through the `server` prop.
      const answer = await host().syncServerModFiles(serverId);
      if (!isWanted) return;
      // A successful scan also clears the problem of an earlier one. After a refused scan the
      // pack's jars stay empty, as they were reset at the start.
      setProblem(answer.success ? undefined : answer);
      if (answer.success) setPackJars(answer.packJars);
    };
    const end = () => setIsScanning(false);
    // `end` is passed for both outcomes, so a rejected call ends the scanning state too. Without
    // the second one, an empty tab would keep showing the card area and would not reach its empty
    // state.
    scan().then(end, end);
    return () => {
      isWanted = false;
    };
  }, [serverId, folderReturns]);
  return { isScanning, problem, packJars };
}

/** The tab's texts for mods and plugins. */
const WORDS = {
  plugins: {
    subtitle: 'dashboard.mods.management.subtitlePaper',
    search: 'dashboard.mods.management.searchPluginsPlaceholder',
    add: 'dashboard.mods.management.addPlugins',
    empty: 'dashboard.mods.management.noPluginsInstalled',
    addFirst: 'dashboard.mods.management.addFirstPlugin',
  },
  mods: {
    subtitle: 'dashboard.mods.management.subtitleServer',
    search: 'dashboard.mods.management.searchModsPlaceholder',
    add: 'dashboard.mods.management.addMods',
    empty: 'dashboard.mods.management.noServerModsInstalled',
    addFirst: 'dashboard.mods.management.addFirstServerMod',
  },
  client: {
    subtitle: 'dashboard.mods.management.subtitleClient',
    search: 'dashboard.mods.management.searchModsPlaceholder',
    add: 'dashboard.mods.management.addMods',
    empty: 'dashboard.mods.management.noClientMods',
    addFirst: 'dashboard.mods.management.addFirstMod',
  },
} as const;

/** The Mods or Plugins tab: the server's content, and the mods that its players need. */
export function ModsManagement({ server }: TabProps) {
  const { t } = useTranslation('dashboard');
  // Connects the tab list with its panel: `Tabs` and `TabPanel` must get the same id.
  const panelId = useId();
  /** Undefined for servers without mods or plugins; the tab then shows only the players' mods. */
  const kind = serverKindOf(server.serverType)?.content;
  // `kind` matters only for the first render. A server without mods or plugins starts on the
  // players' side, which is then its only tab; later changes come from the tabs.
  const [side, setSide] = useState<ContentSide>(kind ? 'server' : 'client');
  const [query, setQuery] = useState('');
  // Opens the search dialog. Both the button in the header and the one in the empty state set it.
  const [isSearching, setIsSearching] = useState(false);
  const { isScanning, problem, packJars } = useFolderScan(server.id);
  const installing = useInstallingMods(server.id);
  // The handlers are attached to the page only if the server has a `kind`, so a server without
  // mods or plugins accepts no drop here. The import reports its own failures, so its promise can
  // be ignored.
  const { isOver, dropTarget } = useFileDrop((files) => void importDroppedFiles(server, files));
  // `question` is an element that the hook may need to show before it switches a mod. It has to be
  // rendered below, or the user could not answer.
  const { toggle, question } = useModSwitch(server);
  // Kept until the server record changes, because typing in the search field renders the tab again
  // with each key.
  const content = useMemo(() => contentOf(server), [server]);
  // Depends on the side too: the same Paper server takes plugins for itself but mods for its
  // players, so the search dialog needs another owner after a tab change.
  const owner = useMemo(() => contentOwnerOf(server, side), [server, side]);
  // Running installations are passed separately because they are not yet part of the server
  // record.
  const shown = shownMods(modsOfSide(content, side), side, query, installing);
  // Takes the filtered list and returns the cards to draw. The panel therefore checks
  // `removal.cards` and not `shown` when it decides whether the list is empty.
  const removal = useModRemoval(server, side, shown, packJars);
  // The players' side has its own texts for every kind of server. For example, a plugin server
  // uses `plugins` on the server tab and `client` on the other one, and a server without a kind
  // uses `client`.
  const words = WORDS[side === 'client' || !kind ? 'client' : kind];
  // Counts the content before the search is applied, so the numbers on the tabs stay the same
  // while the user types.
  const countOf = (one: ContentSide) => modsOfSide(content, one).length;

  // The dialogs are outside the drop area, because they accept dropped files themselves.
  return (
    <>
      <div className="relative h-full" {...(kind && dropTarget)}>
        <TabPage
          fills
          title={t(
            kind === 'plugins'
              ? 'dashboard.mods.management.titlePluginsAndMods'
              : 'dashboard.mods.management.titleMods',
          )}
          description={t(words.subtitle)}
          actions={
            <>
              <Input
                className="w-56 max-[60rem]:w-40"
                icon={<Search aria-hidden />}
                aria-label={t(words.search)}
                placeholder={t(words.search)}
                value={query}
                onChange={(event) => setQuery(event.target.value)}
              />
              <Button variant="main" onClick={() => setIsSearching(true)}>
                <Plus aria-hidden />
                {t(words.add)}
              </Button>
            </>
          }
        >
          <div className="@container flex h-full flex-col">
            <div className="flex shrink-0 items-center justify-between gap-3 px-4 pt-3">
              <Tabs
                label={t('sidebar.mods')}
                panelId={panelId}
                value={side}
                onValueChange={setSide}
                tabs={[
                  ...(kind
                    ? [
                        {
                          id: 'server' as const,
                          label: t(
                            kind === 'plugins'
                              ? 'dashboard.mods.management.tabServerPlugins'
                              : 'dashboard.mods.management.tabServerMods',
                          ),
                          count: countOf('server'),
                        },
                      ]
                    : []),
                  {
                    id: 'client' as const,
                    label: t('dashboard.mods.management.tabClientMods'),
                    count: countOf('client'),
                  },
                ]}
              />
              {kind && side === 'server' && <QuickSetup key={server.id} server={server} />}
            </div>
            <TabPanel id={panelId} value={side} className="@container min-h-0 flex-1">
              {removal.cards.length > 0 || isScanning ? (
                <ScrollArea fade className="h-full">
                  <ModCards server={server} side={side} removal={removal} onToggle={toggle} />
                </ScrollArea>
              ) : problem && side === 'server' && !query.trim() ? (
                <FailedState
                  className="h-full"
                  title={t('common.error')}
                  description={failureText(problem)}
                />
              ) : (
                <EmptyState
                  className="h-full"
                  title={t(words.empty)}
                  action={
                    query.trim() ? (
                      <Button variant="soft" onClick={() => setQuery('')}>
                        {t('dashboard.mods.management.clearSearch')}
                      </Button>
                    ) : (
                      <Button variant="soft" onClick={() => setIsSearching(true)}>
                        {t(words.addFirst)}
                      </Button>
                    )
                  }
                />
              )}
            </TabPanel>
          </div>
        </TabPage>
        {isOver && (
          <div className="pointer-events-none absolute inset-2 z-10 grid animate-appear place-items-center rounded-xl border-2 border-dashed border-accent bg-surface/90 text-center">
            <div>
              <Upload aria-hidden className="mx-auto size-8 text-accent" />
              <p className="mt-2 text-base font-semibold">{t('dashboard.mods.management.dropToInstall')}</p>
              <p className="mt-1 text-muted">
                {t('dashboard.mods.management.dropDescription', { folder: kind ?? 'mods' })}
              </p>
            </div>
          </div>
        )}
      </div>
      <ModSearchDialog open={isSearching} onOpenChange={setIsSearching} owner={owner} />
      {question}
      {removal.question}
    </>
  );
}
