const OPEN_LAYER =
  ':is([role="dialog"], [role="alertdialog"], [role="menu"], [role="listbox"])[data-state="open"]';

/** Whether a dialog, a menu or a list of options is open. */
export const isScreenCovered = (): boolean => document.querySelector(OPEN_LAYER) !== null;
