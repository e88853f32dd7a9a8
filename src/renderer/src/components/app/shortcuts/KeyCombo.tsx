import { Fragment } from 'react';
import { formatShortcutForPlatform } from '../../../lib/platform';

/** Splits "Alt+1 – Alt+9" into "Alt", "+", "1", "–", "Alt", "+", "9": every second part is a separator. */
const partsOf = (keys: string): readonly string[] => keys.split(/ ([–/]) |(\+)/).filter(Boolean);

/** A shortcut displayed with the key names of this platform. */
export function KeyCombo({ keys }: { readonly keys: string }) {
  return (
    <span className="flex shrink-0 items-center gap-1 text-xs text-faint">
      {partsOf(formatShortcutForPlatform(keys)).map((part, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a text never change their order.
        <Fragment key={place}>
          {place % 2 ? (
            part
          ) : (
            <kbd className="min-w-6 rounded-md border border-line-strong bg-raised px-1.5 py-0.5 text-center font-sans font-medium text-text">
              {part}
            </kbd>
          )}
        </Fragment>
      ))}
    </span>
  );
}
