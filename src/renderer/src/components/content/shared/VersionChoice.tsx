import { useVirtualizer } from '@tanstack/react-virtual';
import {
  ArrowDown,
  ArrowDownUp,
  ArrowUp,
  CalendarDays,
  Check,
  ChevronDown,
  Download,
  Search,
} from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useId, useMemo, useRef, useState } from 'react';
import type { ContentFile } from '#shared/types/content';
import { cx } from '../../../lib/cx';
import { formatNumberShort } from '../../../lib/number-text';
import { useTranslation } from '../../../locales/useTranslation';
import { Badge } from '../../ui/Badge';
import { Checkbox } from '../../ui/Checkbox';
import { Input } from '../../ui/Input';
import { moveInList } from '../../ui/picker-rules';
import { ScrollArea } from '../../ui/ScrollArea';
import { gameVersionsText, type VersionOrder, versionsToShow } from './version-rules';

interface Props {
  readonly files: readonly ContentFile[];
  /** The `versionId` of one of them. */
  readonly value: string | undefined;
  readonly onValueChange: (versionId: string) => void;
  /** The version of the game that is looked for: of many, a file shows this one. */
  readonly gameVersion?: string;
  /** Packs are made for one loader each. */
  readonly showsLoaders?: boolean;
  /** Stands beside the title: what is still on its way. */
  readonly note?: ReactNode;
  /** Stands below the search: lets more files into the list, or fewer. */
  readonly filters?: ReactNode;
}

/** The versions of a project. The list opens in place and covers nothing. */
export function VersionChoice({ note, ...props }: Props) {
  const { files, value, gameVersion } = props;
  const { t, language } = useTranslation('setup');
  const [isOpen, setIsOpen] = useState(false);
  const bodyId = useId();
  const chosen = files.find(({ versionId }) => versionId === value);
  const date = chosen?.publishedAt ? new Date(chosen.publishedAt).toLocaleDateString(language) : undefined;
  return (
    <section className="flex flex-col gap-2">
      <div className="flex min-h-5 items-center justify-between gap-3 text-xs text-muted">
        <h3 className="shrink-0 font-medium">{t('setup.modDetails.version')}</h3>
        {note && <span className="flex min-w-0 items-center gap-2">{note}</span>}
      </div>
      <div className="overflow-hidden rounded-lg border border-line-strong bg-surface has-[>button:focus-visible]:border-accent">
        <button
          type="button"
          aria-expanded={isOpen}
          aria-controls={bodyId}
          onClick={() => setIsOpen(!isOpen)}
          className="flex h-10 w-full items-center gap-2 bg-raised px-3 text-left outline-offset-[-2px]"
        >
          {chosen ? (
            <>
              <span title={chosen.versionName} className="truncate font-semibold">
                {chosen.versionName}
              </span>
              {chosen.gameVersions.length > 0 && (
                <span className="shrink-0 text-muted">
                  {t('setup.modpackVersionSelect.mcPrefix', {
                    version: gameVersionsText(chosen.gameVersions, gameVersion),
                  })}
                </span>
              )}
              <Stability file={chosen} />
            </>
          ) : (
            <span className="text-muted">{t('setup.modpackVersionSelect.selectVersion')}</span>
          )}
          <span className="ml-auto flex shrink-0 items-center gap-3 text-xs text-muted [&_svg]:size-3.5">
            {chosen && chosen.downloads > 0 && (
              <span className="flex items-center gap-1.5 max-sm:hidden">
                <Download aria-hidden />
                {formatNumberShort(chosen.downloads, language)}
              </span>
            )}
            {date && (
              <span className="flex items-center gap-1.5 max-sm:hidden">
                <CalendarDays aria-hidden />
                {date}
              </span>
            )}
            <ChevronDown aria-hidden className={cx('size-4! transition-transform', isOpen && 'rotate-180')} />
          </span>
        </button>
        <div id={bodyId}>{isOpen && <VersionList {...props} />}</div>
      </div>
    </section>
  );
}

const Stability = ({ file: { stability } }: { readonly file: ContentFile }) => (
  <Badge
    tone={stability === 'release' ? 'plain' : 'starting'}
    className={cx(stability === 'release' && 'bg-raised-hover')}
  >
    {stability}
  </Badge>
);

const ROW_HEIGHT = 32;
const MOST_ROWS = 6;

const ORDERS: Readonly<Record<VersionOrder, { readonly next: VersionOrder; readonly Icon: typeof ArrowUp }>> =
  {
    latest: { next: 'newestGame', Icon: ArrowDownUp },
    newestGame: { next: 'oldestGame', Icon: ArrowDown },
    oldestGame: { next: 'latest', Icon: ArrowUp },
  };

