import { randomBytes } from 'node:crypto';
import { messageOf } from '#node/errors';
import { services } from '#node/services';
import type { FromPage, ToPage } from '#shared/types/core/bridge-protocol';
import type { PageSession } from './devtools';
import { ORIGIN, type PageServer } from './page-server';
import { type PageEnd, preambleSource } from './preamble';
import type { Events, RemoteObject } from './protocol';
import { SentRows } from './sent-rows';
import { passPicture } from './web-pictures';

/** All that a page may ask the user for, but the camera, the microphone and the screen. */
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
/** Younger browsers also ask before a page reaches this machine and its neighbours. */
const NETWORK_PERMISSIONS = ['localNetworkAccess', 'localNetwork', 'loopbackNetwork'];

/** Letters. The browser hangs up on a host that sends a hundred megabytes at once. */
const MOST_AT_ONCE = 40_000_000;

export interface PageOptions {
  readonly title: string;
  readonly server: PageServer;
  /** The content of the script that publishes the bridge. */
  readonly bridge: string;
  readonly developerTools: boolean;
  said(message: FromPage): void;
  loaded(): void;
  /** The document that listened is gone. */
  left(): void;
  crashed(): void;
  openLink(url: string): void;
  /** The user closes the window. Answered at once. */
  mayClose(): boolean;
}

/** The application's page in one run of the browser: serves it, speaks with it and keeps it where it is. */
export class Page {
  readonly #secret = `host${randomBytes(12).toString('hex')}`;
  /** The scripts of the page itself; those of frames and developer tools are not heard. */
  #context: number | undefined;
  /** The page's end of the line; without it nobody listens there. */
  #end: string | undefined;
  #outbox: string[] = [];
  #outboxLength = 0;
  #sent = new SentRows();
  /** What the browser is doing when it asks the page whether it may go; nothing of these when the user closes it. */
  #leaving: 'reload' | 'elsewhere' | undefined;

