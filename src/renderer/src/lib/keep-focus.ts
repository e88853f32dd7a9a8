/** Layers with their own focus. When a layer closes, the focus returns to the element that had it before. */
const LAYER = '[role=dialog], [role=alertdialog], [role=menu], [role=listbox], [data-sonner-toast]';
const ROW = 'li, tbody, article, [role=listitem], [role=row]';
const CONTROL = 'button, a[href], input, select, textarea, [tabindex="0"]';
const HEADING = 'h1, h2, h3';
const REGION = 'section, aside, nav, [role=tabpanel]';

/** The focused element and its surroundings, from which the nearest element can be found if it is removed. */
interface Place {
  readonly element: HTMLElement;
  /** The entry around the element, in a list that may load again. */
  readonly entry: string | undefined;
  /**
   * The ancestors from the inside out, each with its siblings: those after it, then those before it, the
   * nearest first.
   */
  readonly around: readonly { readonly part: Element; readonly neighbours: readonly Element[] }[];
  readonly layer: Element | null;
  /** The place from which the layer was opened. The focus returns to it when the layer closes. */
  readonly before?: Place;
}

let place: Place | undefined;

/** While Enter is held down, it would press the element that receives the focus. */
let isKeyDown = false;

const isShown = (element: Element): boolean =>
  element.isConnected && element.checkVisibility({ visibilityProperty: true }) && !element.closest('[inert]');

const canTakeFocus = (element: Element): boolean => isShown(element) && !element.matches(':disabled');

/** The last place inside the layer, also while another layer is open above it. */
function placeInside(layer: Element | null): Place | undefined {
  let candidate = place;
  while (candidate && candidate.layer !== layer) candidate = candidate.before;
  return candidate;
}

/** A dialog takes the focus itself when its focused control is removed. */
function isFocusLost(): boolean {
  const { activeElement } = document;
  if (activeElement === null || activeElement === document.body) return true;
  const inside = placeInside(activeElement);
  return inside !== undefined && inside.element !== activeElement;
}

function placeOf(element: HTMLElement): Place {
  const around: Place['around'][number][] = [];
  for (let part: Element = element; part.parentElement && part !== document.body; part = part.parentElement) {
    const siblings = [...part.parentElement.children];
    const index = siblings.indexOf(part);
    around.push({ part, neighbours: [...siblings.slice(index + 1), ...siblings.slice(0, index).reverse()] });
  }
  const layer = element.closest(LAYER);
  const entry = element.closest<HTMLElement>('[data-entry]')?.dataset.entry;
  const inside = placeInside(layer);
  const before = inside ? inside.before : layer ? place : undefined;
  return { element, entry, around, layer, before };
}

const controlIn = (part: Element): HTMLElement | undefined =>
  isShown(part) ? [...part.querySelectorAll<HTMLElement>(CONTROL)].find(canTakeFocus) : undefined;

function headingIn(part: Element): HTMLElement | undefined {
  const heading = isShown(part) ? [...part.querySelectorAll<HTMLElement>(HEADING)].find(isShown) : undefined;
  return heading && (controlIn(heading) ?? heading);
}

/**
 * The element itself, else a control in its row or in the next row, else the heading of the region around it.
 * Undefined while its list is loading.
 */
function nearest({ element, entry, around, layer, before }: Place): HTMLElement | undefined {
  if (canTakeFocus(element)) return element;
  // The first dialog may open before the user has focused anything.
  if (layer && !isShown(layer)) return before ? nearest(before) : headingIn(document.body);
  if (entry !== undefined) {
    if (document.querySelector('[data-loading-entries]')) return undefined;
    const loadedAgain = document.querySelector(`[data-entry="${CSS.escape(entry)}"]`);
    if (loadedAgain) return controlIn(loadedAgain);
  }
  for (const { part, neighbours } of around) {
    if (part.matches(ROW)) {
      for (const row of [part, ...neighbours]) {
        const control = controlIn(row);
        if (control) return control;
      }
    } else {
      const next = part.closest(ROW) ? controlIn(part) : headingIn(part);
      if (next) return next;
      // A region without a heading keeps the focus on one of its controls.
      const control = part.matches(REGION) ? controlIn(part) : undefined;
      if (control) return control;
    }
  }
  return headingIn(document.body);
}

/** Focuses the element, also when it is no control, such as a heading. */
export function focusElement(element: HTMLElement): void {
  if (!element.matches(CONTROL)) element.tabIndex = -1;
  element.focus({ preventScroll: true });
}

/**
 * Moves the focus to the nearest element if the focused one was removed and the user has not moved the focus.
 */
export function restoreFocus(): void {
  if (isKeyDown || !isFocusLost() || !place) return;
  // Between two screens there may be nothing to focus. The next change of the page then calls this again.
  const next = nearest(place);
  if (next) focusElement(next);
}

function checkFocus(): void {
  if (isKeyDown || !isFocusLost() || !place) return;
  const { element, layer } = place;
  // Menus and dialogs return the focus only after their closing animation.
  if (layer && !isShown(layer)) setTimeout(restoreFocus, 100);
  // A disabled element gets the focus again when it is enabled.
  else if (!isShown(element) || canTakeFocus(element)) restoreFocus();
}

/**
 * Keeps the place of keyboard and screen-reader users when the focused element is removed, disabled or
 * replaced.
 */
export function keepFocus(): void {
  document.addEventListener('focusin', ({ target }) => {
    if (!(target instanceof HTMLElement)) return;
    const inside = placeInside(target);
    if (!inside || canTakeFocus(inside.element)) place = placeOf(target);
  });
  document.addEventListener('focusout', ({ target, relatedTarget }) => {
    if (relatedTarget) return;
    // The user clicked on empty space, so only the end of the surrounding layer moves the focus again.
    queueMicrotask(() => {
      if (isFocusLost() && place?.element === target && canTakeFocus(place.element)) place = place.before;
    });
  });
  const onKeyDown = () => {
    isKeyDown = true;
  };
  const onKeysUp = () => {
    isKeyDown = false;
    checkFocus();
  };
  const capture = { capture: true };
  addEventListener('keydown', onKeyDown, capture);
  addEventListener('keyup', onKeysUp, capture);
  addEventListener('blur', onKeysUp); // another window may receive the keyup event
  new MutationObserver(checkFocus).observe(document.body, {
    childList: true,
    subtree: true,
    attributeFilter: ['disabled', 'hidden', 'inert'],
  });
}
