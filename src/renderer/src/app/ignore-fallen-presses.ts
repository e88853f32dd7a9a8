/** The second half of a double press comes within this time, and hardly beside the first. */
const DOUBLE_PRESS_MS = 400;
const SAME_PLACE_PX = 8;

const CONTROLS = 'button, a, label, input, textarea, select, [role], [tabindex]';

interface Press {
  readonly control: Element | null;
  readonly time: number;
  readonly x: number;
  readonly y: number;
}

const controlAt = (target: EventTarget | null) =>
  target instanceof Element ? target.closest(CONTROLS) : null;

/** Whether the second half of a double press lands on something else than the first: that has gone or moved away. */
export function hasFallenThrough(first: Press | undefined, second: Press): boolean {
  if (!first || second.time - first.time > DOUBLE_PRESS_MS) return false;
  if (Math.hypot(second.x - first.x, second.y - first.y) > SAME_PLACE_PX) return false;
  const [one, other] = [first.control, second.control];
  return one !== other && !(one && other && (one.contains(other) || other.contains(one)));
}

/** A press is meant for what was there when the user began it, and never for what comes to light below. */
export function ignoreFallenPresses(): void {
  let last: Press | undefined;
  let isIgnored = false;
  const begin = (event: PointerEvent) => {
    const { timeStamp: time, clientX: x, clientY: y } = event;
    const press = { control: controlAt(event.target), time, x, y };
    isIgnored = hasFallenThrough(last, press);
    // The press after it counts again.
    last = isIgnored ? undefined : press;
  };
  addEventListener('pointerdown', begin, { capture: true });
  for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'dblclick'] as const) {
    addEventListener(
      type,
      (event) => {
        // Clicks of the keyboard have no number.
        if (!isIgnored || (type === 'click' && event.detail === 0)) return;
        event.preventDefault();
        event.stopImmediatePropagation();
      },
      { capture: true },
    );
  }
}
