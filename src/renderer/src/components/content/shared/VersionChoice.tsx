/*
 * Lets the user choose one version from a panel that folds out below a button. The choice itself
 * belongs to the caller: `value` comes in, and `onValueChange` reports the version of a chosen
 * row. VersionChoice finds the matching file and shows it on the button, and hands its properties
 * to VersionList while the panel is open. VersionList filters and sorts the files and passes the
 * result to the picker, which draws the rows. Search, order and the unstable filter live in
 * VersionList, so closing the panel resets them.
 */
import { ArrowDown, ArrowDownUp, ArrowUp, CalendarDays, Check, ChevronDown, Download } from 'lucide-react';
import { type ReactNode, useId, useMemo, useState } from 'react';
import type { ContentFile } from '#shared/types/content';
import { cx } from '../../../lib/cx';
import { formatNumberShort } from '../../../lib/number-text';
import { useTranslation } from '../../../locales/useTranslation';
import { Badge } from '../../ui/Badge';
import { Checkbox } from '../../ui/Checkbox';
import { PickerList } from '../../ui/PickerList';
import { gameVersionsText, type VersionOrder, versionsToShow } from './version-rules';

interface Props {
  /**
   * Each `versionId` should be unique, as it finds the chosen file and serves as the key of its
   * row.
   */
  readonly files: readonly ContentFile[];
  /** The `versionId` of the chosen file. */
  readonly value: string | undefined;
  /**
   * Choosing a row calls this and nothing else, so the panel stays open until the button is
   * pressed again.
   */
  readonly onValueChange: (versionId: string) => void;
  /** The searched game version, shown for files that support several. */
  readonly gameVersion?: string;
  /** Shows the loader of each file, since modpacks support only one. */
  readonly showsLoaders?: boolean;
  /** Hides beta versions until the user wants them, unless there are no others. */
  readonly hidesUnstable?: boolean;
  /** Shown beside the title, for example the loading progress. */
  readonly note?: ReactNode;
  /** Filters below the search field. */
  readonly filters?: ReactNode;
}

/** The versions of a project. The list opens in place and covers nothing. */
export function VersionChoice({ note, ...props }: Props) {
  // `note` is taken out beforehand because it belongs to the title; the remaining properties go to
  // the list as they are.
  const { files, value, gameVersion } = props;
  const { t, language } = useTranslation('setup');
  // The list is mounted only while this is true, so each opening starts with an empty search and
  // the first order.
  const [isOpen, setIsOpen] = useState(false);
  // Links the button to the panel for screen readers. The element with this id stays in the page
  // when closed, so the reference remains valid.
  const bodyId = useId();
  // Undefined if nothing is chosen or if `value` matches no file, for example while the files are
  // still missing. The button then asks for a version, and the date and downloads are left out.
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

/**
 * Releases get a quiet badge and other stabilities a coloured one. The button shows it for both,
 * whereas the rows write "release" as plain text and keep the badge for the rest.
 */
const Stability = ({ file: { stability } }: { readonly file: ContentFile }) => (
  <Badge
    tone={stability === 'release' ? 'plain' : 'starting'}
    className={cx(stability === 'release' && 'bg-raised-hover')}
  >
    {stability}
  </Badge>
);

/**
 * In pixels. The picker gets it as the row height, and the height of the list is calculated from
 * it, so both must change together.
 */
const ROW_HEIGHT = 32;
/**
 * The list grows up to this many rows. Four files take 4 * 32 = 128 pixels, and twenty are held at
 * 6 * 32 = 192. With no files the height counts as two rows, 64 pixels, which is the height of the
 * message shown instead.
 */
const MAX_ROWS = 6;

/**
 * Each order names the one after it, so repeated clicks on the game version heading go round:
 * latest, newest game, oldest game, and latest again. The icon belongs to the current order, not
 * to the next one.
 */
const ORDERS: Readonly<Record<VersionOrder, { readonly next: VersionOrder; readonly Icon: typeof ArrowUp }>> =
  {
    latest: { next: 'newestGame', Icon: ArrowDownUp },
    newestGame: { next: 'oldestGame', Icon: ArrowDown },
    oldestGame: { next: 'latest', Icon: ArrowUp },
  };

/**
 * The file list is never changed here; the filtered and sorted result is derived from it and the
 * local state.
 */
function VersionList(props: Props) {
  const { files, value, onValueChange, gameVersion, showsLoaders, hidesUnstable, filters } = props;
  const { t } = useTranslation('setup');
  const [search, setSearch] = useState('');
  // The chosen file must be in the list when it opens.
  const [beginsWithAll] = useState(() =>
    files.some(({ versionId, stability }) => versionId === value && stability !== 'release'),
  );
  // Undefined until the user touches the checkbox. From then on the answer, true or false, takes
  // precedence over the default.
  const [isWanted, setIsWanted] = useState<boolean>();
  const hasReleases = files.some(({ stability }) => stability === 'release');
  // Without an answer, unstable versions are hidden only if the caller asks for it, the chosen
  // file was a release or absent on opening, and at least one release exists. With `hidesUnstable`
  // and two betas but no release, they are shown, as the list would otherwise be empty. `??`
  // matters here: with `||`, unticking the box would fall back to the default.
  const showsUnstable = isWanted ?? (!hidesUnstable || beginsWithAll || !hasReleases);
  const [order, setOrder] = useState<VersionOrder>('latest');
  // Recalculated when the files or one of the filters change, not on each render. The caller
  // should therefore keep the same array while its content is the same.
  const shown = useMemo(
    () => versionsToShow(files, { search, showsUnstable, order }),
    [files, search, showsUnstable, order],
  );
  const { next: nextOrder, Icon: OrderIcon } = ORDERS[order];
  // Used by the heading and by each row, which keeps the columns aligned. The template with
  // loaders has four tracks and the other three, matching the cells that are rendered in each
  // case.
  const columns = cx(
    'grid items-center gap-2 px-3',
    showsLoaders ? 'grid-cols-[1fr_5rem_5.5rem_8.5rem]' : 'grid-cols-[1fr_6rem_8.5rem]',
  );

  return (
    <PickerList
      entries={shown}
      keyOf={({ versionId }) => versionId}
      value={value}
      onChoose={({ versionId }) => onValueChange(versionId)}
      search={search}
      onSearchChange={setSearch}
      searchLabel={t('setup.modpackVersionSelect.searchPlaceholder')}
      listLabel={t('setup.modDetails.version')}
      rowHeight={ROW_HEIGHT}
      rows={MAX_ROWS}
      height={Math.min(shown.length || 2, MAX_ROWS) * ROW_HEIGHT}
      rowClass={(_file, { isChosen, isActive }) =>
        cx(columns, 'border-b text-xs', isChosen ? 'bg-accent-soft text-accent' : isActive && 'bg-raised')
      }
      beside={
        <span className="shrink-0">
          <Checkbox checked={showsUnstable} onCheckedChange={setIsWanted}>
            {t('setup.modpackVersionSelect.showUnstable')}
          </Checkbox>
        </span>
      }
      heading={
        <>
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
        </>
      }
      instead={
        shown.length === 0 && (
          <p role="status" className="grid h-16 place-items-center px-3 text-muted">
            {t('setup.modpackVersionSelect.noVersionsFound')}
          </p>
        )
      }
    >
      {(file, { isChosen }) => (
        <>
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
              {gameVersionsText(file.gameVersions, gameVersion) ||
                t('setup.modpackVersionSelect.notAvailable')}
            </span>
            {isChosen && <Check aria-hidden className="size-4 shrink-0" />}
          </span>
        </>
      )}
    </PickerList>
  );
}
