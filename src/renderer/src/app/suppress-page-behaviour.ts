const takesText = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest('input, textarea, [contenteditable]') !== null;

/**
 * Turns off what a browser does with web pages: the page's context menu, and opening files dropped on the
 * page.
 */
export function suppressPageBehaviour(): void {
  addEventListener('contextmenu', (event) => {
    if (!takesText(event.target) && !getSelection()?.toString()) event.preventDefault();
  });
  for (const type of ['dragover', 'drop'] as const) {
    addEventListener(type, (event) => {
      if (event.defaultPrevented || takesText(event.target)) return;
      event.preventDefault();
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
    });
  }
}
