import type { PageAddresses } from '#shared/settings/services';
import type { HostTransport, PageFile, ToPage } from '#shared/types/core/bridge-protocol';
import { fieldMenu } from './field-menu';

export interface PreambleOptions {
  /** The unguessable name of the function that sends messages to the host. */
  readonly secret: string;
  readonly origin: string;
  readonly title: string;
  readonly platform: string;
  readonly arch: string;
  readonly developerTools: boolean;
  /** The service addresses in use, which may differ from the defaults. */
  readonly addresses: PageAddresses;
}

/** The object in the page that the host calls. No script of the page can reach it. */
export interface PageReceiver {
  /** Delivers a JSON list of messages. */
  deliver(messages: string): void;
  /** Answers a request for file paths. */
  receivePaths(question: number, paths: readonly string[]): void;
  copy(text: string): Promise<void>;
}

/* The parts of the DOM that the preamble uses. The host is compiled without DOM types. */
interface Element {
  readonly href?: string;
  readonly files?: ArrayLike<PageFile> | null;
  closest?(selector: string): Element | null;
  dispatchEvent(event: object): boolean;
}
interface DataTransfer {
  readonly types: readonly string[];
  readonly files: ArrayLike<PageFile>;
  readonly items: { add(file: PageFile): void };
  getData(type: string): string;
  setData(type: string, data: string): void;
}
interface PageEvent {
  readonly type: string;
  readonly isTrusted: boolean;
  readonly defaultPrevented: boolean;
  readonly target: Element;
  readonly dataTransfer: DataTransfer;
  readonly button: number;
  readonly key?: string;
  readonly ctrlKey: boolean;
  readonly metaKey: boolean;
  readonly shiftKey: boolean;
  preventDefault(): void;
  stopImmediatePropagation(): void;
}
interface NavigateEvent {
  readonly navigationType: string;
  readonly userInitiated: boolean;
  readonly downloadRequest: string | null;
  readonly destination: { readonly url: string; readonly sameDocument: boolean };
  preventDefault(): void;
}
interface Page {
  readonly [secret: string]: unknown;
  serviceAddresses?: PageAddresses;
  readonly top: unknown;
  readonly location: { readonly origin: string };
  readonly document: { title: string };
  readonly console: { debug(...values: unknown[]): void };
  readonly navigator: { readonly clipboard: { writeText(text: string): Promise<void> } };
  readonly navigation?: {
    addEventListener(name: 'navigate', listener: (event: NavigateEvent) => void): void;
  };
  readonly Event: new (type: string, init: object) => object;
  readonly DragEvent: new (type: string, init: object) => object;
  readonly DataTransfer: new () => DataTransfer;
  addEventListener(name: string, listener: (event: PageEvent) => void, capture?: boolean): void;
  open(url: string): void;
}

/**
 * Runs in the page before its own scripts, as text, so it cannot use anything outside this function. It
 * saves the built-in functions that lead to the host, because the page could replace them later.
 */
