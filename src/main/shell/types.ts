import type { FromPage, ToPage } from '#shared/types/core/bridge-protocol';

/*
 * What the host asks of the desktop. Everything behind these types differs from system to system; nothing in
 * front of them does.
 */

/** The one window with the user interface. It stays the same object when its browser had to be started anew. */
export interface ShellWindow {
  readonly id: number;
  readonly destroyed: boolean;
  readonly visible: boolean;
  /** Sends to the page. What is sent before the page listens, or after the window is gone, is dropped. */
  post(message: ToPage): void;
  /** Shows, restores and focuses the window and puts it back into the taskbar. */
  show(): Promise<void>;
  /** Takes the window off the screen and out of the taskbar; the page goes on. */
  hide(): Promise<void>;
  minimize(): Promise<void>;
  setIcon(pngPath: string): Promise<void>;
  /** Closes the window for good, without asking. */
  destroy(): Promise<void>;
  /** Loads the page. The window is called before the host is ready to answer one, since a browser takes long to start. */
  load(host: PageHost): void;
}

export interface MainWindowOptions {
  readonly title: string;
  readonly iconPath: string;
  readonly backgroundColor: string;
  readonly minimumSize: { readonly width: number; readonly height: number };
  /** The folder whose files are the page; `index.html` is the start. */
  readonly pageDir: string;
  /** The script that publishes `hostBridge`, run before the page's own. */
  readonly bridgeScript: string;
  readonly developerTools: boolean;
  /** Where the browser keeps its profile. */
  readonly profileDir: string;
  /** Started in the background: nobody is about to look at it. */
  readonly startsHidden?: boolean;
  /** The first browser was called; it takes a while to come up. */
  called?(): void;
}

/** What the window needs of the host once there is a page in it. */
export interface PageHost {
  /** Everything that the page says. */
  receive(window: ShellWindow, said: FromPage): void;
  /** The page has loaded: the first time, after a reload, and after the browser was started anew. */
  loaded(window: ShellWindow): void;
  /** The page is gone, with everything that was sent to it and not read yet: it reloads, or its browser has ended. */
  left(window: ShellWindow): void;
  /** The page asks for a new window with this web address. It never gets one. */
  openLink(url: string): void;
  /** The user closes the window. Answered at once: true lets it go, false keeps it. */
  mayClose(window: ShellWindow): boolean;
  /** The window is closed for good. Browsers that die are replaced, so they do not lead here. */
  closed(window: ShellWindow): void;
}

/** A further window, for a page of the web. It shares nothing with the application's own page and reaches no host. */
export interface ForeignWindow {
  readonly closed: Promise<void>;
  /** Tells of each download that the page starts; the files land in the folder given when the window was opened. */
  onDownload(listener: (download: WindowDownload) => void): () => void;
  /** Tells of each address that the window is led to, before anything of it is loaded. */
  onPage(listener: (url: string) => void): () => void;
  /** Restores the window and brings it to the front. */
  show(): Promise<void>;
  close(): Promise<void>;
}

export interface ForeignWindowOptions {
  readonly url: string;
  readonly width: number;
  readonly height: number;
  /** Where downloads go; without it, the page may not download. */
  readonly downloadDir?: string;
  /** The window follows links only to these hosts and the hosts below them. */
  readonly allowedHosts: readonly string[];
  /** A file for the cookies of these hosts, which last until the next window with it. Without it, all is forgotten. */
  readonly cookieFile?: string;
}

export interface WindowDownload {
  readonly id: string;
  readonly url: string;
  readonly suggestedName: string;
  readonly state: 'running' | 'completed' | 'cancelled';
  readonly receivedBytes: number;
  readonly totalBytes: number;
  /** Where the finished file lies. */
  readonly path?: string;
}

/** A square picture in memory: 4 bytes a pixel, in the order blue, green, red, alpha. */
export interface PixelImage {
  readonly size: number;
  readonly pixels: Uint8Array;
}

export type MenuEntry =
  | { readonly kind: 'separator' }
  | {
      readonly kind: 'item';
      readonly label: string;
      readonly enabled?: boolean;
      /** A PNG file, or a picture in memory. */
      readonly icon?: string | PixelImage;
      readonly shortcut?: string;
      readonly click?: () => void;
    };

