import { cx } from '../../lib/cx';
import { hashName } from './hash-name';
import { Portrait, type PortraitProps } from './Portrait';

const LETTERS = { small: 'text-xs', normal: 'text-sm', large: 'text-xl' } as const;

const TINTS = [
  'bg-[color-mix(in_oklab,var(--art-wood)_40%,var(--card))]',
  'bg-[color-mix(in_oklab,var(--art-deep)_40%,var(--card))]',
  'bg-[color-mix(in_oklab,var(--art-foam)_40%,var(--card))]',
  'bg-[color-mix(in_oklab,var(--art-leaf)_40%,var(--card))]',
] as const;

interface Props extends PortraitProps {
  /** A square tile for servers; pictures of people are round. */
  readonly square?: boolean;
}

/** The picture of a user, or the first letter of the user's name. */
export function Avatar({ square, ...props }: Props) {
  const { name, size = 'normal' } = props;
  const letter = [...name.trim()][0]?.toUpperCase();
  return (
    <Portrait {...props} shape={square ? 'rounded-lg' : 'rounded-full'}>
      <span
        className={cx(
          'grid place-items-center font-semibold',
          LETTERS[size],
          square ? TINTS[hashName(name) % TINTS.length] : 'bg-raised',
        )}
      >
        {letter}
      </span>
    </Portrait>
  );
}
