/*
 * Shows an editable text with coloured tokens by stacking a text area with transparent letters on
 * a painted layer that ignores the pointer. Each edit goes through paint, which compares the new
 * lines with those painted last and replaces only the differing elements, and then to the parent.
 * Scrolling the text area moves the layer along.
 */
import { type UIEvent, useCallback, useId, useLayoutEffect, useRef } from 'react';
import { cx } from '../../../../lib/cx';
import { useTranslation } from '../../../../locales/useTranslation';
import { changedLines, TOKEN_COLOURS, tokensOf } from './properties-colours';

interface Props {
  /** The initial text. The component does not read it again after the user's changes. */
  readonly text: string;
  /**
   * Receives the whole text after each edit, not just the changed part.
   */
  readonly onTextChange?: (text: string) => void;
  /** Why the text cannot be edited. */
  readonly lockedNote?: string;
  /**
   * Also takes away the flex class, which would otherwise override the display of the hidden
   * attribute.
   */
  readonly hidden?: boolean;
}

/**
 * Builds one block per line, so that the position of an element in the layer equals the index of
 * its line. The text is set through textContent, so markup in the file stays plain text.
 */
function lineElement(line: string): HTMLElement {
  const element = document.createElement('div');
  const tokens = tokensOf(line);
  // Gives an empty line its height.
  if (tokens.length === 0) element.textContent = line || '\u200b';
  for (const { text, kind } of tokens) {
    const span = document.createElement('span');
    span.textContent = text;
    span.style.color = TOKEN_COLOURS[kind];
    if (kind === 'comment') span.style.fontStyle = 'italic';
    element.append(span);
  }
  return element;
}

/** Both layers need the same classes, so that the colours match the letters. */
const TEXT =
  'absolute inset-0 size-full resize-none overflow-y-scroll px-3 py-2 font-mono text-xs/5 break-all whitespace-pre-wrap [scrollbar-gutter:stable] [scrollbar-color:var(--line-strong)_transparent] [scrollbar-width:thin] [font-variant-ligatures:none] [tab-size:4]';

/**
 * A text area above a coloured copy of its text. A file can have thousands of lines, so only changed lines
 * are coloured again.
 */
export function ColouredText({ text, onTextChange, lockedNote, hidden }: Props) {
  const { t } = useTranslation('dashboard');
  const noteId = useId();
  const area = useRef<HTMLTextAreaElement>(null);
  const layer = useRef<HTMLDivElement>(null);
  const painted = useRef<readonly string[]>([]);

  const paint = useCallback((next: string) => {
    const lines = next.split('\n');
    // Here from is the index of the first line to replace, and same is the number of lines kept at
    // the end. If a, b, c becomes a, x, y, c with from 1 and same 1, then 3 - 1 - 1 = 1 element
    // goes and the slice from 1 to 3 adds x and y before c.
    const { from, same } = changedLines(painted.current, lines);
    const elements = layer.current?.children;
    // The children are a live collection: after each removal the next element moves to the same
    // index, so the index stays at from.
    for (let count = painted.current.length - same - from; count > 0; count--) elements?.[from]?.remove();
    const added = document.createDocumentFragment();
    for (const line of lines.slice(from, lines.length - same)) added.append(lineElement(line));
    layer.current?.insertBefore(added, elements?.[from] ?? null);
    // Must always describe the elements in the layer, because the next call counts its removals
    // from it.
    painted.current = lines;
  }, []);
  useLayoutEffect(() => {
    // React does not control this text area, so a new text from the parent has to be written into
    // it by hand. The layout effect also paints the colours before the browser shows the otherwise
    // invisible letters.
    if (area.current && area.current.value !== text) area.current.value = text;
    paint(text);
  }, [text, paint]);

  const follow = ({ currentTarget }: UIEvent<HTMLTextAreaElement>) => {
    if (layer.current) layer.current.scrollTop = currentTarget.scrollTop;
  };
  return (
    <div hidden={hidden} className={cx('min-h-0 flex-1 flex-col gap-1.5', !hidden && 'flex')}>
      <div className="relative min-h-0 flex-1 overflow-hidden rounded-lg border border-line-strong bg-[#1E1E1E] text-[#D4D4D4] focus-within:border-accent">
        <div
          ref={layer}
          aria-hidden
          className={cx(TEXT, 'pointer-events-none contain-strict will-change-transform')}
        />
        <textarea
          ref={area}
          defaultValue={text}
          aria-label={t('propertiesFile.serverProperties')}
          aria-describedby={lockedNote && noteId}
          readOnly={lockedNote !== undefined}
          spellCheck={false}
          autoCapitalize="off"
          autoCorrect="off"
          onScroll={follow}
          onChange={(event) => {
            paint(event.target.value);
            onTextChange?.(event.target.value);
          }}
          className={cx(TEXT, 'bg-transparent text-transparent caret-[#D4D4D4] outline-none')}
        />
      </div>
      {lockedNote && (
        <p id={noteId} className="text-xs text-muted">
          {lockedNote}
        </p>
      )}
    </div>
  );
}
