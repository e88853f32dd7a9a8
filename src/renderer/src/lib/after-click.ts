/**
 * Resolves when all listeners have handled the current click. An open list closes by that click, but would
 * stay open if a dialog covered it first.
 */
export const afterClick = (): Promise<void> => new Promise((resolve) => setTimeout(resolve));
