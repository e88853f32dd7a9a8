/*
 * Asks the user a question in a task dialog, and translates the pressed button into its place in
 * the request's list. enableNewControls has to run first, and on the same thread, because the
 * dialog comes from a newer comctl32.dll that Windows finds only through the active manifest.
 */
import koffi from 'koffi';
import { check } from './com';
import { activateActCtx, activationContext, createActCtx } from './functions';

export interface QuestionRequest {
  readonly kind: 'info' | 'warning' | 'error' | 'question';
  readonly title: string;
  readonly message: string;
  readonly buttons: readonly string[];
}

const ICONS = { info: 65_533, question: 65_533, warning: 65_535, error: 65_534 };
const MAY_BE_CANCELLED = 0x8;
const BESIDE_OWNER = 0x1000;
const FITS_TEXT = 0x0100_0000;
/**
 * High enough to stay clear of the ids of Windows' own buttons, such as 2 for cancel.
 */
const FIRST_BUTTON = 100;

/**
 * Windows packs both structures without padding: a button takes 12 bytes on 64-bit systems, not
 * 16.
 */
const button = koffi.pack({ id: 'int', label: 'str16' });
const dialog = koffi.pack({
  size: 'uint',
  owner: 'intptr',
  instance: 'intptr',
  flags: 'int',
  commonButtons: 'int',
  title: 'str16',
  icon: 'intptr',
  instruction: 'str16',
  message: 'str16',
  buttonCount: 'uint',
  buttons: koffi.pointer(button),
  defaultButton: 'int',
  radioButtonCount: 'uint',
  radioButtons: 'void *',
  defaultRadioButton: 'int',
  checkboxText: 'str16',
  more: 'str16',
  moreButton: 'str16',
  lessButton: 'str16',
  footerIcon: 'intptr',
  footer: 'str16',
  callback: 'void *',
  callbackData: 'intptr',
  width: 'uint',
});

/** Windows offers dialogs with own buttons only to programs whose manifest asks for its newer controls. */
export function enableNewControls(manifest: string): void {
  const context = createActCtx({ size: activationContext.size, manifest });
  if (context !== -1) activateActCtx(context, [0]);
}

/** Shows a message, and returns the index of the pressed button. */
export function ask(owner: number, { kind, title, message, buttons }: QuestionRequest): number {
  // Loaded here and not on import, since the manifest has to be active by then.
  const show = koffi
    .load('comctl32.dll')
    .func('TaskDialogIndirect', 'int', [koffi.pointer(dialog), koffi.out('int *'), 'void *', 'void *']) as (
    details: object,
    pressed: [number],
    radioButton: null,
    checkbox: null,
  ) => number;
  const pressed: [number] = [0];
  const details = {
    size: koffi.sizeof(dialog),
    owner,
    flags: MAY_BE_CANCELLED | BESIDE_OWNER | FITS_TEXT,
    title,
    icon: ICONS[kind],
    message,
    buttonCount: buttons.length,
    // A single "&" would underline the next letter.
    buttons: buttons.map((label, index) => ({
      id: FIRST_BUTTON + index,
      label: label.replaceAll('&', '&&'),
    })),
    defaultButton: FIRST_BUTTON,
  };
  check(show(details, pressed, null, null));
  // With three buttons, the second gives 101 - 100 = 1. Escape gives 2, so -98, and counts as the
  // last button.
  const index = pressed[0] - FIRST_BUTTON;
  return index >= 0 ? index : buttons.length - 1;
}