function preamble(
  options: PreambleOptions,
  startBridge: (transport: HostTransport) => void,
  addFieldMenu: () => void,
): void {
  const page = globalThis as unknown as Page;
  const { secret, developerTools } = options;
  const sendToHost = page[secret] as (text: string) => void;
  delete (page as Record<string, unknown>)[secret];
  if (page.top !== page || page.location.origin !== options.origin) return;

  page.serviceAddresses = options.addresses;
  const { parse, stringify } = JSON;
  const { apply } = Reflect;
  const { get, set, has } = WeakMap.prototype;
  const { debug } = page.console;
  const { clipboard } = page.navigator;
  const { writeText } = clipboard;
  const { Event, DragEvent, DataTransfer } = page;
  const open = page.open.bind(page);

  let listener: (message: ToPage) => void = () => {};
  const paths = new WeakMap<PageFile, string>();
  const questions: Record<number, ((paths: readonly string[]) => void) | undefined> = Object.create(null);
  let lastQuestion = 0;

  const receiver: PageReceiver = {
    deliver(text) {
      const messages: readonly ToPage[] = parse(text);
      for (let at = 0; at < messages.length; at += 1) listener(messages[at] as ToPage);
    },
    receivePaths(question, filePaths) {
      const answer = questions[question];
      delete questions[question];
      answer?.(filePaths);
    },
    copy: (text) => apply(writeText, clipboard, [text]) as Promise<void>,
  };
  // The host receives logged objects by reference: the only way to pass it an object that no script can find.
  debug(secret, receiver);

  startBridge({
    post: (message) => sendToHost(stringify(message)),
    onMessage: (newListener) => {
      listener = newListener;
    },
    filePath: (file) => (apply(has, paths, [file]) ? (apply(get, paths, [file]) as string) : ''),
    platform: options.platform,
    arch: options.arch,
  });

  const isIn = (element: Element, selector: string): boolean => Boolean(element.closest?.(selector));
  const isFilePicker = (element: Element): boolean => isIn(element, 'input[type=file]');
  const isTextField = (element: Element): boolean => isIn(element, 'input, textarea, [contenteditable]');

  /** Delays an event until the paths of its files are known. */
  const holdBack = (event: PageEvent, files: ArrayLike<PageFile>, repeat: () => void): void => {
    event.preventDefault();
    event.stopImmediatePropagation();
    const values: unknown[] = [secret, ++lastQuestion];
    for (let at = 0; at < files.length; at += 1) values[at + 2] = files[at];
    questions[lastQuestion] = (filePaths) => {
      for (let at = 0; at < filePaths.length; at += 1) apply(set, paths, [values[at + 2], filePaths[at]]);
      repeat();
    };
    apply(debug, undefined, values);
  };

  const onPick = (event: PageEvent): void => {
    const { type, target } = event;
    const files = target.files;
    if (!event.isTrusted || !files?.length) return;
    holdBack(event, files, () => target.dispatchEvent(new Event(type, { bubbles: true, composed: true })));
  };
  page.addEventListener('input', onPick, true);
  page.addEventListener('change', onPick, true);

  const onDrop = (event: PageEvent): void => {
    const { target, dataTransfer } = event;
    if (!event.isTrusted || !dataTransfer.files.length || isFilePicker(target)) return;
    // Copied, because dropped data can be read only during the event.
    const dropped = new DataTransfer();
    for (let at = 0; at < dataTransfer.files.length; at += 1) {
      dropped.items.add(dataTransfer.files[at] as PageFile);
    }
    for (const type of dataTransfer.types) {
      if (type !== 'Files') dropped.setData(type, dataTransfer.getData(type));
    }
    const init: Record<string, unknown> = {};
    for (const name in event) init[name] = event[name as keyof PageEvent];
    init.dataTransfer = dropped;
    holdBack(event, dropped.files, () => target.dispatchEvent(new DragEvent('drop', init)));
  };
  page.addEventListener('drop', onDrop, true);

  // Without this, the browser opens a dropped file or link in place of the page.
  const keepPage = (event: PageEvent): void => {
    const isFile = event.dataTransfer.types.includes('Files');
    if (isFile ? !isFilePicker(event.target) : !isTextField(event.target)) event.preventDefault();
  };
  page.addEventListener('dragover', keepPage);
  page.addEventListener('drop', keepPage);

  let reloads = false;
  page.navigation?.addEventListener('navigate', (event) => {
    const { destination, navigationType } = event;
    if (destination.sameDocument || event.downloadRequest !== null) return;
    reloads = navigationType === 'reload';
    if (reloads) return;
    event.preventDefault();
    if (event.userInitiated) open(destination.url);
  });
  // Makes the browser ask before the page closes; the host answers.
  page.addEventListener('beforeunload', (event) => {
    if (!reloads) event.preventDefault();
  });

  // Links that would open a tab or window are passed to the host, which opens them in the user's browser.
  const onClick = (event: PageEvent): void => {
    const link = event.target.closest?.('a[href]')?.href;
    const opensNewWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    if (event.defaultPrevented || !link || !opensNewWindow) return;
    event.preventDefault();
    open(link);
  };
  page.addEventListener('click', onClick);
  page.addEventListener('auxclick', onClick);

  addFieldMenu();
  // Disables the browser's own menu and shortcuts, which do not belong to the application.
  page.addEventListener('contextmenu', (event) => {
    if (!developerTools && !isTextField(event.target)) event.preventDefault();
  });
  // Shortcuts for tabs, printing, saving, search, caret browsing, reloading and clearing data. The page's own
  // handlers run first.
  const browserKeys = ['f1', 'f3', 'f5', 'f7'];
  page.addEventListener('keydown', (event) => {
    const key = event.key?.toLowerCase() ?? ''; // autofill sends key events without a key
    // On macOS, Cmd+H hides the window, and shortcuts with both keys are the system's.
    const onMac = options.platform === 'darwin';
    const command = onMac ? event.metaKey && !event.ctrlKey : event.ctrlKey;
    const letters = event.shiftKey ? 'ntobamgr' : `ntopsjdfgr${onMac ? '' : 'h'}`;
    const isBrowsers = command && letters.includes(key);
    const clearsData = command && event.shiftKey && (key === 'delete' || key === 'backspace');
    const opensTools = key === 'f12' || (command && (event.shiftKey ? 'ijc' : 'u').includes(key));
    if (browserKeys.includes(key) || isBrowsers || clearsData || (opensTools && !developerTools))
      event.preventDefault();
  });

  page.addEventListener('DOMContentLoaded', () => {
    page.document.title = options.title;
  });
  page.addEventListener('load', () => sendToHost('loaded'));
}

/** The script that runs in each new document. `bridge` gets the host's transport as its parameter. */
export const preambleSource = (options: PreambleOptions, bridge: string): string =>
  `(${preamble})(${JSON.stringify(options)}, function (hostTransport) { 'use strict'; ${bridge}\n}, ${fieldMenu});`;
