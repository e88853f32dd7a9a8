/*
 * Lists the player's worlds as a listbox and puts the rows for browsing below it, outside the
 * scrolling area. Choosing a row calls importWorld with its folder, and the browse rows call
 * browse; the selection is then read back from the config store, not kept here. Until worlds is
 * defined, placeholder rows stand in for the list. An imported world that is not in the list gets
 * a row of its own at the top.
 */
import { Compass, Eye, FolderOpen, Gamepad2, Globe, Hammer } from 'lucide-react';
import type { KeyboardEvent } from 'react';
import { editionOf } from '#shared/rules/server-kinds';
import type { WorldInfo } from '#shared/types/contract/servers/worlds';
import { cx } from '../../../../lib/cx';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { useWorldSetupStore } from '../../../../stores/useWorldSetupStore';
import { MarkedIcon } from '../../../ui/MarkedIcon';
import { ScrollArea } from '../../../ui/ScrollArea';
import { Skeleton } from '../../../ui/Skeleton';
import type { WorldImport, WorldSource } from './useWorldImport';

/**
 * The keys are the capitalised values of gameMode in WorldInfo, which GameMode uses for a direct
 * lookup.
 */
const GAME_MODES = {
  Survival: { icon: Gamepad2, label: 'setup.world.gameModeSurvival' },
  Creative: { icon: Hammer, label: 'setup.world.gameModeCreative' },
  Adventure: { icon: Compass, label: 'setup.world.gameModeAdventure' },
  Spectator: { icon: Eye, label: 'setup.world.gameModeSpectator' },
} as const;

/** The host's value for a world without a version. */
const UNKNOWN_VERSION: WorldInfo['version'] = 'Unknown';

/**
 * Shared by the real and the waiting rows, so that the list keeps its row height when the worlds
 * arrive. The scroll margin keeps a focused row away from the lower edge.
 */
const ROW = 'flex h-15 w-full shrink-0 scroll-mb-10 items-center gap-3 rounded-lg px-2 text-left';

/** The player's worlds, and a button to import another one. */
export function MinecraftWorldSelector({ worlds, importWorld, browse }: WorldImport) {
  const { t } = useTranslation('setup');
  const { serverType, importedWorld, worldPath, worldName } = useServerConfigStore((state) => state.config);
  const version = useWorldSetupStore((state) => state.importedWorldVersion);
  // A path counts only together with importedWorld.
  const chosen = importedWorld ? worldPath : undefined;
  // While the list loads, nobody can tell whether the world is in it, so the extra row waits for
  // worlds.
  const isFromElsewhere = chosen && worlds && !worlds.some(({ folderPath }) => folderPath === chosen);
  const isBedrock = editionOf(serverType) === 'bedrock';
  // Tab reaches a single row: the chosen one, or the first if none is chosen. For a world from
  // elsewhere that is the extra row, since no listed path matches; the arrow keys lead to the
  // others.
  const isTabStop = (path: string, index: number) => (chosen ? path === chosen : index === 0);
  return (
    <>
      <ScrollArea fade className="min-h-0 flex-1">
        <div
          role="listbox"
          aria-label={t('setup.world.importExisting')}
          aria-busy={!worlds}
          onKeyDown={moveFocus}
          className="flex flex-col p-1"
        >
          {!worlds && [0, 1, 2, 3, 4].map((row) => <WaitingRow key={row} />)}
          {isFromElsewhere && (
            <WorldRow name={worldName ?? ''} detail={chosen} version={version} isChosen isTabStop />
          )}
          {worlds?.map((world, index) => (
            <WorldRow
              key={world.folderPath}
              name={world.name}
              detail={<LastPlayed time={world.lastModified} />}
              version={isBedrock ? undefined : world.version}
              world={world}
              isChosen={world.folderPath === chosen}
              isTabStop={isTabStop(world.folderPath, index)}
              onChoose={() => void importWorld(world.folderPath)}
            />
          ))}
        </div>
      </ScrollArea>
      <div className="flex shrink-0 flex-col border-t">
        {isBedrock ? (
          <>
            <BrowseRow label={t('setup.worldSelector.browseFolder')} source="folder" browse={browse} />
            <BrowseRow label={t('setup.worldSelector.browseMcworld')} source="archive" browse={browse} />
          </>
        ) : (
          <BrowseRow label={t('setup.worldSelector.browseAnother')} browse={browse} />
        )}
      </div>
    </>
  );
}

/** Arrow keys move only the focus, because each selection is checked and may change the server's version. */
function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  // Read from the DOM at each key press, so the extra row is included in the order shown on
  // screen.
  const options = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="option"]')];
  // If no option has the focus this is -1, and both ArrowDown and ArrowUp lead to the first row.
  const position = options.indexOf(document.activeElement as HTMLElement);
  // ArrowDown has no upper limit: with three rows and position 2 it gives 3, where no option
  // exists, so the focus stays.
  const targets: Readonly<Record<string, number>> = {
    ArrowDown: position + 1,
    ArrowUp: Math.max(0, position - 1),
    Home: 0,
    End: options.length - 1,
  };
  const target = targets[event.key];
  // Compared with undefined because 0 is a valid target. Other keys keep their normal effect, so
  // Enter and Space still press the focused button.
  if (target === undefined) return;
  // Otherwise the same key would also scroll the list.
  event.preventDefault();
  options[target]?.focus();
}

