/** A key press and what it meets. */
export interface KeyPress {
  /** What the key types: "n", "N", "ArrowUp". */
  readonly key: string;
  /** Where the key lies, as a US keyboard names it: "KeyN". */
  readonly code: string;
  /** Ctrl; on a Mac, Command. */
  readonly primary: boolean;
  readonly alt: boolean;
  readonly shift: boolean;
  /** The key is held down. */
  readonly repeat: boolean;
  readonly focus: Focus;
  /** A dialog or a menu lies over the screen. */
  readonly isCovered: boolean;
  /** The user has not agreed to the terms yet: nothing may open over the question. */
  readonly isBarred: boolean;
}

/** What has the focus: a text, a control that takes arrow keys itself, any other control, or nothing. */
export type Focus = 'text' | 'choice' | 'control' | 'none';

type Test = (press: KeyPress) => boolean;

interface Rule {
  readonly keys: Test;
  /** The first one with a handler is called. */
  readonly actionIds: readonly string[];
  /** Elsewhere the press belongs to what has the focus. */
  readonly holds?: Test;
  /** Here nothing happens, not even what the browser would do. */
  readonly isStifled?: Test;
}

const types = ({ key, code }: KeyPress, character: string, position: string): boolean =>
  key.toLowerCase() === character || code === position;

/** Also by its place, for keyboards on which it types another character. */
const primary =
  (character: string, position: string): Test =>
  (press) =>
    press.primary && !press.alt && !press.shift && types(press, character, position);

const alone =
  (key: string): Test =>
  (press) =>
    press.key === key && !press.primary && !press.alt && !press.shift;

const isHeld: Test = ({ repeat }) => repeat;
const isOutsideText: Test = ({ focus }) => focus !== 'text';
/** Nobody starts or stops a server from within a text or a dialog. */
const isOnScreen: Test = (press) => isOutsideText(press) && !press.isCovered;

const TAB_RULES: readonly Rule[] = Array.from({ length: 10 }, (_, digit) => ({
  keys: (press) =>
    (press.alt || press.primary) &&
    !press.shift &&
    (types(press, String(digit), `Digit${digit}`) || press.code === `Numpad${digit}`),
  actionIds: [`dashboard.tab-${digit}`],
  // Windows writes "§" as Alt with 21 on the number pad.
  holds: ({ focus, alt, code }) => !(focus === 'text' && alt && code.startsWith('Numpad')),
}));

const RULES: readonly Rule[] = [
  { keys: primary('/', 'Slash'), actionIds: ['modal.reference'], isStifled: isHeld },
  { keys: primary(',', 'Comma'), actionIds: ['global.settings'] },
  { keys: alone('F1'), actionIds: ['global.help'], isStifled: isHeld },
  { keys: alone('F3'), actionIds: ['global.diagnostics'], isStifled: isHeld },
  { keys: alone('F4'), actionIds: ['global.upload-app-logs'], isStifled: isHeld },
  { keys: alone('F6'), actionIds: ['global.upload-server-log'], isStifled: isHeld },
  { keys: primary('n', 'KeyN'), actionIds: ['global.new-server'], holds: isOutsideText, isStifled: isHeld },
  { keys: primary('f', 'KeyF'), actionIds: ['console.search', 'server-list.search'] },
  {
    keys: alone('ArrowUp'),
    actionIds: ['server-list.navigate-up'],
    holds: (press) => isOnScreen(press) && press.focus !== 'choice',
  },
  {
    keys: alone('ArrowDown'),
    actionIds: ['server-list.navigate-down'],
    holds: (press) => isOnScreen(press) && press.focus !== 'choice',
  },
  {
    keys: alone('Enter'),
    actionIds: ['server-list.open'],
    holds: (press) => isOnScreen(press) && press.focus === 'none',
  },
  ...TAB_RULES,
  {
    keys: (press) => primary('`', 'Backquote')(press) || primary('dead', 'BracketLeft')(press),
    actionIds: ['dashboard.jump-console'],
  },
  { keys: primary('enter', 'Enter'), actionIds: ['dashboard.start'], holds: isOnScreen, isStifled: isHeld },
  { keys: primary('.', 'Period'), actionIds: ['dashboard.stop'], holds: isOnScreen, isStifled: isHeld },
  {
    keys: primary('r', 'KeyR'),
    actionIds: ['dashboard.restart'],
    isStifled: (press) => isHeld(press) || !isOnScreen(press),
  },
  {
    keys: (press) => press.primary && press.shift && !press.alt && types(press, 'k', 'KeyK'),
    actionIds: ['dashboard.kill'],
    isStifled: (press) => isHeld(press) || !isOnScreen(press),
  },
  { keys: primary('l', 'KeyL'), actionIds: ['console.clear'] },
  { keys: primary('k', 'KeyK'), actionIds: ['console.focus-input'] },
  // A dialog may have something of its own to save.
  { keys: primary('s', 'KeyS'), actionIds: ['settings.save'], isStifled: ({ isCovered }) => isCovered },
];

/**
 * The shortcut that a key press is on the screen that is shown, "stifled" when it is one that may not act now.
 * Any other press is left alone.
 */
export function shortcutOf(
  press: KeyPress,
  hasHandler: (actionId: string) => boolean,
): { readonly actionId: string } | 'stifled' | undefined {
  for (const { keys, actionIds, holds, isStifled } of RULES) {
    const actionId = actionIds.find(hasHandler);
    if (!actionId || !keys(press) || holds?.(press) === false) continue;
    return press.isBarred || isStifled?.(press) ? 'stifled' : { actionId };
  }
  return undefined;
}
