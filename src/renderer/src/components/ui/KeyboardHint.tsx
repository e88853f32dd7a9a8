import { cx } from '../../lib/cx';
import { formatShortcutForPlatform } from '../../lib/platform';

interface Props {
  /** Key names of Windows and Linux, joined by "+": "Ctrl+F". */
  readonly keys: string;
  readonly className?: string;
}

export function KeyboardHint({ keys, className }: Props) {
  return (
    <kbd className={cx('font-mono text-xs text-muted', className)}>
      {formatShortcutForPlatform(keys).replaceAll('+', ' ')}
    </kbd>
  );
}