interface RowProps {
  readonly name: string;
  readonly detail: React.ReactNode;
  /**
   * Without a value the row shows no version, as for the listed worlds of a Bedrock server.
   */
  readonly version: string | undefined;
  /** Undefined for a world in another folder, of which only the path is known. */
  readonly world?: WorldInfo;
  readonly isChosen: boolean;
  readonly isTabStop: boolean;
  /**
   * Missing for the world from elsewhere, which is already chosen, so a click on it does nothing.
   */
  readonly onChoose?: () => void;
}

/**
 * The image has an empty alt text because the name stands beside it. Without a world there is
 * neither an icon of its own nor a game mode, and the globe is shown.
 */
function WorldRow({ name, detail, version, world, isChosen, isTabStop, onChoose }: RowProps) {
  const { t } = useTranslation('setup');
  return (
    <button
      type="button"
      role="option"
      aria-selected={isChosen}
      tabIndex={isTabStop ? 0 : -1}
      onClick={onChoose}
      className={cx(ROW, 'transition-colors', isChosen ? 'bg-accent-soft' : 'hover:bg-raised')}
    >
      <MarkedIcon mark={isChosen ? 'chosen' : undefined} className="size-11 self-center!">
        {world?.iconDataUrl ? (
          <img
            src={world.iconDataUrl}
            alt=""
            loading="lazy"
            decoding="async"
            className="object-cover [image-rendering:pixelated]"
          />
        ) : (
          <Globe aria-hidden />
        )}
      </MarkedIcon>
      <span className="flex min-w-0 flex-1 flex-col">
        <span className="flex gap-4">
          <span className="min-w-0 flex-1 truncate font-semibold" title={name}>
            {name}
          </span>
          {version && (
            <span className="shrink-0 text-xs/5 text-muted">
              {version === UNKNOWN_VERSION
                ? t('setup.worldSelector.versionUnknown')
                : t('setup.worldSelector.version', { version })}
            </span>
          )}
        </span>
        <span className="flex gap-4 text-xs text-muted">
          <span className="min-w-0 flex-1 truncate">{detail}</span>
          {world && <GameMode {...world} />}
        </span>
      </span>
    </button>
  );
}

/**
 * Disabled commands give false, which the filter drops, so no separator is left behind the game
 * mode.
 */
function GameMode({ gameMode, commandsEnabled }: WorldInfo) {
  const { t } = useTranslation('setup');
  const { icon: Icon, label } = GAME_MODES[gameMode];
  return (
    <span className="flex shrink-0 items-center gap-1.5">
      <Icon aria-hidden className="size-3.5" />
      {[t(label), commandsEnabled && t('setup.worldSelector.commands')].filter(Boolean).join(' · ')}
    </span>
  );
}

/**
 * Formats in the language of the translations, which may differ from the system's, and in the
 * local time zone. The date and time are first joined by one translated text, then put into
 * another, so that each language can set its own order.
 */
function LastPlayed({ time }: { readonly time: string }) {
  const { t, language } = useTranslation('setup');
  const moment = new Date(time);
  const date = moment.toLocaleDateString(language, { year: 'numeric', month: '2-digit', day: '2-digit' });
  const clock = moment.toLocaleTimeString(language, { hour: '2-digit', minute: '2-digit' });
  return t('setup.worldSelector.lastPlayed', {
    date: t('setup.worldSelector.playedAt', { date, time: clock }),
  });
}

/**
 * Copies the icon size and the two text lines of WorldRow.
 */
const WaitingRow = () => (
  <span className={ROW}>
    <Skeleton className="size-11 rounded-lg" />
    <span className="flex flex-1 flex-col gap-2">
      <Skeleton className="h-3 w-36" />
      <Skeleton className="h-2.5 w-52" />
    </span>
  </span>
);

interface BrowseProps extends Pick<WorldImport, 'browse'> {
  readonly label: string;
  /**
   * Left out for Java servers, which have only one way to browse.
   */
  readonly source?: WorldSource;
}

/**
 * The icon column is as wide as the icons in WorldRow, and the padding equals that of the list and
 * its rows together, so labels line up with world names.
 */
const BrowseRow = ({ label, source, browse }: BrowseProps) => (
  <button
    type="button"
    onClick={() => void browse(source)}
    className="flex h-11 items-center gap-3 px-3 text-left font-semibold transition-colors last:rounded-b-[11px] hover:bg-raised"
  >
    <span className="grid w-11 place-items-center text-muted">
      <FolderOpen aria-hidden className="size-4" />
    </span>
    {label}
  </button>
);
