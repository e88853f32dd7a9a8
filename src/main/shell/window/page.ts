import { randomBytes } from 'node:crypto';
import { messageOf } from '#node/errors';
import { services } from '#node/services';
import type { FromPage, ToPage } from '#shared/types/core/bridge-protocol';
import type { PageSession } from './devtools';
import { ORIGIN, type PageServer } from './page-server';
import { type PageReceiver, preambleSource } from './preamble';
import type { Events, RemoteObject } from './protocol';
import { SentRows } from './sent-rows';
import { passPicture } from './web-pictures';

/** All browser permissions except camera, microphone and screen capture. */
const PERMISSIONS = [
  'backgroundSync',
  'clipboardReadWrite',
  'clipboardSanitizedWrite',
  'durableStorage',
  'geolocation',
  'idleDetection',
  'localFonts',
  'midi',
  'notifications',
  'sensors',
  'storageAccess',
  'wakeLockScreen',
  'windowManagement',
];
/** Newer browsers also ask before a page connects to the local network. */
const NETWORK_PERMISSIONS = ['localNetworkAccess', 'localNetwork', 'loopbackNetwork'];

/** In characters. The browser closes the connection when it receives about a hundred megabytes at once. */
const MAX_MESSAGE_LENGTH = 40_000_000;

export interface PageOptions {
  readonly title: string;
  readonly server: PageServer;
  /** The script that publishes the bridge. */
  readonly bridge: string;
  readonly developerTools: boolean;
  onMessage(message: FromPage): void;
  loaded(): void;
  /** The loaded document is gone. */
  left(): void;
  crashed(): void;
  openLink(url: string): void;
  /** Called when the user closes the window. Returns whether it may close. */
  mayClose(): boolean;
}

/**
 * The application's page in one browser process: serves its files, exchanges messages with it and prevents
 * navigation.
 */
export class Page {
  readonly #secret = `host${randomBytes(12).toString('hex')}`;
  /** The id of the page's own script context. Messages from frames and developer tools are ignored. */
  #context: number | undefined;
  /** The id of the page's object that receives messages. Undefined while the page does not listen. */
  #receiver: string | undefined;
  #outbox: string[] = [];
  #outboxLength = 0;
  #sent = new SentRows();
  /** Why the page is about to unload. Undefined when the user closes the window. */
  #unloadReason: 'reload' | 'elsewhere' | undefined;

