interface Press {
  readonly control: Element | null;
  readonly time: number;
  readonly x: number;
  readonly y: number;
}

const CONTROLS = 'button, a, label, input, textarea, select, [role], [tabindex]';

const controlAt = (target: EventTarget | null) =>
  target instanceof Element ? target.closest(CONTROLS) : null;

const isAtOnce = (first: Press, second: Press) =>
  second.time - first.time < 400 && Math.hypot(second.x - first.x, second.y - first.y) < 8;

/**
 * Whether the second press of a double click lands on another element because the first one has gone or
 * moved. `count` is the click count of the system, where the event has one.
 */
export function hitsOtherElement(first: Press | undefined, second: Press, count?: number): boolean {
  if (!first || !(count === undefined ? isAtOnce(first, second) : count > 1)) return false;
  const [one, other] = [first.control, second.control];
  return one !== other && !(one && other && (one.contains(other) || other.contains(one)));
}

/**
 * Ignores the second press of a double click when it hits an element that was not there for the first one.
 */
export function ignoreMisdirectedDoubleClicks(): void {
  let before: Press | undefined;
  let newest: Press | undefined;
  const ignore = (event: UIEvent, count?: number) => {
    if (!newest || !hitsOtherElement(before, newest, count)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const options = { capture: true };
  addEventListener(
    'pointerdown',
    (event) => {
      const { target, timeStamp: time, clientX: x, clientY: y } = event;
      before = newest;
      newest = { control: controlAt(target), time, x, y };
      ignore(event);
    },
    options,
  );
  addEventListener('pointerup', (event) => ignore(event), options);
  for (const type of ['mousedown', 'mouseup', 'click', 'dblclick'] as const) {
    addEventListener(type, (event) => ignore(event, event.detail), options);
  }
}
