import type { FromPage, ToPage } from '#shared/types/core/bridge-protocol';

/* What the host needs from the desktop. The implementations differ between operating systems, these types do not. */

/** The main window. The object stays the same when its browser is restarted. */
export interface ShellWindow {
  readonly id: number;
  readonly destroyed: boolean;
  readonly visible: boolean;
  /** Sends a message to the page. Dropped when the page does not listen yet or the window is closed. */
  post(message: ToPage): void;
  /** Shows, restores and focuses the window, and adds it to the taskbar. */
  show(): Promise<void>;
  /** Removes the window from the screen and the taskbar. The page keeps running. */
  hide(): Promise<void>;
  minimize(): Promise<void>;
  setIcon(pngPath: string): Promise<void>;
  /** Closes the window for good, without asking the user. */
  destroy(): Promise<void>;
  /**
   * Loads the page. Separate from opening the window, because the browser starts before the host is ready
   * to answer the page.
   */
  load(host: PageHost): void;
}

export interface MainWindowOptions {
  readonly title: string;
  readonly iconPath: string;
  readonly backgroundColor: string;
  readonly minimumSize: { readonly width: number; readonly height: number };
  /** The folder with the page's files; `index.html` is loaded first. */
  readonly pageDir: string;
  /** The script that publishes `hostBridge`. Runs before the page's own scripts. */
  readonly bridgeScript: string;
  readonly developerTools: boolean;
  /** The folder of the browser's profile. */
  readonly profileDir: string;
  /** Starts hidden, because the application runs in the background. */
  readonly startsHidden?: boolean;
  /** Called when the first browser process was started, before its window exists. */
  onBrowserStarted?(): void;
}

/** The callbacks of the window's page. */
export interface PageHost {
  /** Called with each message of the page. */
  receive(window: ShellWindow, message: FromPage): void;
  /** The page has loaded: at first, after a reload, and after a restart of the browser. */
  loaded(window: ShellWindow): void;
  /** The page has closed or reloads. Messages that it has not read are lost. */
  left(window: ShellWindow): void;
  /** The page wants to open a web address in a new window, which the host must open elsewhere. */
  openLink(url: string): void;
  /** Called when the user closes the window. Returns whether it may close. */
  mayClose(window: ShellWindow): boolean;
  /** The window is closed for good. Not called when a crashed browser is replaced. */
  closed(window: ShellWindow): void;
}

/** A separate window for a web page. It shares no data with the application's page and cannot call the host. */
export interface ForeignWindow {
  readonly closed: Promise<void>;
  /** Calls the listener for each download. Files are saved to `downloadDir`. */
  onDownload(listener: (download: WindowDownload) => void): () => void;
  /** Calls the listener with each address before it is loaded. */
  onPage(listener: (url: string) => void): () => void;
  /** Restores the window and brings it to the front. */
  show(): Promise<void>;
  close(): Promise<void>;
}

export interface ForeignWindowOptions {
  readonly url: string;
  readonly width: number;
  readonly height: number;
  /** The folder for downloads. Without it, downloads are blocked. */
  readonly downloadDir?: string;
  /** The window opens only links to these hosts and their subdomains. */
  readonly allowedHosts: readonly string[];
  /** A file that stores the cookies of these hosts for the next window. Without it, cookies are deleted. */
  readonly cookieFile?: string;
}

export interface WindowDownload {
  readonly id: string;
  readonly url: string;
  readonly suggestedName: string;
  readonly state: 'running' | 'completed' | 'cancelled';
  readonly receivedBytes: number;
  readonly totalBytes: number;
  /** The path of the finished file. */
  readonly path?: string;
}

/** A square picture in memory, with 4 bytes per pixel: blue, green, red, alpha. */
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
      /** The path of a PNG file, or a picture in memory. */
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
  /** On macOS, draws the picture in the colour of the menu bar. */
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
  /** From left to right. Enter presses the first button, Escape the last one. */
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

/** "shutdown": the computer is about to switch off or restart. "lock": the screen is locked until "unlock". */
export type PowerEvent = 'suspend' | 'resume' | 'shutdown' | 'lock' | 'unlock';

/** A shortcut file of Windows. */
export interface ShortcutFile {
  readonly target: string;
  readonly icon?: string;
  readonly iconIndex?: number;
}

/** The desktop's features apart from the main window. Each operating system has its own implementation. */
export interface Desktop {
  /** Throws when the desktop does not support tray icons. */
  createTray(options: TrayOptions): Promise<Tray>;
  /** The chosen paths; empty when the user cancels. */
  chooseFiles(options: FileDialogOptions): Promise<readonly string[]>;
  /** The index of the pressed button. Closing the dialog counts as the last button. */
  showMessage(options: MessageDialogOptions): Promise<number>;
  notify(options: NotificationOptions): Promise<void>;
  /** Opens a web address in the user's browser. The caller must check the address. */
  openLink(url: string): Promise<void>;
  /** Opens a folder or file with the user's default program. */
  openPath(path: string): Promise<void>;
  /** Makes a program the handler for links of this scheme. */
  registerUrlScheme(scheme: string, program: string): Promise<void>;
  /** Starts a program at login; without an item, no longer. Windows and macOS only. */
  setLoginItem(name: string, item: LoginItem | undefined): Promise<void>;
  /** Whether the system starts the program at login. The user can also change that in the system's own settings. */
  isLoginItemOn(name: string): Promise<boolean>;
  /**
   * Calls the listener with power events. The session's end waits for the application's end; Windows shows
   * the user `reasonToWait` if that takes long. `unheard` is called when that is not possible on this computer.
   */
  onPower(listener: (event: PowerEvent) => void, reasonToWait: string, unheard?: () => void): () => void;
  /** Reads a shortcut. Undefined on other systems than Windows. */
  readShortcut(path: string): Promise<ShortcutFile | undefined>;
  writeShortcutIcon(path: string, icon: string, iconIndex: number): Promise<void>;
  /** Ends the helper processes and connections. */
  close(): Promise<void>;
}

export type InstanceLock =
  | {
      readonly held: true;
      /** Calls the listener with the command line of each later start. */
      onSecondStart(listener: (argv: readonly string[]) => void): void;
      release(): Promise<void>;
    }
  /** Another instance runs and has received this command line. `ending`: that instance is about to quit. */
  | { readonly held: false; readonly ending: boolean };

/** The browser's window, controlled through the window manager, because the browser offers no such functions. */
export interface NativeWindow {
  hide(): Promise<void>;
  /** Shows, restores and focuses the window. */
  show(): Promise<void>;
  setIcon(pngPath: string): Promise<void>;
  setMinimumSize(width: number, height: number): Promise<void>;
}

export interface WindowSystem {
  /** Waits briefly for the window with this title that belongs to the browser's processes. */
  find(browserPid: number, title: string): Promise<NativeWindow | undefined>;
  close(): Promise<void>;
}
