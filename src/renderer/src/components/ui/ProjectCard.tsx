import { Package } from 'lucide-react';
import { Fragment, type ReactNode, useState } from 'react';
import { cx } from '../../lib/cx';
import { useLayer } from './layer-context';
import { MarkedIcon } from './MarkedIcon';
import { Skeleton } from './Skeleton';
import { Spinner } from './Spinner';
import { Tooltip } from './Tooltip';

/**
 * small: installed projects. normal: search results. large: search results with a few on each page.
 */
const SIZES = {
  small: { card: 'gap-3 p-3', icon: 'size-11', name: 'font-semibold', description: 'truncate' },
  normal: {
    card: 'gap-3 px-2.5 py-2',
    icon: 'size-12',
    name: 'font-semibold',
    description: 'line-clamp-2 min-h-8',
  },
  large: {
    card: 'gap-3.5 px-3 py-2',
    icon: 'size-16',
    name: 'text-base font-semibold',
    description: 'line-clamp-2 min-h-8',
  },
} as const;

interface Props {
  readonly name: string;
  readonly size?: keyof typeof SIZES;
  /** The address of the project's icon. */
  readonly icon?: string | null;
  /** Shown when the project has no icon. */
  readonly picture?: ReactNode;
  readonly description?: string;
  /** Compatible versions and the like, in one line separated by dots. */
  readonly details?: readonly ReactNode[];
  /** The logo of the catalogue. */
  readonly source?: ReactNode;
  /** Download counts and the like: beside the name, or on their own line in the large size. */
  readonly stats?: ReactNode;
  readonly mark?: 'chosen' | 'trouble';
  /** Explains the mark or why the card is dimmed. Shown on hover, and read out with the card's button. */
  readonly note?: string;
  readonly dim?: boolean;
  /** The running work in a word: "Installing...". */
  readonly busy?: string;
  /** A control in the upper right corner. */
  readonly control?: ReactNode;
  /** Controls in the lower right corner that appear on hover or focus. */
  readonly tools?: ReactNode;
  /** Called on a click anywhere on the card. */
  readonly onOpen?: () => void;
  /** The accessible name of the card's button, if the project's name does not explain it. */
  readonly openLabel?: string;
  /** The card cannot be opened but can be focused; `note` explains why. */
  readonly locked?: boolean;
}

/** The name has the focus, and the whole card shows the focus ring. */
const FOCUSED =
  'has-[h3>button:focus-visible]:outline-2 has-[h3>button:focus-visible]:outline-offset-2 has-[h3>button:focus-visible]:outline-accent';

/** A mod, plugin or modpack that is installed, found or chosen. */
export function ProjectCard(props: Props) {
  const { name, size = 'small', icon, description, details = [], source, stats, control, tools } = props;
  const { picture, mark, note, dim, busy, onOpen, openLabel, locked } = props;
  const isInDialog = useLayer() !== null;
  const [broken, setBroken] = useState<string>();
  const styles = SIZES[size];
  const isInstalling = Boolean(busy) && size === 'small';
  const isFaint = Boolean(dim || busy);
  const faded = isFaint && 'opacity-60';
  return (
    <article
      title={locked ? undefined : note} // a locked card has a tooltip
      className={cx(
        'group relative flex rounded-xl border transition-colors',
        styles.card,
        isInstalling && 'border-dashed border-line-strong',
        !isInstalling && mark === 'chosen' && 'border-accent bg-accent-soft',
        !isInstalling && mark !== 'chosen' && (isInDialog ? 'bg-surface' : 'bg-card shadow-card'),
        onOpen && FOCUSED,
        onOpen && mark !== 'chosen' && !locked && 'hover:border-line-strong',
      )}
    >
      <MarkedIcon mark={mark} className={styles.icon}>
        {icon && icon !== broken ? (
          <img
            src={icon}
            alt=""
            loading="lazy"
            draggable={false}
            onError={() => setBroken(icon)}
            className={cx('object-cover', faded)}
          />
        ) : (
          picture || <Package aria-hidden />
        )}
      </MarkedIcon>
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-2">
          <h3 title={name} className={cx('flex min-w-0', styles.name, isFaint && 'text-muted')}>
            {onOpen ? (
              <Tooltip text={locked && note} opensOnPress={locked}>
                <button
                  type="button"
                  aria-label={openLabel}
                  aria-pressed={openLabel && mark === 'chosen' ? true : undefined}
                  aria-disabled={locked}
                  aria-description={note}
                  onClick={locked ? undefined : onOpen}
                  className="truncate outline-none after:absolute after:inset-0 after:rounded-[inherit]"
                >
                  {name}
                </button>
              </Tooltip>
            ) : (
              <span className="truncate">{name}</span>
            )}
          </h3>
          {source && <span className={cx('shrink-0 [&>svg]:size-4', faded)}>{source}</span>}
          <div className="ml-auto flex shrink-0 items-center gap-2.5 pl-2 text-xs text-muted">
            {busy && (
              <span role="status" className="flex items-center gap-2 font-medium text-accent">
                <Spinner />
                {busy}
              </span>
            )}
            {size !== 'large' && stats && <Stats>{stats}</Stats>}
            {control && <span className="relative -my-1 flex">{control}</span>}
          </div>
        </div>
        <p className={cx('text-xs text-muted', styles.description)}>{description}</p>
        {size === 'large' && stats && <Stats className="mt-0.5 text-xs text-muted">{stats}</Stats>}
        <div className="flex items-center gap-2">
          <p className="mt-1 min-w-0 flex-1 truncate text-xs text-muted">
            {details.map((detail, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the details have no state and no ids.
              <Fragment key={index}>
                {index > 0 && ' · '}
                {detail}
              </Fragment>
            ))}
          </p>
          {tools && (
            <div className="relative -my-1.5 flex shrink-0 not-group-hover:not-group-focus-within:opacity-0">
              {tools}
            </div>
          )}
        </div>
      </div>
    </article>
  );
}

/** Icons with their numbers. */
function Stats({ className, children }: { readonly className?: string; readonly children: ReactNode }) {
  return (
    <div
      className={cx(
        'flex min-w-0 items-center gap-2.5 tabular-nums *:flex *:items-center *:gap-1.5 [&_svg]:size-3.5',
        className,
      )}
    >
      {children}
    </div>
  );
}

/** A placeholder for a loading project. */
export function ProjectCardPlaceholder({ size = 'small' }: Pick<Props, 'size'>) {
  const styles = SIZES[size];
  return (
    <div aria-hidden className={cx('flex rounded-xl border', styles.card)}>
      <Skeleton className={cx('shrink-0 rounded-lg', styles.icon)} />
      <div className="flex flex-1 flex-col">
        <span className="flex h-5 items-center">
          <Skeleton className="h-3.5 w-36" />
        </span>
        <span className={cx('flex items-start pt-1', size === 'small' ? 'h-4' : 'h-8')}>
          <Skeleton className="h-2.5 w-4/5" />
        </span>
        {size === 'large' && <span className="mt-0.5 h-4" />}
        <span className="mt-1 flex h-4 items-center">
          <Skeleton className="h-2.5 w-28" />
        </span>
      </div>
    </div>
  );
}
