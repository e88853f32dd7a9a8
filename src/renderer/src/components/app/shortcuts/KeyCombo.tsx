import { Fragment } from 'react';
import { formatShortcutForPlatform } from '../../../lib/platform';

/** Texts and the signs between them, in turns: "Alt+1 – Alt+9" gives "Alt", "+", "1", "–", "Alt", "+", "9". */
const partsOf = (keys: string): readonly string[] => keys.split(/ ([–/]) |(\+)/).filter(Boolean);

/** A shortcut drawn as the keys of this computer. */
export function KeyCombo({ keys }: { readonly keys: string }) {
  return (
    <span className="flex shrink-0 items-center gap-1 text-xs text-faint">
      {partsOf(formatShortcutForPlatform(keys)).map((part, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a text never change their places.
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
