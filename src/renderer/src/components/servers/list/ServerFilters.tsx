/*
 * Draws the panel in which the user narrows and orders the server list, with status chips, a
 * version slider and a sort menu. It keeps no state of its own: the controls take their values
 * from the server list UI store and write back through its setters, so other readers of that store
 * follow along. The versions and the permission to reset come from the parent. The slider works
 * with places in the list of versions, and `shownRange` turns the stored range into such places,
 * as it does for the filter of the list itself.
 */
import { RotateCcw } from 'lucide-react';
import { Slider } from 'radix-ui';
import { type ReactNode, useId } from 'react';
import { cx } from '../../../lib/cx';
import { useTranslation } from '../../../locales/useTranslation';
import { type ServerListSort, useServerListUIStore } from '../../../stores/useServerListUIStore';
import { Button } from '../../ui/Button';
import { Select } from '../../ui/Select';
import { filtersStatuses, shownRange } from './display-list';

/**
 * There is no chip for `stopping`, because the filter counts stopping servers as starting. The
 * class names are written out in full, since Tailwind finds only complete names in the source.
 */
const CHIPS = [
  {
    status: 'online',
    label: 'localServers.statusOnline',
    dot: 'bg-online',
    chosen: 'border-online bg-online/10',
  },
  {
    status: 'starting',
    label: 'localServers.statusStarting',
    dot: 'bg-starting',
    chosen: 'border-starting bg-starting/10',
  },
  {
    status: 'offline',
    label: 'localServers.statusOffline',
    dot: 'bg-faint',
    chosen: 'border-faint bg-raised',
  },
] as const;

/**
 * The order of the keys is the order of the options in the menu. `satisfies` makes the compiler
 * demand a label for every `ServerListSort`, so a new order cannot be added to the type without
 * one here.
 */
const SORTS = {
  default: 'localServers.sortDefault',
  status: 'localServers.sortStatus',
  'name-asc': 'localServers.sortNameAsc',
  'name-desc': 'localServers.sortNameDesc',
  'last-active': 'localServers.sortLastActive',
  'least-active': 'localServers.sortLeastActive',
  'newest-first': 'localServers.sortNewest',
  'oldest-first': 'localServers.sortOldest',
} as const satisfies Readonly<Record<ServerListSort, string>>;

interface Props {
  /** The versions of all servers, the oldest first. */
  readonly versions: readonly string[];
  /** A filter is active, or the order is not the initial one. */
  readonly canReset: boolean;
}

/** The filters and the order of the server list. */
export function ServerFilters({ versions, canReset }: Props) {
  const { t } = useTranslation('dashboard');
  // Without a selector the hook returns the whole state, so the panel renders again after any
  // change in this store.
  const { statusFilters, sortBy, toggleStatusFilter, setSortBy, resetFilters } = useServerListUIStore();
  return (
    <div className="flex flex-col gap-4">
      <header className="flex h-7 items-center justify-between">
        <h2 className="font-semibold">{t('localServers.filtersAndSorting')}</h2>
        {canReset && (
          <Button variant="quiet" size="small" onClick={resetFilters}>
            <RotateCcw aria-hidden />
            {t('localServers.resetFilters')}
          </Button>
        )}
      </header>
      <Section
        label={t('localServers.status')}
        note={filtersStatuses(statusFilters) && `${statusFilters.length} ${t('localServers.selected')}`}
      >
        <div className="flex gap-1.5">
          {CHIPS.map(({ status, label, dot, chosen }) => {
            // With all three chips chosen nothing is filtered, yet they stay pressed. Just the
            // note in the heading disappears, because `filtersStatuses` is true for one or two
            // statuses and false for none or three.
            const isChosen = statusFilters.includes(status);
            return (
              <button
                key={status}
                type="button"
                aria-pressed={isChosen}
                onClick={() => toggleStatusFilter(status)}
                className={cx(
                  'flex h-8 flex-auto items-center justify-center gap-1.5 rounded-lg border px-2 text-xs font-medium transition-colors',
                  isChosen ? chosen : 'border-line-strong text-muted hover:bg-raised',
                )}
              >
                <span aria-hidden className={cx('size-1.5 rounded-full', dot)} />
                {t(label)}
              </button>
            );
          })}
        </div>
      </Section>
      <VersionRangeSection versions={versions} />
      <Section label={t('localServers.sortBy')}>
        <Select<ServerListSort>
          label={t('localServers.sortBy')}
          value={sortBy}
          onValueChange={setSortBy}
          options={Object.entries(SORTS).map(([value, label]) => ({
            value: value as ServerListSort,
            label: t(label),
          }))}
        />
      </Section>
    </div>
  );
}

