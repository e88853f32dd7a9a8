/** A key press, and the state of the window at that moment. */
export interface KeyPress {
  /** The typed character or the key's name: "n", "N", "ArrowUp". */
  readonly key: string;
  /** The physical key, named as on a US keyboard: "KeyN". */
  readonly code: string;
  /** Ctrl; on a Mac, Command. */
  readonly primary: boolean;
  readonly alt: boolean;
  readonly shift: boolean;
  /** The event repeats because the key is held down. */
  readonly repeat: boolean;
  readonly focus: Focus;
  /** A dialog or a menu is open. */
  readonly isCovered: boolean;
  /** The user has not accepted the terms yet, so no shortcut may open something above that dialog. */
  readonly hasPendingTerms: boolean;
}

/**
 * The kind of the focused element: a text field, a control that uses the arrow keys, another control, or
 * none.
 */
export type Focus = 'text' | 'choice' | 'control' | 'none';

type Test = (press: KeyPress) => boolean;

interface Rule {
  readonly keys: Test;
  /** The first of these actions that has a handler runs. */
  readonly actionIds: readonly string[];
  /** Where the shortcut applies. Elsewhere the focused element receives the key. */
  readonly applies?: Test;
  /** Where the key does nothing at all: the browser's own action is prevented too. */
  readonly isSuppressed?: Test;
}

/**
 * Matches by the typed character. On keyboards with another alphabet, and for digits and "`", which some keyboards type only
 * with Shift or not at all, the physical key counts too.
 */
const types = ({ key, code }: KeyPress, character: string, position: string): boolean =>
  key.toLowerCase() === character || (code === position && (/[\d`]/.test(character) || !/^[!-~]$/.test(key)));

const primary =
  (character: string, position: string): Test =>
  (press) => {
    const isShiftFree = !press.shift || (character === '/' && press.key === '/'); // on many keyboards "/" needs Shift
    return press.primary && !press.alt && isShiftFree && types(press, character, position);
  };

const alone =
  (key: string): Test =>
  (press) =>
    press.key === key && !press.primary && !press.alt && !press.shift;

const isHeld: Test = ({ repeat }) => repeat;
const isOutsideText: Test = ({ focus }) => focus !== 'text';
/** Servers must not be started or stopped from within a text field or a dialog. */
const isOnScreen: Test = (press) => isOutsideText(press) && !press.isCovered;

const TAB_RULES: readonly Rule[] = Array.from({ length: 10 }, (_, digit) => ({
  keys: (press) =>
    (press.alt || press.primary) &&
    !press.shift &&
    (types(press, String(digit), `Digit${digit}`) || press.code === `Numpad${digit}`),
  actionIds: [`dashboard.tab-${digit}`],
  // On Windows, users type "§" as Alt+21 on the number pad.
  applies: ({ focus, alt, code }) => !(focus === 'text' && alt && code.startsWith('Numpad')),
}));

const RULES: readonly Rule[] = [
  // The list of all shortcuts.
  { keys: primary('/', 'Slash'), actionIds: ['modal.reference'], isSuppressed: isHeld },
  { keys: primary(',', 'Comma'), actionIds: ['global.settings'] },
  { keys: alone('F1'), actionIds: ['global.help'], isSuppressed: isHeld },
  { keys: alone('F3'), actionIds: ['global.diagnostics'], isSuppressed: isHeld },
  { keys: alone('F4'), actionIds: ['global.upload-app-logs'], isSuppressed: isHeld },
  { keys: alone('F6'), actionIds: ['global.upload-server-log'], isSuppressed: isHeld },
  {
    keys: primary('n', 'KeyN'),
    actionIds: ['global.new-server'],
    applies: isOutsideText,
    isSuppressed: isHeld,
  },
  { keys: primary('f', 'KeyF'), actionIds: ['console.search', 'server-list.search'] },
  {
    keys: alone('ArrowUp'),
    actionIds: ['server-list.navigate-up'],
    applies: (press) => isOnScreen(press) && press.focus !== 'choice',
  },
  {
    keys: alone('ArrowDown'),
    actionIds: ['server-list.navigate-down'],
    applies: (press) => isOnScreen(press) && press.focus !== 'choice',
  },
  {
    keys: alone('Enter'),
    actionIds: ['server-list.open'],
    applies: (press) => isOnScreen(press) && press.focus === 'none',
  },
  ...TAB_RULES,
  {
    // On a Spanish keyboard, the backquote is a dead key to the right of P.
    keys: (press) => primary('`', 'Backquote')(press) || primary('dead', 'BracketLeft')(press),
    actionIds: ['dashboard.jump-console'],
  },
  {
    keys: primary('enter', 'Enter'),
    actionIds: ['dashboard.start'],
    applies: isOnScreen,
    isSuppressed: isHeld,
  },
  { keys: primary('.', 'Period'), actionIds: ['dashboard.stop'], applies: isOnScreen, isSuppressed: isHeld },
  {
    keys: primary('r', 'KeyR'),
    actionIds: ['dashboard.restart'],
    isSuppressed: (press) => isHeld(press) || !isOnScreen(press),
  },
  {
    keys: (press) => press.primary && press.shift && !press.alt && types(press, 'k', 'KeyK'),
    actionIds: ['dashboard.kill'],
    isSuppressed: (press) => isHeld(press) || !isOnScreen(press),
  },
  { keys: primary('l', 'KeyL'), actionIds: ['console.clear'] },
  { keys: primary('k', 'KeyK'), actionIds: ['console.focus-input'] },
  // An open dialog may have its own save action.
  { keys: primary('s', 'KeyS'), actionIds: ['settings.save'], isSuppressed: ({ isCovered }) => isCovered },
];

/**
 * The shortcut for a key press on the current screen, or "suppressed" for a shortcut that may not run now.
 * Undefined for any other key press.
 */
export function shortcutOf(
  press: KeyPress,
  hasHandler: (actionId: string) => boolean,
): { readonly actionId: string } | 'suppressed' | undefined {
  for (const { keys, actionIds, applies, isSuppressed } of RULES) {
    const actionId = actionIds.find(hasHandler);
    if (!actionId || !keys(press) || applies?.(press) === false) continue;
    return press.hasPendingTerms || isSuppressed?.(press) ? 'suppressed' : { actionId };
  }
  return undefined;
}
