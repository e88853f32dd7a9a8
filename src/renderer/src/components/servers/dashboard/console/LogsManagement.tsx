import { useState } from 'react';
import { ConsoleBody } from './ConsoleBody';
import { FullScreenConsole } from './FullScreenConsole';
import type { InsightAction } from './insight-rules';
import { LevelFilterButtons } from './LevelFilterButtons';
import { LogActions } from './LogActions';
import { LogFileSelect } from './LogFileSelect';
import { useConsole } from './useConsole';
import { useSteady } from './useSteady';

interface Props {
  readonly serverId: string;
  readonly openServerFolder: () => void;
}

/** The console tab: what the server says, what it said before, and a line to answer it. */
export function LogsManagement({ serverId, openServerFolder }: Props) {
  const console = useConsole(serverId);
  const [isFullScreen, setIsFullScreen] = useState(false);

  const onAction = useSteady((action: InsightAction) => {
    if (action.type === 'open-crash-report') void console.showCrashReport(action.payload.fileName);
    if (action.type === 'open-folder') {
      setIsFullScreen(false);
      openServerFolder();
    }
  });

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
        {/* In a small window they have a row of their own. */}
        <div className="order-last @3xl:order-none">
          <LevelFilterButtons
            counts={console.counts}
            value={console.filter}
            onValueChange={console.setFilter}
          />
        </div>
        <LogActions {...console.actions} isFullScreen={false} setFullScreen={setIsFullScreen} />
      </header>
      <ConsoleBody console={console} isBehind={isFullScreen} onAction={onAction} />
      <FullScreenConsole
        open={isFullScreen}
        onOpenChange={setIsFullScreen}
        console={console}
        onAction={onAction}
      />
    </section>
  );
}