  /** Resolves when the browser has received all settings for new documents. The page's first request waits for it. */
  #prepared: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly session: PageSession,
    /** The id of the main frame too. */
    private readonly targetId: string,
    private readonly options: PageOptions,
  ) {}

  async open(): Promise<void> {
    const { session, options } = this;
    this.#listen();
    const { tunnels, webDomain, statusPage, supportSite } = services();
    const preamble = {
      secret: this.#secret,
      origin: ORIGIN,
      title: options.title,
      platform: process.platform,
      arch: process.arch,
      developerTools: options.developerTools,
      addresses: { tunnels, webDomain, statusPage, supportSite },
    };
    const intercepted = session.send('Fetch.enable', {
      patterns: [
        { urlPattern: `${ORIGIN}/*` },
        { urlPattern: '*', resourceType: 'Document' },
        { urlPattern: 'http*', resourceType: 'Image', requestStage: 'Response' },
      ],
    });
    // These commands are answered only after the empty start document has loaded, which takes a while.
    this.#prepared = Promise.all([
      session.send('Page.enable', {}),
      session.send('Runtime.enable', {}),
      // Without this, the browser reads the whole script again for each error that is created.
      session.send('Runtime.setMaxCallStackSizeToCapture', { size: 0 }).catch(() => {}),
      session.send('Inspector.enable', {}),
      session.send('Runtime.addBinding', { name: this.#secret }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: preambleSource(preamble, options.bridge),
      }),
      this.#grant([...PERMISSIONS, ...NETWORK_PERMISSIONS]).catch(() => this.#grant(PERMISSIONS)),
    ]);
    this.#prepared.catch(() => {}); // the error is handled where the page's requests are answered
    await intercepted;
    await this.load();
  }

  async load(): Promise<void> {
    await this.session.send('Page.navigate', { url: `${ORIGIN}/` });
  }

  /** Sends all messages of one turn of the event loop together, in order. */
  post(message: ToPage): void {
    const text = this.#textOf(message);
    if (!text) return;
    if (this.#outboxLength + text.length > MAX_MESSAGE_LENGTH) this.#sendOutbox();
    if (this.#outbox.push(text) === 1) setImmediate(() => this.#sendOutbox());
    this.#outboxLength += text.length;
  }

  #sendOutbox(): void {
    if (this.#outbox.length === 0) return;
    const messages = this.#outbox;
    this.#outbox = [];
    this.#outboxLength = 0;
    this.#call('deliver', `[${messages}]`).catch(() => {}); // the page is gone
  }

  /** Throws for an answer that is too long, so that the request is refused. An event that is too long is dropped. */
  #textOf(message: ToPage): string | undefined {
    try {
      const text = JSON.stringify(this.#receiver ? this.#sent.shorten(message) : message);
      if (text.length > MAX_MESSAGE_LENGTH) throw new Error('The message is too large for the window');
      return text;
    } catch (error) {
      this.#sent = new SentRows(); // the page has not received the rows that were marked as sent
      if (message.kind !== 'event') throw error;
      console.error(`[Window] "${message.channel}" could not be sent:`, messageOf(error));
      return undefined;
    }
  }

  async focus(): Promise<void> {
    await this.session.send('Page.bringToFront', {});
  }

  async copy(text: string): Promise<void> {
    // The clipboard accepts text only from a focused page.
    await this.session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
    try {
      await this.#call('copy', text);
    } finally {
      await this.session.send('Emulation.setFocusEmulationEnabled', { enabled: false });
    }
  }

  async #grant(permissions: readonly string[]): Promise<void> {
    await this.session.devTools.send('Browser.grantPermissions', { origin: ORIGIN, permissions });
  }

  #listen(): void {
    const { session, options, targetId } = this;
    session.on('Fetch.requestPaused', (request) => void this.#serve(request).catch(() => {}));
    session.on('Inspector.targetCrashed', () => options.crashed());
    session.on('Page.windowOpen', ({ url }) => {
      if (/^https?:/.test(url) && !url.startsWith(ORIGIN)) options.openLink(url);
    });

    session.on('Runtime.executionContextCreated', ({ context: { id, origin, auxData } }) => {
      if (!auxData?.isDefault || auxData.frameId !== targetId) return;
      if (this.#receiver) options.left();
      this.#sent = new SentRows();
      this.#context = origin === ORIGIN ? id : undefined;
      this.#receiver = undefined;
    });
    session.on('Runtime.consoleAPICalled', ({ args, executionContextId }) => {
      if (executionContextId === this.#context && args[0]?.value === this.#secret)
        this.#handleObjects(args.slice(1));
    });
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== this.#secret || executionContextId !== this.#context) return;
      if (payload !== 'loaded') return options.onMessage(JSON.parse(payload) as FromPage);
      // Removes the empty start document from the history, so that the user cannot go back to it.
      session.send('Page.resetNavigationHistory', {}).catch(() => {});
      options.loaded();
    });

    session.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
      if (frameId === targetId)
        this.#unloadReason = navigationType.startsWith('reload') ? 'reload' : 'elsewhere';
    });
    session.on('Page.frameRequestedNavigation', ({ frameId, reason, disposition }) => {
      if (frameId !== targetId || disposition !== 'currentTab') return;
      this.#unloadReason = reason === 'reload' ? 'reload' : 'elsewhere';
    });
    const stays = (frameId: string) => {
      if (frameId === targetId) this.#unloadReason = undefined;
    };
    session.on('Page.frameNavigated', ({ frame }) => stays(frame.id));
    session.on('Page.frameStoppedLoading', ({ frameId }) => stays(frameId));
    session.on('Page.frameClearedScheduledNavigation', ({ frameId }) => stays(frameId));
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return;
      const accept = this.#unloadReason ? this.#unloadReason === 'reload' : options.mayClose();
      session.send('Page.handleJavaScriptDialog', { accept }).catch(() => {});
    });
  }

  async #serve(paused: Events['Fetch.requestPaused']): Promise<void> {
    const { session, options } = this;
    const { requestId, request, responseStatusCode } = paused;
    if (responseStatusCode !== undefined) return passPicture(session, paused);
    if (!request.url.startsWith(`${ORIGIN}/`)) {
      // The application's page must not be replaced by any other page.
      await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      return;
    }
    const [{ status, headers, body }] = await Promise.all([
      options.server.answer(request.url),
      this.#prepared,
    ]);
    await session.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: status,
      responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
      body: body.toString('base64'),
    });
  }

  /** Receives objects from the preamble: first the object that takes messages, later files whose paths are needed. */
  #handleObjects([first, ...files]: readonly RemoteObject[]): void {
    if (first?.objectId && !this.#receiver) {
      this.#receiver = first.objectId;
      void this.#keepReceiver(first.objectId).catch(() => {});
    } else if (typeof first?.value === 'number') {
      void this.#sendPaths(first.value, files).catch(() => {});
    }
  }

  /**
   * Keeps the page's object in its own group, because clearing the console would release it. `userGesture`
   * is needed: without a gesture, the browser closes an untouched page without asking.
   */
  async #keepReceiver(objectId: string): Promise<void> {
    const { result } = await this.session.send('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration: 'function () { return this }',
      objectGroup: this.#secret,
      userGesture: true,
    });
    if (this.#receiver === objectId) this.#receiver = result.objectId;
  }

  async #sendPaths(question: number, files: readonly RemoteObject[]): Promise<void> {
    const paths = files.map(async ({ objectId = '' }) => {
      const { path } = await this.session.send('DOM.getFileInfo', { objectId });
      void this.session.send('Runtime.releaseObject', { objectId }).catch(() => {});
      return path;
    });
    const results = await Promise.allSettled(paths);
    await this.#call(
      'receivePaths',
      question,
      results.map((each) => (each.status === 'fulfilled' ? each.value : '')),
    );
  }

  async #call<Name extends keyof PageReceiver>(
    name: Name,
    ...args: Parameters<PageReceiver[Name]>
  ): Promise<void> {
    if (!this.#receiver) throw new Error('The page does not listen');
    const { exceptionDetails, result } = await this.session.send('Runtime.callFunctionOn', {
      objectId: this.#receiver,
      functionDeclaration: `function (first, second) { return this.${name}(first, second) }`,
      arguments: args.map((value) => ({ value })),
      awaitPromise: name === 'copy',
      userGesture: name === 'copy',
    });
    if (exceptionDetails) throw new Error(`${exceptionDetails.text} ${result.description ?? ''}`.trim());
  }
}