  /** The browser knows all that a document needs from its beginning. It asks for the first one while it learns that. */
  #prepared: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly session: PageSession,
    /** The browser names its main frame in the same way. */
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
    // These wait for the empty document of the start, which takes a while.
    this.#prepared = Promise.all([
      session.send('Page.enable', {}),
      session.send('Runtime.enable', {}),
      // For each error that a script makes, thrown or not, the browser would otherwise read the whole script again.
      session.send('Runtime.setMaxCallStackSizeToCapture', { size: 0 }).catch(() => {}),
      session.send('Inspector.enable', {}),
      session.send('Runtime.addBinding', { name: this.#secret }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: preambleSource(preamble, options.bridge),
      }),
      this.#grant([...PERMISSIONS, ...NETWORK_PERMISSIONS]).catch(() => this.#grant(PERMISSIONS)),
    ]);
    this.#prepared.catch(() => {}); // heard by whoever answers the page's requests
    await intercepted;
    await this.load();
  }

  async load(): Promise<void> {
    await this.session.send('Page.navigate', { url: `${ORIGIN}/` });
  }

  /** Sends what was posted in one turn of the event loop together, in its order. */
  post(message: ToPage): void {
    const text = this.#textOf(message);
    if (!text) return;
    if (this.#outboxLength + text.length > MOST_AT_ONCE) this.#sendOutbox();
    if (this.#outbox.push(text) === 1) setImmediate(() => this.#sendOutbox());
    this.#outboxLength += text.length;
  }

  #sendOutbox(): void {
    if (this.#outbox.length === 0) return;
    const messages = this.#outbox;
    this.#outbox = [];
    this.#outboxLength = 0;
    this.#call('deliver', `[${messages}]`).catch(() => {}); // the page is gone, and with it who listened
  }

  /** Throws for an answer that is too long, so that its request is refused. Such an event is left out. */
  #textOf(message: ToPage): string | undefined {
    try {
      const text = JSON.stringify(this.#end ? this.#sent.shorten(message) : message);
      if (text.length > MOST_AT_ONCE) throw new Error('This is more than the window can take at once');
      return text;
    } catch (error) {
      this.#sent = new SentRows(); // the page does not have what was noted as sent
      if (message.kind !== 'event') throw error;
      console.error(`[Window] "${message.channel}" was not sent:`, messageOf(error));
      return undefined;
    }
  }

  async focus(): Promise<void> {
    await this.session.send('Page.bringToFront', {});
  }

  async copy(text: string): Promise<void> {
    // The clipboard takes text only from a page that has the focus.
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
      if (this.#end) options.left();
      this.#sent = new SentRows();
      this.#context = origin === ORIGIN ? id : undefined;
      this.#end = undefined;
    });
    session.on('Runtime.consoleAPICalled', ({ args, executionContextId }) => {
      if (executionContextId === this.#context && args[0]?.value === this.#secret)
        this.#handed(args.slice(1));
    });
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== this.#secret || executionContextId !== this.#context) return;
      if (payload !== 'loaded') return options.said(JSON.parse(payload) as FromPage);
      // Nothing to go back to: before the page there was only the empty window.
      session.send('Page.resetNavigationHistory', {}).catch(() => {});
      options.loaded();
    });

    session.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
      if (frameId === targetId) this.#leaving = navigationType.startsWith('reload') ? 'reload' : 'elsewhere';
    });
    session.on('Page.frameRequestedNavigation', ({ frameId, reason, disposition }) => {
      if (frameId !== targetId || disposition !== 'currentTab') return;
      this.#leaving = reason === 'reload' ? 'reload' : 'elsewhere';
    });
    const stays = (frameId: string) => {
      if (frameId === targetId) this.#leaving = undefined;
    };
    session.on('Page.frameNavigated', ({ frame }) => stays(frame.id));
    session.on('Page.frameStoppedLoading', ({ frameId }) => stays(frameId));
    session.on('Page.frameClearedScheduledNavigation', ({ frameId }) => stays(frameId));
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return;
      const accept = this.#leaving ? this.#leaving === 'reload' : options.mayClose();
      session.send('Page.handleJavaScriptDialog', { accept }).catch(() => {});
    });
  }

  async #serve(paused: Events['Fetch.requestPaused']): Promise<void> {
    const { session, options } = this;
    const { requestId, request, responseStatusCode } = paused;
    if (responseStatusCode !== undefined) return passPicture(session, paused);
    if (!request.url.startsWith(`${ORIGIN}/`)) {
      // The page stays where it is, whoever tries to lead it away.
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

  /** Takes objects that the preamble hands over: first its end of the line, then questions for the paths of files. */
  #handed([first, ...files]: readonly RemoteObject[]): void {
    if (first?.objectId && !this.#end) {
      this.#end = first.objectId;
      void this.#keepEnd(first.objectId).catch(() => {});
    } else if (typeof first?.value === 'number') {
      void this.#tellPaths(first.value, files).catch(() => {});
    }
  }

  /**
   * The page could end what it logged by clearing the console, so the object is taken into a group of its own. Under a
   * user's gesture: without one, the browser closes a page that nobody has touched yet without asking.
   */
  async #keepEnd(objectId: string): Promise<void> {
    const { result } = await this.session.send('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration: 'function () { return this }',
      objectGroup: this.#secret,
      userGesture: true,
    });
    if (this.#end === objectId) this.#end = result.objectId;
  }

  async #tellPaths(question: number, files: readonly RemoteObject[]): Promise<void> {
    const paths = files.map(async ({ objectId = '' }) => {
      const { path } = await this.session.send('DOM.getFileInfo', { objectId });
      void this.session.send('Runtime.releaseObject', { objectId }).catch(() => {});
      return path;
    });
    const found = await Promise.allSettled(paths);
    await this.#call(
      'tellPaths',
      question,
      found.map((each) => (each.status === 'fulfilled' ? each.value : '')),
    );
  }

  async #call<Name extends keyof PageEnd>(name: Name, ...args: Parameters<PageEnd[Name]>): Promise<void> {
    if (!this.#end) throw new Error('The page does not listen');
    const { exceptionDetails, result } = await this.session.send('Runtime.callFunctionOn', {
      objectId: this.#end,
      functionDeclaration: `function (first, second) { return this.${name}(first, second) }`,
      arguments: args.map((value) => ({ value })),
      awaitPromise: name === 'copy',
      userGesture: name === 'copy',
    });
    if (exceptionDetails) throw new Error(`${exceptionDetails.text} ${result.description ?? ''}`.trim());
  }
}
