/*
 * Shows the regions as one radio group: "global" on top, then groups of regions that are either
 * free to choose or blocked by a common obstacle. The measured latencies go into a ranking that
 * orders the regions, and each row also shows its own latency. The choice itself belongs to the
 * parent, which passes the value in and gets changes through a callback. Blocked regions stay
 * visible, and their rows refer to the text that gives the reason.
 */
import { Lock } from 'lucide-react';
import { RadioGroup } from 'radix-ui';
import { type CSSProperties, useId } from 'react';
import { getTunnelPingTargetId } from '#shared/rules/playit-ping';
import { isPlayitCreationRegion, type PlayitCreationRegion } from '#shared/rules/tunnel-regions';
import { cx } from '../../../lib/cx';
import { useTranslation } from '../../../locales/useTranslation';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import { SignalBars } from '../../ui/SignalBars';
import { useRegionLatencies } from '../latency/latencies';
import { type Latency, latencyOf, regionGroups } from './region-list';
import { useSteadyList } from './useSteadyList';

interface Props {
  readonly value: PlayitCreationRegion;
  /**
   * Gets just values that have passed the region check.
   */
  readonly onChange: (region: PlayitCreationRegion) => void;
  /** The tunnel types that the region must support. */
  readonly tunnelTypes?: readonly string[];
  /**
   * Blocks the whole group; regions with an obstacle are disabled even without it.
   */
  readonly disabled?: boolean;
}

/** The regions to choose from, the fastest first. */
export function PlayitRegionChoices(props: Props) {
  const { value, onChange, tunnelTypes = [], disabled = false } = props;
  const { t } = useTranslation('common');
  // Prefix for the ids of the obstacle texts, so that two lists on one page do not clash.
  const id = useId();
  const latencies = useRegionLatencies();
  const hasPremium = useTunnelsStore(({ meta }) => meta.hasPremium === true);
  // Supplies both the ranking and props for the group element; the two must come from the same
  // call.
  const list = useSteadyList(latencies, value);
  // The list's props come first, so the ones written out here win if a name occurs twice. Radix
  // reports a plain string, hence the check before onChange. In a wide container, the regions fill
  // two columns from top to bottom: 5 regions give 3 rows, so the fastest three are on the left
  // and the other two on the right.
  return (
    <RadioGroup.Root
      {...list.props}
      aria-label={t('playitRegion.label')}
      value={value}
      onValueChange={(region) => isPlayitCreationRegion(region) && onChange(region)}
      disabled={disabled}
      className="@container flex flex-col gap-3"
    >
      <Region region="global" latency={latencyOf('global', latencies)} />
      {regionGroups(tunnelTypes, hasPremium, list.ranking).map(({ obstacle, regions }) => (
        <div key={obstacle ?? 'free'}>
          {obstacle && (
            <p id={`${id}-${obstacle}`} className="flex items-center gap-2 px-3.5 pb-1.5 text-xs text-muted">
              <Lock className="size-3.5 shrink-0" aria-hidden />
              {t(obstacle === 'premium' ? 'playitRegion.requiresPremium' : 'playitRegion.unsupported')}
            </p>
          )}
          <div
            style={{ '--rows': Math.ceil(regions.length / 2) } as CSSProperties}
            className="grid auto-cols-[minmax(0,auto)] gap-x-1 @min-[28rem]:grid-flow-col @min-[28rem]:grid-rows-[repeat(var(--rows),2rem)]"
          >
            {regions.map((region) => (
              <Region
                key={region}
                region={region}
                latency={latencyOf(region, latencies)}
                obstacleId={obstacle && `${id}-${obstacle}`}
              />
            ))}
          </div>
        </div>
      ))}
    </RadioGroup.Root>
  );
}

interface RegionProps {
  readonly region: PlayitCreationRegion;
  /**
   * A number in milliseconds, a word for a test that is running or has failed, or undefined if
   * there is nothing to show yet.
   */
  readonly latency: Latency | undefined;
  /** The id of the element that explains why the region cannot be chosen. */
  readonly obstacleId?: string;
}

/**
 * One row of the group. An obstacle id both disables the row and becomes part of its description,
 * so a screen reader reads out why it cannot be chosen.
 */
function Region({ region, latency, obstacleId }: RegionProps) {
  const { t } = useTranslation('common');
  // Its own id for each row, because the name and the latency are separate elements that the radio
  // button refers to.
  const id = useId();
  const isGlobal = region === 'global';
  // Texts for a latency that is not a number; "none" stands for undefined. A number is rounded
  // instead, so 23.6 is shown as 24.
  const words = {
    testing: t('playitPing.testing'),
    failed: t('playitPing.unreachable'),
    none: t('playitPing.waiting'),
  };
  // The texts and icons let clicks through to the radio button below them; without that, a click
  // on the name would do nothing. The highlight of the chosen row follows the state of that button
  // through CSS, so no prop is needed for it.
  return (
    <div
      className={cx(
        'group relative flex h-8 items-center gap-2.5 border px-3.5 transition-colors',
        isGlobal ? 'h-11 rounded-xl border-line-strong font-medium' : 'rounded-lg border-transparent',
        'has-data-[state=checked]:border-accent has-data-[state=checked]:bg-accent-soft',
        obstacleId ? 'text-muted' : 'hover:bg-raised/50',
      )}
    >
      {/* The radio button lies below the texts and fills the row, so that the whole row is clickable. */}
      <RadioGroup.Item
        value={region}
        disabled={obstacleId !== undefined}
        aria-labelledby={`${id}-name`}
        aria-describedby={[`${id}-latency`, obstacleId].filter(Boolean).join(' ')}
        className="absolute inset-0 rounded-[inherit]"
      />
      {isGlobal && (
        <span
          aria-hidden
          className="pointer-events-none relative grid size-4 shrink-0 place-items-center rounded-full border border-line-strong transition-colors group-has-data-[state=checked]:border-accent group-has-data-[state=checked]:bg-accent"
        >
          <span className="size-1.5 rounded-full bg-on-accent opacity-0 group-has-data-[state=checked]:opacity-100" />
        </span>
      )}
      <span id={`${id}-name`} className="pointer-events-none relative min-w-0 flex-1 truncate">
        {t(`playitPing.regions.${getTunnelPingTargetId(region)}`)}
      </span>
      <SignalBars latency={latency} className="pointer-events-none relative" />
      <span
        id={`${id}-latency`}
        className="pointer-events-none relative w-18 shrink-0 text-right text-xs font-normal tabular-nums"
      >
        {typeof latency === 'number'
          ? t('playitPing.estimate', { ms: Math.round(latency) })
          : words[latency ?? 'none']}
      </span>
    </div>
  );
}
