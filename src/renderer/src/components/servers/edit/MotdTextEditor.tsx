/*
 * Edits the source text of a message and shows how much of the available width its first two lines
 * use. Typing, inserted codes, presets, centring and clearing go through one function, which
 * records the text for undo before it tells the parent. The parent holds the text and passes it
 * back as `value`, and the toolbar outside reaches this component through a handle. Keyboard
 * shortcuts insert codes or undo, in place of the browser's own behaviour.
 */
import { AlignCenter, X } from 'lucide-react';
import { type KeyboardEvent, type RefObject, useEffect, useImperativeHandle, useMemo, useRef } from 'react';
import { cx } from '../../../lib/cx';
import { isMacPlatform } from '../../../lib/platform';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { IconButton } from '../../ui/IconButton';
import { Textarea } from '../../ui/Textarea';
import {
  centered,
  LINE_WIDTH,
  MAX_LINES,
  normalizeMotdFromProperties,
  parseMotdToLines,
  widthOf,
  withCode,
} from './motd-text';
import { useUndo } from './useUndo';

/**
 * What the toolbar may do to the text. It needs the handle because the selection is known only to
 * the text area.
 */
export interface MotdTextHandle {
  readonly insertCode: (code: string) => void;
  /** Replaces the whole text. The user can undo that. */
  readonly replace: (text: string) => void;
}

interface Props {
  readonly value: string;
  readonly onChange: (text: string) => void;
  readonly handle: RefObject<MotdTextHandle | null>;
}

/**
 * The letters of the shortcuts and the codes they insert: bold and italic.
 */
const CODES: Readonly<Record<string, string>> = { b: '§l', i: '§o' };

/** The message's source text, and how much of the available width it uses. */
export function MotdTextEditor({ value, onChange, handle }: Props) {
  const { t } = useTranslation('dashboard');
  const area = useRef<HTMLTextAreaElement>(null);
  const { record, undo } = useUndo(value);
  // The measurements use a normalized copy, while the field keeps exactly what the user typed.
  const lines = useMemo(() => parseMotdToLines(normalizeMotdFromProperties(value)), [value]);
  // Two entries even for a message of one line, so the number of meters does not change while
  // typing.
  const widths = [widthOf(lines[0]), widthOf(lines[1])];
  const extra = Math.max(0, lines.length - MAX_LINES);

  // Changes must come through here to be undoable. The browser's own undo does not reliably cover
  // text that is set from code.
  const change = (text: string) => {
    record(text);
    onChange(text);
  };
  const insertCode = (code: string) => {
    // A text area keeps its selection when it loses focus, so a click on the toolbar still inserts
    // at the last caret position. The end of the text is used if there is no text area.
    const { selectionStart = value.length, selectionEnd = value.length } = area.current ?? {};
    const written = withCode({ text: value, start: selectionStart, end: selectionEnd }, code);
    change(written.text);
    // The selection can only be set after the new text is rendered.
    setTimeout(() => {
      area.current?.focus();
      area.current?.setSelectionRange(written.start, written.end);
    });
  };
  // The first inserted code goes to the end of the text.
  useEffect(() => {
    const end = area.current?.value.length ?? 0;
    area.current?.setSelectionRange(end, end);
  }, []);
  // Has no dependency list on purpose: the handle is renewed with each render. A handle kept from
  // an earlier render would insert codes into an outdated text.
  useImperativeHandle(handle, () => ({ insertCode, replace: change }));

  const press = (event: KeyboardEvent) => {
    const isPrimary = isMacPlatform() ? event.metaKey : event.ctrlKey;
    // Shift and Alt are left alone. Windows reports AltGr as Ctrl with Alt, so characters typed
    // with it still work.
    if (!isPrimary || event.altKey || event.shiftKey) return;
    // With caps lock on, the key arrives as "B" and would not be found in `CODES`.
    const key = event.key.toLowerCase();
    const code = CODES[key];
    // Other shortcuts, such as copy and paste, keep their normal behaviour because this returns
    // before `preventDefault`.
    if (!code && key !== 'z') return;
    event.preventDefault();
    event.stopPropagation();
    if (code) return insertCode(code);
    const before = undo();
    // Calls `onChange` directly, since `change` would record the restored text as a new edit.
    // Undefined means that there is nothing to restore.
    if (before !== undefined) onChange(before);
  };

  return (
    <div className="flex flex-col gap-2">
      <header className="flex items-center gap-3">
        <h3 className="font-medium">{t('motd.editor.title')}</h3>
        {widths.map((width, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: there are always exactly these two lines.
          <Meter key={index} line={index + 1} width={width} />
        ))}
        <span className="ml-auto" />
        <Button
          size="small"
          title={t('motd.editor.centerTooltip')}
          disabled={value.trim() === ''}
          onClick={() => change(centered(normalizeMotdFromProperties(value)))}
        >
          <AlignCenter aria-hidden />
          {t('motd.editor.center')}
        </Button>
        <IconButton
          size="small"
          label={t('motd.editor.clearEditorTooltip')}
          disabled={value === ''}
          onClick={() => {
            // Goes through `change`, so clearing can be undone. The focus moves to the text area
            // because this button becomes disabled once the text is empty.
            change('');
            area.current?.focus();
          }}
        >
          <X />
        </IconButton>
      </header>
      <Textarea
        ref={area}
        mono
        rows={3}
        aria-label={t('motd.editor.title')}
        placeholder={t('motd.editor.placeholder')}
        value={value}
        onChange={(event) => change(event.target.value)}
        onKeyDown={press}
        className="min-h-19 resize-y"
      />
      <p className={cx('min-h-4 text-xs', extra > 0 ? 'text-danger' : 'text-starting')}>
        {extra > 0
          ? t('motd.editor.extraLinesWarning', { count: extra })
          : widths.some((width) => width > LINE_WIDTH) && t('motd.editor.widthWarning')}
      </p>
    </div>
  );
}

/**
 * The bar stops at 100 %, but the number shows the real width. A line of half `LINE_WIDTH` fills
 * 50 %, and one of twice that width fills the bar and changes its colour.
 */
function Meter({ line, width }: { readonly line: number; readonly width: number }) {
  const { t } = useTranslation('dashboard');
  // A line of exactly `LINE_WIDTH` still fits, which matches the condition of the warning below
  // the text area.
  const isLong = width > LINE_WIDTH;
  return (
    <span
      title={t('motd.editor.lineMeter', { line, width })}
      className={cx(
        'flex items-center gap-1.5 text-xs tabular-nums',
        isLong ? 'text-starting' : 'text-muted',
      )}
    >
      L{line}
      <span aria-hidden className="h-1 w-12 overflow-hidden rounded-full bg-raised">
        <span
          className={cx('block h-full', isLong ? 'bg-starting' : 'bg-accent')}
          style={{ width: `${Math.min(100, Math.round((width / LINE_WIDTH) * 100))}%` }}
        />
      </span>
      <span className="w-9">{width}px</span>
    </span>
  );
}
