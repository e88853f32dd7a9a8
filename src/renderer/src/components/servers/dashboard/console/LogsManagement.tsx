/*
 * Puts the Console tab together around a single console object from useConsole, which the file
 * list, filter, search, log body and full-screen view share. Only the state of the full screen and
 * of the two dialogs is kept here. Advice in the log sends its actions up to onAction, which opens
 * a report, a folder, a dialog or another tab.
 */
import { useMemo, useState } from 'react';
import { serverKindOf } from '#shared/rules/server-kinds';
import { useStableCallback } from '../../../../hooks/useStableCallback';
import type { TabProps } from '../../../../lib/dashboard-tabs';
import { GeyserConfigLine } from '../../../network/geyser/GeyserConfigPrompt';
import { openServerFolder } from '../../shared/open-server-folder';
import { ConsoleBody } from './ConsoleBody';
import { FullScreenConsole } from './FullScreenConsole';
import type { AdvicePlace, InsightAction } from './insight-rules';
import { LevelFilterButtons } from './LevelFilterButtons';
import { LogActions } from './LogActions';
import { LogFileSelect } from './LogFileSelect';
import { LogSearchBar } from './LogSearchBar';
import { ShareLogDialog } from './ShareLogDialog';
import { UpdatePaperDialog } from './UpdatePaperDialog';
import { useConsole } from './useConsole';

/**
 * Maps the action types that lead to another tab to the name of that tab.
 */
const TAB_OF = { 'open-settings': 'settings', 'open-mods': 'mods' } as const;

/** The Console tab: the live output, older log files, and the command line. */
export function LogsManagement({ server, tabs, openTab }: TabProps) {
  // Hides the global console inside this component, so console.log is not the browser's logger
  // here.
  const console = useConsole(server.id);
  const [isFullScreen, setIsFullScreen] = useState(false);
  const [isSharing, setIsSharing] = useState(false);
  // Tells the advice what it may link to: the tabs, and also the Paper update if the kind of
  // server has builds. An unknown server type gets the tabs alone. The memo keeps the same array
  // between renders, so it does not count as a changed prop.
  const places = useMemo(
    (): readonly AdvicePlace[] =>
      serverKindOf(server.serverType)?.hasBuilds ? [...tabs, 'paper-update'] : tabs,
    [server.serverType, tabs],
  );
  const [isUpdatingPaper, setIsUpdatingPaper] = useState(false);
  // Goes to the memoised LogActions, which would render again for each new function.
  const share = useStableCallback(() => setIsSharing(true));

  // At most one of these branches applies to an action, as each tests for a different type. The
  // calls marked void are not awaited.
  const onAction = useStableCallback((action: InsightAction) => {
    if (action.type === 'open-crash-report') void console.showCrashReport(action.payload.fileName);
    // This is the only branch that also leaves the full screen.
    if (action.type === 'open-folder') {
      setIsFullScreen(false);
      void openServerFolder(server);
    }
    if (action.type === 'update-paper') setIsUpdatingPaper(true);
    // The two comparisons narrow the type to the keys of TAB_OF, so an action of type open-mods
    // opens the tab mods.
    if (action.type === 'open-settings' || action.type === 'open-mods') openTab(TAB_OF[action.type]);
  });

  // The search field is left out of the header during full screen, because searchInput is one
  // reference and can point to only one field. The header's LogActions gets a fixed false, so its
  // button can only enter full screen.
  return (
    <section className="@container flex h-full min-w-0 flex-col">
      <header className="flex flex-wrap items-center gap-2 border-b px-3 py-2">
        <div className="max-w-72 min-w-0">
          <LogFileSelect
            files={console.files}
            value={console.selectedFile}
            onValueChange={console.select}
            onOpen={console.refreshFiles}
          />
        </div>
        {/* In a small window, the level filter has its own row. */}
        <div className="order-last @min-[44rem]:order-none">
          <LevelFilterButtons
            counts={console.counts}
            value={console.filter}
            onValueChange={console.setFilter}
          />
        </div>
        {console.search !== undefined && !isFullScreen && <LogSearchBar console={console} />}
        <LogActions {...console.actions} share={share} isFullScreen={false} setFullScreen={setIsFullScreen} />
      </header>
      <GeyserConfigLine server={server} />
      <ConsoleBody console={console} isBehind={isFullScreen} places={places} onAction={onAction} />
      <FullScreenConsole
        open={isFullScreen}
        onOpenChange={setIsFullScreen}
        console={console}
        places={places}
        onAction={onAction}
        onShare={share}
      />
      <ShareLogDialog
        serverId={server.id}
        file={{ name: console.selectedFile, category: console.isCrashReport ? 'crash-report' : 'log' }}
        open={isSharing}
        onClose={() => setIsSharing(false)}
      />
      <UpdatePaperDialog
        server={server}
        open={isUpdatingPaper}
        onClose={() => setIsUpdatingPaper(false)}
        onUpdated={console.reload}
        onOpenSettings={() => openTab('settings')}
      />
    </section>
  );
}
