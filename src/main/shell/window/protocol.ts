/* The parts of the DevTools protocol that are used here: commands with their parameters and answers, and events. */

export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

/**
 * Arrives with Target.attachedToTarget. Both optional ids may be absent, so code that sorts
 * targets by context or opener must handle undefined.
 */
export interface TargetInfo {
  readonly targetId: string;
  readonly type: string;
  readonly url: string;
  readonly browserContextId?: string;
  readonly openerId?: string;
}

/**
 * A value of the page as the host sees it. A primitive comes with its `value`, while an object
 * comes with an `objectId`, the handle that Runtime.callFunctionOn, DOM.getFileInfo and
 * Runtime.releaseObject take. The handle keeps the object in memory until it is released or its
 * context goes away.
 */
export interface RemoteObject {
  readonly type: string;
  readonly value?: unknown;
  readonly description?: string;
  readonly objectId?: string;
}

interface Header {
  readonly name: string;
  readonly value: string;
}

/**
 * In `urlPattern`, * stands for any number of characters and ? for one. Without `requestStage`,
 * the request pauses before it is sent; with 'Response', after the headers have arrived.
 */
interface InterceptionPattern {
  readonly urlPattern: string;
  readonly resourceType?: 'Document' | 'Image';
  readonly requestStage?: 'Response';
}

/**
 * What a cookie has in common when read and when set. The domain and the expiry are left to the
 * two types below, because they are certain only in a cookie that was read.
 */
interface CookieFields {
  readonly name: string;
  readonly value: string;
  readonly path: string;
  readonly secure: boolean;
  readonly httpOnly: boolean;
  readonly sameSite?: string;
  readonly partitionKey?: unknown;
}

export interface Cookie extends CookieFields {
  readonly domain: string;
  /** In seconds; -1 for a session cookie. */
  readonly expires: number;
}

/** `domain` includes subdomains; `url` means this host only. */
export type CookieToSet = CookieFields & {
  /**
   * Left out for a session cookie, so the -1 of a cookie that was read needs translating.
   */
  readonly expires?: number;
  readonly domain?: string;
  readonly url?: string;
};

/**
 * Accepts {} but no property with a value, so parameters given by mistake to a command without any
 * do not compile.
 */
type Nothing = Record<string, never>;
/**
 * Exists only for the compiler: it ties a command's parameters to its answer, and no object with
 * these two fields is ever sent.
 */
type Command<Takes, Answers = Nothing> = { readonly takes: Takes; readonly answers: Answers };

/**
 * The keys are the method names as they are sent. Nothing here checks an answer at run time, so a
 * wrong type shows only when the value is used.
 */
