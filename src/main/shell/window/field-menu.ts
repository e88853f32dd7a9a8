/* The parts of the DOM that this menu uses. The host is compiled without DOM types. */
interface Style {
  cssText: string;
}
interface PageElement {
  readonly style: Style;
  readonly offsetWidth: number;
  readonly offsetHeight: number;
  textContent: string;
  disabled: boolean;
  popover: string;
  onclick: () => void;
  setAttribute(name: string, value: string): void;
  append(...children: readonly PageElement[]): void;
  addEventListener(name: string, listener: (event: PageEvent) => void): void;
  closest(selector: string): PageElement | null;
  focus(options?: { readonly preventScroll: boolean }): void;
  remove(): void;
  showPopover(): void;
}
interface Field extends PageElement {
  readonly type: string;
  readonly value: string;
  readonly readOnly: boolean;
  readonly selectionStart: number | null;
  readonly selectionEnd: number | null;
}
interface PageEvent {
  readonly target: PageElement;
  readonly defaultPrevented: boolean;
  readonly clientX: number;
  readonly clientY: number;
  /**
   * Present on keyboard events, as `newState` is on toggle events.
   */
  readonly key?: string;
  readonly newState?: string;
  preventDefault(): void;
  stopPropagation(): void;
  stopImmediatePropagation(): void;
}
interface Page {
  readonly innerWidth: number;
  readonly innerHeight: number;
  readonly document: {
    readonly body: PageElement;
    readonly documentElement: { readonly lang: string };
    createElement(name: string): PageElement;
    execCommand(command: string, showUi?: boolean, value?: string): boolean;
  };
  readonly navigator: { readonly clipboard: { readText(): Promise<string> } };
  addEventListener(name: string, listener: (event: PageEvent) => void, capture?: boolean): void;
  removeEventListener(name: string, listener: (event: PageEvent) => void, capture?: boolean): void;
}

/**
 * Replaces the browser's context menu of single-line fields, which offers to import passwords. Runs in the
 * page as text, so it cannot use anything outside this function.
 */
