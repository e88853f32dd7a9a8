/** What had the focus when each dialog opened. */
const origins = new WeakMap<EventTarget, HTMLElement>();

const hasWayBack = (dialog: Element): boolean => origins.get(dialog)?.isConnected === true;

export function rememberFocus({ target: dialog }: Event): void {
  const focused = document.activeElement;
  if (dialog && focused instanceof HTMLElement && focused !== document.body) origins.set(dialog, focused);
}

/** Puts the focus where it was. A dialog that gave way to another one leaves that to the other. */
export function giveFocusBack({ target: dialog }: Event): void {
  const origin = dialog && origins.get(dialog);
  if (!origin) return;
  const others = [...document.querySelectorAll('[role=dialog][data-state=open]')];
  const successor = others.find((other) => !hasWayBack(other));
  if (successor) origins.set(successor, origin);
  else origin.focus();
}
