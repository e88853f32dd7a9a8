import { Slider as Radix } from 'radix-ui';
import { cx } from '../../lib/cx';
import { useField } from './field-context';

interface Props {
  readonly min: number;
  readonly max: number;
  readonly step?: number;
  readonly value: number;
  /** While it moves. */
  readonly onValueChange: (value: number) => void;
  /** Once it was let go. */
  readonly onValueCommit?: (value: number) => void;
  readonly disabled?: boolean;
  /** The accessible name, where no Field or SettingRow gives one. */
  readonly label?: string;
  /** What a screen reader says for the value, where the bare number would not do: "4 GB". */
  readonly valueText?: string;
  readonly className?: string;
}

export function Slider({
  value,
  onValueChange,
  onValueCommit,
  label,
  valueText,
  className,
  ...range
}: Props) {
  const { id: _, ...wiring } = useField();
  return (
    <Radix.Root
      {...range}
      value={[value]}
      onValueChange={([next = value]) => onValueChange(next)}
      onValueCommit={([next = value]) => onValueCommit?.(next)}
      className={cx('relative flex h-8 w-full touch-none items-center data-disabled:opacity-45', className)}
    >
      <Radix.Track className="relative h-1 grow rounded-full bg-line-strong">
        <Radix.Range className="absolute h-full rounded-full bg-accent" />
      </Radix.Track>
      <Radix.Thumb
        {...wiring}
        aria-label={label}
        aria-valuetext={valueText}
        className="block size-4 cursor-grab rounded-full border-2 border-accent bg-card transition-colors hover:bg-accent"
      />
    </Radix.Root>
  );
}