export interface Commands {
  'Browser.close': Command<Nothing>;
  'Browser.getWindowForTarget': Command<
    { readonly targetId: string },
    { readonly windowId: number; readonly bounds: { readonly windowState: WindowState } }
  >;
  'Browser.getVersion': Command<Nothing, { readonly product: string; readonly jsVersion: string }>;
  'Browser.setWindowBounds': Command<{
    readonly windowId: number;
    /**
     * Holds only the state, because the protocol refuses a position or size together with a
     * minimized, maximized or fullscreen state.
     */
    readonly bounds: { readonly windowState: WindowState };
  }>;
  'Browser.grantPermissions': Command<{
    /**
     * Granting these also rejects the permissions that are not listed, so the list must be
     * complete.
     */
    readonly permissions: readonly string[];
    readonly origin?: string;
    readonly browserContextId?: string;
  }>;
  'Browser.setDownloadBehavior': Command<{
    /**
     * 'allowAndName' saves the file in `downloadPath` under the download's guid, not under its
     * suggested name.
     */
    readonly behavior: 'deny' | 'allowAndName';
    readonly browserContextId?: string;
    readonly downloadPath?: string;
    /**
     * Without true, the browser sends neither of the two download events.
     */
    readonly eventsEnabled?: boolean;
  }>;
  'DOM.getFileInfo': Command<{ readonly objectId: string }, { readonly path: string }>;
  'Emulation.setFocusEmulationEnabled': Command<{ readonly enabled: boolean }>;
  'Fetch.enable': Command<{ readonly patterns: readonly InterceptionPattern[] }>;
  'Fetch.continueRequest': Command<{ readonly requestId: string }>;
  'Fetch.takeResponseBodyAsStream': Command<{ readonly requestId: string }, { readonly stream: string }>;
  'Fetch.failRequest': Command<{ readonly requestId: string; readonly errorReason: 'Aborted' }>;
  'Fetch.fulfillRequest': Command<{
    readonly requestId: string;
    readonly responseCode: number;
    readonly responseHeaders: readonly Header[];
    /**
     * Encoded as base64, also for text.
     */
    readonly body: string;
  }>;
  'IO.close': Command<{ readonly handle: string }>;
  'IO.read': Command<
    { readonly handle: string; readonly size: number },
    { readonly data: string; readonly base64Encoded?: boolean; readonly eof: boolean }
  >;
  'Inspector.enable': Command<Nothing>;
  'Page.addScriptToEvaluateOnNewDocument': Command<{ readonly source: string }>;
  'Page.bringToFront': Command<Nothing>;
  'Page.enable': Command<Nothing>;
  'Page.handleJavaScriptDialog': Command<{ readonly accept: boolean }>;
  'Page.navigate': Command<{ readonly url: string }>;
  'Page.resetNavigationHistory': Command<Nothing>;
  'Runtime.addBinding': Command<{ readonly name: string }>;
  'Runtime.callFunctionOn': Command<
    {
      /**
       * The text of a function, which runs with the object of `objectId` as `this`. If it throws,
       * the command still succeeds and the answer has `exceptionDetails`.
       */
      readonly functionDeclaration: string;
      readonly objectId: string;
      readonly arguments?: readonly { readonly value: unknown }[];
      readonly objectGroup?: string;
      /**
       * Without it, a function that returns a promise, such as the `copy` of the preamble's
       * receiver, is answered before the promise settles.
       */
      readonly awaitPromise?: boolean;
      readonly userGesture?: boolean;
    },
    { readonly result: RemoteObject; readonly exceptionDetails?: { readonly text: string } }
  >;
  'Runtime.enable': Command<Nothing>;
  'Runtime.setMaxCallStackSizeToCapture': Command<{ readonly size: number }>;
  'Runtime.releaseObject': Command<{ readonly objectId: string }>;
  'Storage.getCookies': Command<
    { readonly browserContextId: string },
    { readonly cookies: readonly Cookie[] }
  >;
  'Storage.setCookies': Command<{
    readonly cookies: readonly CookieToSet[];
    readonly browserContextId: string;
  }>;
  'Target.closeTarget': Command<{ readonly targetId: string }>;
  'Target.createBrowserContext': Command<
    { readonly disposeOnDetach: boolean },
    { readonly browserContextId: string }
  >;
  'Target.createTarget': Command<
    {
      readonly url: string;
      readonly browserContextId: string;
      readonly newWindow: boolean;
      readonly width: number;
      readonly height: number;
    },
    { readonly targetId: string }
  >;
  'Target.disposeBrowserContext': Command<{ readonly browserContextId: string }>;
  'Target.setAutoAttach': Command<{
    readonly autoAttach: boolean;
    readonly waitForDebuggerOnStart: boolean;
    /**
     * All sessions then share one connection, and each message names its session by `sessionId`.
     */
    readonly flatten: true;
    readonly filter: readonly { readonly type: string }[];
  }>;
}

export interface Events {
  'Browser.downloadWillBegin': {
    /**
     * Links the start of a download to its progress events.
     */
    readonly guid: string;
    readonly url: string;
    readonly suggestedFilename: string;
  };
  'Browser.downloadProgress': {
    readonly guid: string;
    readonly totalBytes: number;
    readonly receivedBytes: number;
    readonly state: 'inProgress' | 'completed' | 'canceled';
  };
  'Fetch.requestPaused': {
    /**
     * The request stands still until it is continued, failed or fulfilled under this id. Once its
     * body was taken as a stream, it can no longer be continued.
     */
    readonly requestId: string;
    readonly request: { readonly url: string };
    readonly frameId: string;
    /** Set only at the response stage. */
    readonly responseStatusCode?: number;
    readonly responseHeaders?: readonly Header[];
  };
  'Inspector.targetCrashed': Nothing;
  'Page.frameNavigated': { readonly frame: { readonly id: string } };
  'Page.frameClearedScheduledNavigation': { readonly frameId: string };
  'Page.frameRequestedNavigation': {
    readonly frameId: string;
    readonly reason: string;
    readonly disposition: string;
  };
  'Page.frameStartedNavigating': { readonly frameId: string; readonly navigationType: string };
  'Page.frameStoppedLoading': { readonly frameId: string };
  'Page.javascriptDialogOpening': { readonly type: string };
  'Page.windowOpen': { readonly url: string };
  'Runtime.bindingCalled': {
    readonly name: string;
    /**
     * The one string that the page passed. The preamble sends JSON for messages but also the bare
     * word loaded, which is not valid JSON.
     */
    readonly payload: string;
    readonly executionContextId: number;
  };
  'Runtime.consoleAPICalled': { readonly args: readonly RemoteObject[]; readonly executionContextId: number };
  'Runtime.executionContextCreated': {
    readonly context: {
      readonly id: number;
      readonly origin: string;
      /**
       * `isDefault` tells the page's own context from isolated ones in the same frame.
       */
      readonly auxData?: { readonly isDefault?: boolean; readonly frameId?: string };
    };
  };
  'Target.attachedToTarget': {
    readonly sessionId: string;
    readonly targetInfo: TargetInfo;
  };
  'Target.detachedFromTarget': { readonly sessionId: string };
}
