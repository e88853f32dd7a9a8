/**
 * Resolves when the click under way has reached everybody. A list that is open closes by the click beside it, but no
 * longer once a dialog lies over it.
 */
export const afterClick = (): Promise<void> => new Promise((resolve) => setTimeout(resolve));