interface SectionProps {
  readonly label: string;
  /**
   * A falsy value, such as the `false` of an unmet condition, leaves the note out.
   */
  readonly note?: ReactNode;
  readonly children: ReactNode;
}

function Section({ label, note, children }: SectionProps) {
  // Links the heading to its section for screen readers. The id is generated because several
  // sections are on the page at once.
  const id = useId();
  return (
    <section aria-labelledby={id} className="flex flex-col gap-2">
      <div className="flex items-baseline justify-between gap-3">
        <h3 id={id} className="text-xs font-medium text-muted">
          {label}
        </h3>
        {note && <span className="truncate text-xs text-muted">{note}</span>}
      </div>
      {children}
    </section>
  );
}

const THUMB =
  'block size-4 cursor-grab rounded-full border-2 border-accent bg-card transition-colors hover:bg-accent';

/**
 * The thumbs stand at places in `versions`. With 1.19, 1.20 and 1.21 and a stored start of 1.20
 * they are at 1 and 2. Dragging the first thumb to 0 stores `undefined` instead of 1.19: an end at
 * the edge stays open, so an older or newer version that joins the list later is included.
 */
function VersionRangeSection({ versions }: { readonly versions: readonly string[] }) {
  const { t } = useTranslation('dashboard');
  const { versionRange, setVersionRange } = useServerListUIStore();
  const label = t('localServers.versionRange');
  // A range needs two versions to choose between, so a single one is shown as text. This return
  // has to stay below the hooks, which React must meet in the same order at every render.
  if (versions.length < 2) {
    return (
      <Section label={label}>
        <p className="text-xs">
          {versions[0]
            ? `${t('localServers.version')}: ${versions[0]}`
            : t('localServers.noVersionsAvailable')}
        </p>
      </Section>
    );
  }
  const last = versions.length - 1;
  // The stored range may name versions that no server has any more. The thumbs then take the
  // nearest places, but the store keeps the old range until a thumb is moved. `low` is at most
  // `high`, as the slider expects.
  const [low, high] = shownRange(versionRange, versions);
  return (
    <Section label={label} note={low === high ? versions[low] : `${versions[low]} – ${versions[high]}`}>
      <Slider.Root
        min={0}
        max={last}
        value={[low, high]}
        onValueChange={([from = 0, to = last]) =>
          setVersionRange({
            from: from === 0 ? undefined : versions[from],
            to: to === last ? undefined : versions[to],
          })
        }
        className="relative flex h-5 touch-none items-center"
      >
        <Slider.Track className="relative h-1 grow rounded-full bg-line-strong">
          <Slider.Range className="absolute h-full rounded-full bg-accent" />
        </Slider.Track>
        <Slider.Thumb aria-label={label} aria-valuetext={versions[low]} className={THUMB} />
        <Slider.Thumb aria-label={label} aria-valuetext={versions[high]} className={THUMB} />
      </Slider.Root>
      <div className="flex justify-between gap-3 text-xs text-muted">
        <span className="truncate" title={versions[0]}>
          {versions[0]}
        </span>
        <span className="truncate" title={versions[last]}>
          {versions[last]}
        </span>
      </div>
    </Section>
  );
}