export function fieldMenu(): void {
  const page = globalThis as unknown as Page;
  const { document } = page;
  const LABELS: Readonly<Record<string, readonly string[]>> = {
    en: ['Cut', 'Copy', 'Paste', 'Select all'],
    es: ['Cortar', 'Copiar', 'Pegar', 'Seleccionar todo'],
  };
  // `margin:0` overrides the automatic margins that centre a popover by default. The text is a
  // constant because it is assigned twice, and each assignment to `cssText` replaces the whole
  // inline style.
  const SURFACE =
    'position:fixed;margin:0;padding:4px;min-width:160px;pointer-events:auto;font-size:.8125rem;border-radius:8px;border:1px solid var(--line-strong);background:var(--raised);color:var(--text);box-shadow:var(--shadow)';
  const ENTRY =
    'display:block;width:100%;padding:6px 8px;border:0;border-radius:6px;text-align:start;color:inherit;outline:none;';

  // Builds a new menu for each call and takes it out of the page again when it closes. What is
  // possible is decided once, from the field's state at this moment.
  const open = (field: Field, left: number, top: number): void => {
    const { selectionStart: start, selectionEnd: end, type, readOnly } = field;
    // The content of a password field cannot be cut or copied, but pasting and selecting all
    // remain possible.
    const isSecret = type === 'password';
    // Number fields do not report their selection.
    const canCopy = !isSecret && field.value !== '' && (start === null || start !== end);
    // `insertText` replaces the selection of whatever has the focus, so the field must have it
    // back before this runs.
    const paste = async () => {
      document.execCommand('insertText', false, await page.navigator.clipboard.readText());
    };
    // The order must match the lists in `LABELS`, because the entries are paired with their labels
    // by index.
    const actions: readonly (readonly [isPossible: boolean, run: () => unknown])[] = [
      [canCopy && !readOnly, () => document.execCommand('cut')],
      [canCopy, () => document.execCommand('copy')],
      [!readOnly, () => paste().catch(() => {})], // ignored when the clipboard contains no text
      [field.value !== '', () => document.execCommand('selectAll')],
    ];

    const menu = document.createElement('div');
    menu.popover = 'auto';
    menu.setAttribute('role', 'menu');
    // `es-MX` is cut to `es`. A language without a list, such as `fr`, and an empty `lang` get the
    // English labels.
    const labels = LABELS[document.documentElement.lang.slice(0, 2)] ?? LABELS.en ?? [];
    const entries = actions.map(([isPossible, run], index) => {
      const entry = document.createElement('button');
      entry.textContent = labels[index] ?? '';
      entry.disabled = !isPossible;
      entry.setAttribute('role', 'menuitem');
      // A button without a type submits the form around it.
      entry.setAttribute('type', 'button');
      entry.onclick = () => {
        // Closing comes first because it returns the focus to the field, and the `execCommand`
        // calls act on the focused element.
        close();
        run();
      };
      return entry;
    });
    // Can be empty: in an empty read-only field, all the actions are impossible.
    const possible = entries.filter((entry) => !entry.disabled);
    let chosen: PageElement | undefined;
    // Moves the highlight and the focus together. With `undefined` no entry is highlighted and the
    // focus stays where it is.
    const choose = (entry: PageElement | undefined) => {
      chosen = entry;
      for (const each of entries) {
        const background = each === chosen ? 'var(--accent-soft)' : 'transparent';
        each.style.cssText = `${ENTRY}background:${background};opacity:${each.disabled ? 0.5 : 1}`;
      }
      entry?.focus({ preventScroll: true });
    };
    for (const entry of possible) entry.addEventListener('pointerenter', () => choose(entry));

    // While the menu is open, its keys must not trigger shortcuts or dialogs of the page.
    const onKey = (event: PageEvent) => {
      event.preventDefault();
      event.stopImmediatePropagation();
      // -1 when nothing is chosen. With three possible entries, down from index 2 gives (2 + 1) %
      // 3 = 0, and up from index 0 gives `at(-1)`, the last one. With no possible entries both
      // give `undefined`, which `choose` accepts.
      const at = possible.indexOf(chosen as PageElement);
      if (event.key === 'ArrowDown') choose(possible[(at + 1) % possible.length]);
      if (event.key === 'ArrowUp') choose(possible.at(at <= 0 ? -1 : at - 1));
      // The button's own reaction to the key was cancelled above, so its handler is called
      // directly.
      if (event.key === 'Enter' || event.key === ' ') chosen?.onclick();
      if (event.key === 'Escape' || event.key === 'Tab') close();
    };
    // Used for keys and chosen entries. The key listener must go too, or it would keep swallowing
    // the page's keys.
    const close = () => {
      page.removeEventListener('keydown', onKey, true);
      menu.remove();
      field.focus({ preventScroll: true });
    };
    // The event also fires when the menu opens. Unlike `close`, this does not focus the field, so
    // the focus can stay with what the user clicked.
    menu.addEventListener('toggle', ({ newState }) => {
      if (newState !== 'closed') return; // closed by a click outside the menu
      page.removeEventListener('keydown', onKey, true);
      menu.remove();
    });
    menu.addEventListener('contextmenu', (event) => event.preventDefault());

    menu.append(...entries);
    // Added inside the dialog, because a click outside would close the dialog.
    (field.closest('[role=dialog], [role=alertdialog]') ?? document.body).append(menu);
    menu.style.cssText = SURFACE;
    // The menu must be shown before it is measured, because a hidden popover has a width and
    // height of 0.
    menu.showPopover();
    // Keeps the menu inside the window: with a width of 800 and a menu of 160, a click at 700
    // places it at 640. If the menu is wider than the window, it starts at 0.
    const x = Math.max(0, Math.min(left, page.innerWidth - menu.offsetWidth));
    const y = Math.max(0, Math.min(top, page.innerHeight - menu.offsetHeight));
    menu.style.cssText = `${SURFACE};inset:${y}px auto auto ${x}px`;
    choose(possible[0]);
    // Registered on the window for the capture phase, so that it runs before the listeners of the
    // elements inside. Removal must pass the same `true`.
    page.addEventListener('keydown', onKey, true);
  };

  page.addEventListener('contextmenu', (event) => {
    // `closest` is called optionally because an event target need not be an element. Text areas
    // and file inputs do not match and keep the browser's menu.
    const field = event.target.closest?.('input:not([type=file])') as Field | null;
    // Stays out of the way when the page has already handled the event.
    if (event.defaultPrevented || !field || field.disabled) return;
    event.preventDefault();
    open(field, event.clientX, event.clientY);
  });
}
