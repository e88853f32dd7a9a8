import { Slider as Radix } from 'radix-ui';
import { useLayoutEffect, useRef } from 'react';
import { cx } from '../../lib/cx';
import { useField } from './field-context';
import { placeBetween } from './slider-rules';

const ZONES = { good: 'bg-online', fair: 'bg-starting', bad: 'bg-danger' } as const;

/** A part of the range. It starts where the previous one ends. */
export interface SliderZone {
  readonly to: number;
  readonly tone: keyof typeof ZONES;
}

interface Props {
  readonly min: number;
  readonly max: number;
  readonly step?: number;
  readonly value: number;
  /** Called while the user drags the handle. */
  readonly onValueChange: (value: number) => void;
  /** Called when the user releases the handle. */
  readonly onValueCommit?: (value: number) => void;
  readonly disabled?: boolean;
  /** Rates the values, from the lowest to the highest. The zone with the handle is highlighted. */
  readonly zones?: readonly SliderZone[];
  /** Texts below the slider: one at each end, and one at a value between them. */
  readonly scale?: {
    readonly min: string;
    readonly max: string;
    readonly mark?: { readonly at: number; readonly text: string };
  };
  /** The accessible name, when no Field or SettingRow provides one. */
  readonly label?: string;
  /** The value for screen readers, if the plain number is not clear: "4 GB". */
  readonly valueText?: string;
  readonly className?: string;
}

export function Slider(props: Props) {
  const { value, onValueChange, onValueCommit, zones, scale, label, valueText, className, ...range } = props;
  const { id: _, ...wiring } = useField(); // the id is for a label element, which cannot refer to a slider
  const { min, max } = range;
  return (
    <div className={cx('w-full', className)}>
      <Radix.Root
        {...range}
        value={[value]}
        onValueChange={([next = value]) => onValueChange(next)}
        onValueCommit={([next = value]) => onValueCommit?.(next)}
        className="relative flex h-8 w-full touch-none items-center data-disabled:opacity-45"
      >
        {zones ? (
          <Radix.Track className="relative h-2 grow forced-color-adjust-none">
            <Zones zones={zones} min={min} max={max} value={value} />
          </Radix.Track>
        ) : (
          <Radix.Track className="relative h-1 grow rounded-full bg-line-strong forced-color-adjust-none">
            <Radix.Range className="absolute h-full rounded-full bg-accent" />
          </Radix.Track>
        )}
        <Radix.Thumb
          {...wiring}
          aria-label={label}
          aria-valuetext={valueText}
          className={cx(
            'block cursor-grab rounded-full bg-card transition-colors',
            zones ? 'size-5 border-3 border-text' : 'size-4 border-2 border-accent hover:bg-accent',
          )}
        />
      </Radix.Root>
      {scale && <Scale {...scale} fraction={((scale.mark?.at ?? min) - min) / (max - min)} />}
    </div>
  );
}

/** The handle never leaves the track, so both ends of the range are inset by this much. */
const HANDLE_RADIUS = 10;

interface ZonesProps {
  readonly zones: readonly SliderZone[];
  readonly min: number;
  readonly max: number;
  readonly value: number;
}

function Zones({ zones, min, max, value }: ZonesProps) {
  const place = (at: number) => {
    const fraction = Math.min(1, Math.max(0, (at - min) / (max - min)));
    if (fraction === 0 || fraction === 1) return `${fraction * 100}%`;
    return `calc(${HANDLE_RADIUS}px + ${fraction} * (100% - ${2 * HANDLE_RADIUS}px))`;
  };
  const current = zones.findIndex(({ to }) => value <= to);
  return zones.map(({ to, tone }, index) => {
    const from = zones[index - 1]?.to ?? min;
    if (to <= from || to <= min || from >= max) return null;
    return (
      <span
        key={to}
        className={cx(
          'absolute inset-y-0 rounded-sm transition-opacity first:rounded-l-full last:rounded-r-full',
          ZONES[tone],
          index !== current && 'opacity-60',
        )}
        style={{ left: place(from), width: `calc(${place(to)} - ${place(from)} - ${to >= max ? 0 : 2}px)` }}
      />
    );
  });
}

interface ScaleProps {
  readonly min: string;
  readonly max: string;
  readonly mark?: { readonly text: string };
  readonly fraction: number;
}

function Scale({ min, max, mark, fraction }: ScaleProps) {
  const row = useRef<HTMLDivElement>(null);
  const text = mark?.text;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new text has a new width.
  useLayoutEffect(() => {
    const element = row.current;
    const [start, end, middle] = element?.children ?? [];
    if (!element || !(start instanceof HTMLElement) || !(end instanceof HTMLElement)) return;
    if (!(middle instanceof HTMLElement)) return;
    const place = () => {
      const centre = HANDLE_RADIUS + fraction * (element.offsetWidth - 2 * HANDLE_RADIUS);
      const left = placeBetween(centre, middle.offsetWidth, start.offsetWidth, end.offsetLeft, 12);
      middle.style.left = `${left}px`;
    };
    place();
    const observer = new ResizeObserver(place);
    observer.observe(element);
    return () => observer.disconnect();
  }, [fraction, text]);
  return (
    <div ref={row} className="relative flex justify-between text-xs whitespace-nowrap text-muted">
      <span>{min}</span>
      <span>{max}</span>
      {text && <span className="absolute font-medium text-text">{text}</span>}
    </div>
  );
}