function VersionList({ files, value, onValueChange, gameVersion, showsLoaders, filters }: Props) {
  const { t } = useTranslation('setup');
  const [search, setSearch] = useState('');
  const [showsUnstable, setShowsUnstable] = useState(true);
  const [order, setOrder] = useState<VersionOrder>('latest');
  const shown = useMemo(
    () => versionsToShow(files, { search, showsUnstable, order }),
    [files, search, showsUnstable, order],
  );
  const [active, setActive] = useState(() =>
    Math.max(
      0,
      shown.findIndex(({ versionId }) => versionId === value),
    ),
  );
  const position = Math.min(active, shown.length - 1);
  const listId = useId();
  const viewport = useRef<HTMLDivElement>(null);
  const virtualizer = useVirtualizer({
    count: shown.length,
    getScrollElement: () => viewport.current,
    estimateSize: () => ROW_HEIGHT,
    initialOffset: Math.max(0, position - 1) * ROW_HEIGHT,
    initialRect: { width: 0, height: MOST_ROWS * ROW_HEIGHT },
    overscan: 4,
  });

  const press = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    const next = moveInList(event, position, shown.length, MOST_ROWS - 1);
    const entry = shown[position];
    if (next !== undefined && shown.length > 0) {
      setActive(next);
      virtualizer.scrollToIndex(next);
    } else if (event.key === 'Enter' && entry) onValueChange(entry.versionId);
    else return;
    event.preventDefault();
  };
  const searchFor = (text: string) => {
    setSearch(text);
    setActive(0);
    virtualizer.scrollToOffset(0);
  };
  const { next: nextOrder, Icon: OrderIcon } = ORDERS[order];
  const columns = cx(
    'grid items-center gap-2 px-3',
    showsLoaders ? 'grid-cols-[1fr_5rem_5.5rem_8.5rem]' : 'grid-cols-[1fr_6rem_8.5rem]',
  );

  return (
    <>
      <div className="flex items-center gap-3 p-2">
        <Input
          role="combobox"
          aria-label={t('setup.modpackVersionSelect.searchPlaceholder')}
          aria-expanded
          aria-autocomplete="list"
          aria-controls={listId}
          aria-activedescendant={shown[position] && `${listId}-${position}`}
          icon={<Search aria-hidden />}
          placeholder={t('setup.modpackVersionSelect.searchPlaceholder')}
          value={search}
          onChange={(event) => searchFor(event.target.value)}
          onKeyDown={press}
        />
        <span className="shrink-0">
          <Checkbox checked={showsUnstable} onCheckedChange={setShowsUnstable}>
            {t('setup.modpackVersionSelect.showUnstable')}
          </Checkbox>
        </span>
      </div>
      {filters && <div className="px-3 pb-2">{filters}</div>}
      <div className={cx(columns, 'h-7 border-b text-xs text-muted')}>
        <span className="truncate">{t('setup.modpackVersionSelect.tableVersion')}</span>
        <span className="truncate">{t('setup.modpackVersionSelect.tableReleaseType')}</span>
        {showsLoaders && <span className="truncate">{t('setup.modpackVersionSelect.tableLoader')}</span>}
        <button
          type="button"
          onClick={() => setOrder(nextOrder)}
          className="flex min-w-0 items-center gap-1.5 rounded-sm text-left hover:text-text"
        >
          <span className="truncate">{t('setup.modpackVersionSelect.tableMcVersion')}</span>
          <OrderIcon aria-hidden className="size-3.5 shrink-0" />
        </button>
      </div>
      <div style={{ height: Math.min(shown.length || 2, MOST_ROWS) * ROW_HEIGHT }} className="flex flex-col">
        <ScrollArea viewportRef={viewport} className="min-h-0 flex-1">
          <div
            id={listId}
            role="listbox"
            aria-label={t('setup.modDetails.version')}
            className="relative"
            style={{ height: shown.length ? virtualizer.getTotalSize() : undefined }}
          >
            {virtualizer.getVirtualItems().map(({ index, start }) => {
              const file = shown[index];
              if (!file) return null;
              const isChosen = file.versionId === value;
              return (
                // biome-ignore lint/a11y/useKeyWithClickEvents: the keys are pressed in the search field.
                // biome-ignore lint/a11y/useFocusableInteractive: the focus stays in the search field.
                <div
                  key={file.versionId}
                  id={`${listId}-${index}`}
                  role="option"
                  aria-selected={isChosen}
                  aria-setsize={shown.length}
                  aria-posinset={index + 1}
                  onPointerMove={() => setActive(index)}
                  onClick={() => onValueChange(file.versionId)}
                  style={{ transform: `translateY(${start}px)`, height: ROW_HEIGHT }}
                  className={cx(
                    columns,
                    'absolute inset-x-0 cursor-pointer border-b text-xs',
                    isChosen ? 'bg-accent-soft text-accent' : index === position && 'bg-raised',
                  )}
                >
                  <span title={file.versionName} className="truncate font-medium">
                    {file.versionName}
                  </span>
                  <span className={cx(!isChosen && 'text-muted')}>
                    {file.stability === 'release' ? file.stability : <Stability file={file} />}
                  </span>
                  {showsLoaders && <span className="truncate capitalize">{file.loaders.join(', ')}</span>}
                  <span className="flex min-w-0 items-center gap-1">
                    <span
                      title={file.gameVersions.join(', ')}
                      className={cx('min-w-0 flex-1 truncate', !isChosen && 'text-muted')}
                    >
                      {gameVersionsText(file.gameVersions, gameVersion)}
                    </span>
                    {isChosen && <Check aria-hidden className="size-4 shrink-0" />}
                  </span>
                </div>
              );
            })}
          </div>
          {shown.length === 0 && (
            <p role="status" className="grid h-16 place-items-center px-3 text-muted">
              {t('setup.modpackVersionSelect.noVersionsFound')}
            </p>
          )}
        </ScrollArea>
      </div>
    </>
  );
}