export interface Tray {
  readonly destroyed: boolean;
  setImage(pngPath: string): void;
  setTooltip(text: string): void;
  setMenu(entries: readonly MenuEntry[]): void;
  destroy(): Promise<void>;
}

export interface TrayOptions {
  readonly id: string;
  readonly title: string;
  readonly imagePath: string;
  /** macOS: draw the picture in the colour of the menu bar. */
  readonly template?: boolean;
  readonly click?: () => void;
}

export interface FileDialogOptions {
  readonly title: string;
  readonly message?: string;
  readonly buttonLabel?: string;
  readonly kind: 'file' | 'folder' | 'fileOrFolder';
  readonly multiple?: boolean;
  readonly startIn?: string;
  readonly filters?: readonly { readonly name: string; readonly extensions: readonly string[] }[];
}

export interface MessageDialogOptions {
  readonly kind: 'info' | 'warning' | 'error' | 'question';
  readonly title: string;
  readonly message: string;
  /** From left to right; the first one is the answer to Enter, the last one to Escape. */
  readonly buttons: readonly string[];
}

export interface NotificationOptions {
  readonly title: string;
  readonly body: string;
  readonly iconPath?: string;
  readonly click?: () => void;
}

export interface LoginItem {
  readonly name: string;
  readonly program: string;
  readonly args: readonly string[];
}

/**
 * "shutdown": the computer is about to be switched off or started anew. "lock": the screen is locked until "unlock", and
 * nobody sees what is on it.
 */
export type PowerEvent = 'suspend' | 'resume' | 'shutdown' | 'lock' | 'unlock';

/** A Windows shortcut file. */
export interface ShortcutFile {
  readonly target: string;
  readonly icon?: string;
  readonly iconIndex?: number;
}

/** The parts of the desktop that are not a window of the application. One adapter for each operating system. */
export interface Desktop {
  /** Fails when the desktop has no place for tray icons. */
  createTray(options: TrayOptions): Promise<Tray>;
  /** The chosen paths; none when the user gave up. */
  chooseFiles(options: FileDialogOptions): Promise<readonly string[]>;
  /** The index of the pressed button; closing the dialog counts as the last one. */
  showMessage(options: MessageDialogOptions): Promise<number>;
  notify(options: NotificationOptions): Promise<void>;
  /** Opens a web address in the user's browser. The caller has checked that it is one. */
  openLink(url: string): Promise<void>;
  /** Opens a folder or file with the program that the user has for it. */
  openPath(path: string): Promise<void>;
  /** Makes the application the one that opens links of this scheme. */
  registerUrlScheme(scheme: string, program: string): Promise<void>;
  /** Starts a program at login, or (without an item) no longer. Windows and macOS. */
  setLoginItem(name: string, item: LoginItem | undefined): Promise<void>;
  /** The end of the session waits for the end of the application; Windows tells the user the reason, if it takes long. */
  onPower(listener: (event: PowerEvent) => void, reasonToWait: string): () => void;
  /** Windows only; elsewhere there is no such file. */
  readShortcut(path: string): Promise<ShortcutFile | undefined>;
  writeShortcutIcon(path: string, icon: string, iconIndex: number): Promise<void>;
  /** Ends whatever runs behind the adapter. */
  close(): Promise<void>;
}

export type InstanceLock =
  | {
      readonly held: true;
      /** Hears of later starts of the application, with their command lines. */
      onSecondStart(listener: (argv: readonly string[]) => void): void;
      release(): Promise<void>;
    }
  /** Another instance runs and has this start's command line now; `ending` when it is about to end. */
  | { readonly held: false; readonly ending: boolean };

/** The browser's window as the system's window manager knows it: what the browser itself offers no call for. */
export interface NativeWindow {
  hide(): Promise<void>;
  /** Shows, restores and focuses. */
  show(): Promise<void>;
  setIcon(pngPath: string): Promise<void>;
  setMinimumSize(width: number, height: number): Promise<void>;
}

export interface WindowSystem {
  /** The window with this title that belongs to the browser process or one of its children; waits for it a moment. */
  find(browserPid: number, title: string): Promise<NativeWindow | undefined>;
  close(): Promise<void>;
}
