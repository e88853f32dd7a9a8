interface Size {
  readonly width: number;
  readonly height: number;
}

/** Something that toasts should not cover. A greater weight matters more. */
export interface Obstacle {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
  readonly weight: number;
}

/** The distances of a toast from the right edge of the window, and from its top or bottom. */
export interface ToastPlace {
  readonly right: number;
  readonly edge: 'top' | 'bottom';
  readonly distance: number;
}

export const WEIGHTS = { focused: 1_000_000, control: 10_000, text: 1000 } as const;

const MARGIN = 8;
const STEP = 4;
/** The width of the main sidebar, at the left edge of the window. */
const SIDEBAR = 56;
/** Users look for toasts at the bottom first. */
const TOP_COST = 100;

function coveredWeight(place: ToastPlace, size: Size, window: Size, obstacles: readonly Obstacle[]): number {
  const right = window.width - place.right;
  const left = right - size.width;
  const top = place.edge === 'top' ? place.distance : window.height - place.distance - size.height;
  const bottom = top + size.height;
  return obstacles
    .filter((other) => left < other.right && other.left < right && top < other.bottom && other.top < bottom)
    .reduce((sum, { weight }) => sum + weight, 0);
}

/** Whether toasts of this size cover nothing there that the user may want to press. */
export const isFree = (
  place: ToastPlace,
  size: Size,
  window: Size,
  obstacles: readonly Obstacle[],
): boolean => coveredWeight(place, size, window, obstacles) < WEIGHTS.control;

/** The place near the top or the bottom where toasts cover the least; at the bottom right if several are equal. */
export function quietestPlace(size: Size, window: Size, obstacles: readonly Obstacle[]): ToastPlace {
  const free = window.width - size.width;
  const columns = [MARGIN, Math.max(0, free / 2), Math.max(0, free - SIDEBAR - MARGIN)];
  const places: (ToastPlace & { readonly cost: number })[] = [];
  for (const edge of ['bottom', 'top'] as const) {
    for (const right of columns) {
      for (let distance = MARGIN; distance < window.height / 3; distance += STEP) {
        const place = { right, edge, distance };
        const detour = distance + (edge === 'top' ? TOP_COST : 0);
        places.push({ ...place, cost: coveredWeight(place, size, window, obstacles) + detour });
      }
    }
  }
  const { cost: _, ...best } = places.reduce((one, other) => (other.cost < one.cost ? other : one));
  return best;
}
