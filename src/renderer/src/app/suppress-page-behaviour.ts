const takesText = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest('input, textarea, [contenteditable]') !== null;

/** The window is an application and no web page: it has no page menu, and files dropped beside their place do nothing. */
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
