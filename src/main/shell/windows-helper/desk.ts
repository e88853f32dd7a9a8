import { writeSync } from 'node:fs';
import { type MessagePort, receiveMessageOnPort } from 'node:worker_threads';
import { messageOf } from '#node/errors';
import {
  adopt,
  findWindow,
  hide,
  ownerOr,
  type Relaunch,
  setIcon,
  setMinimum,
  setRelaunch,
  show,
} from './browser-windows';
import { chooseFiles, type FileRequest } from './file-dialog';
import {
  asWindowProcedure,
  createWindow,
  defWindowProc,
  dispatchMessage,
  getMessage,
  getSystemMetrics,
  oleInitialize,
  registerClass,
  registerSuspendResumeNotification,
  registerWindowMessage,
  setProcessDpiAware,
  setProcessShutdownParameters,
  showWindow,
  shutdownBlockReasonCreate,
  translateMessage,
  wtsRegisterSessionNotification,
} from './functions';
import type { PictureSource } from './pictures';
import { ask, enableNewControls, type QuestionRequest } from './question';
import { readShortcut, setShortcutIcon } from './shortcuts';
import { type NotificationRequest, TRAY_MESSAGE, TrayIcons, type TrayRequest } from './tray-icons';

type OfWindow<Details = unknown> = { readonly window: number } & Details;
type OfShortcut<Details = unknown> = { readonly path: string } & Details;

type Request =
  | ({ readonly do: 'tray' } & TrayRequest)
  | { readonly do: 'tray.remove'; readonly tray: string }
  | ({ readonly do: 'notify' } & NotificationRequest)
  | ({ readonly do: 'choose' } & FileRequest)
  | ({ readonly do: 'message' } & QuestionRequest)
  | { readonly do: 'power'; readonly reasonToWait: string }
  | { readonly do: 'window.find'; readonly process: number; readonly title: string }
  | ({ readonly do: 'window.adopt' | 'window.hide' | 'window.show' } & OfWindow)
  | ({ readonly do: 'window.relaunch' } & OfWindow<{ readonly relaunch: Relaunch }>)
  | ({ readonly do: 'window.icon' } & OfWindow<{ readonly picture: PictureSource }>)
  | ({ readonly do: 'window.minimum' } & OfWindow<{ readonly width: number; readonly height: number }>)
  | ({ readonly do: 'shortcut.read' } & OfShortcut)
  | ({ readonly do: 'shortcut.icon' } & OfShortcut<{
      readonly icon: string;
      readonly index: number;
      readonly application: string;
    }>);

/** Tells the desk that the port has a request. */
export const REQUEST_MESSAGE = 0x8000;
const SESSION_ENDS = 0x16;
const POWER_CHANGES = 0x218;
const SESSION_CHANGES = 0x2b1;
const POWER_STATES: Readonly<Record<number, string>> = { 4: 'suspend', 18: 'resume' };
const SESSION_STATES: Readonly<Record<number, string>> = { 7: 'lock', 8: 'unlock' };

const CLASS = 'VezorIvariveDesk';
const POPUP = 0x8000_0000;
const ABOVE_ALL = 0x8;
const NOT_IN_TASKBAR = 0x80;
/** Not drawn, because its opacity is never set, and clicks go through it. */
const INVISIBLE = 0x80000 | 0x20;
const SCREEN_WIDTH = 0;
const SCREEN_HEIGHT = 1;
const HIDE = 0;
const SHOW_WITHOUT_FOCUS = 8;
const SHOW_DEFAULT = 10;
/** Programs with higher levels are told first about the end of the session. */
const FIRST_TO_KNOW = 0x3ff;

const print = (message: object): void => void writeSync(1, `${JSON.stringify(message)}\n`);
const say = (event: string, details: object = {}): void => print({ event, ...details });

/**
 * Opens a window that nobody sees, and works for it until the process ends. The window receives requests, clicks and
 * power events, also while a dialog is open, and owns dialogs that no other window can own.
 */
export function openDesk(port: MessagePort, manifest: string, opened: (desk: number) => void): void {
  setProcessDpiAware();
  enableNewControls(manifest);
  oleInitialize(null);
  const taskbarRestarted = registerWindowMessage('TaskbarCreated');
  let reasonToWait: string | undefined;

  const answer = (window: number, message: number, first: number, second: number): number => {
    if (message === REQUEST_MESSAGE) takeRequest();
    else if (message === TRAY_MESSAGE) trays.handle(first, second);
    else if (message === taskbarRestarted) trays.restore();
    else if (reasonToWait !== undefined) handlePower(message, first);
    return defWindowProc(window, message, first, second);
  };
  const procedure = asWindowProcedure((...message) => {
    try {
      return answer(...message);
    } catch (error) {
      writeSync(2, `${messageOf(error)}\n`);
      return 0;
    }
  });
  registerClass({ procedure, name: CLASS });
  const style = ABOVE_ALL | NOT_IN_TASKBAR | INVISIBLE;
  // Dialogs that no other window owns open in the middle of this one.
  const [width, height] = [getSystemMetrics(SCREEN_WIDTH) >> 1, getSystemMetrics(SCREEN_HEIGHT) >> 1];
  const place = [width >> 1, height >> 1, width, height] as const;
  const desk = createWindow(style, CLASS, 'VezorIvarive', POPUP, ...place, 0, 0, 0, null);
  if (!desk) throw new Error('Windows opens no window for the helper');
  const trays = new TrayIcons(desk, say);
  // Windows hides the first window of a program that was started hidden, so that this must not be a dialog.
  showWindow(desk, SHOW_DEFAULT);
  showWindow(desk, HIDE);

  function takeRequest(): void {
    const received = receiveMessageOnPort(port);
    if (!received) return;
    if (received.message === null) {
      trays.removeAll();
      process.kill(process.pid); // a dialog or the end of the session may still wait in this thread
    }
    const { id, ...request } = JSON.parse(received.message);
    try {
      print({ id, ok: true, value: handle(request) ?? null });
    } catch (error) {
      print({ id, ok: false, error: messageOf(error) });
    }
  }

  function handle(request: Request): unknown {
    switch (request.do) {
      case 'tray':
        return trays.show(request);
      case 'tray.remove':
        return trays.remove(request.tray);
      case 'notify':
        return trays.notify(request);
      case 'choose':
        return chooseFiles(ownerOr(desk), request);
      case 'message':
        return ask(ownerOr(desk), request);
      case 'power':
        return listenToPower(request.reasonToWait);
      case 'window.find':
        return findWindow(request.process, request.title);
      case 'window.adopt':
        return adopt(request.window);
      case 'window.relaunch':
        return setRelaunch(request.window, request.relaunch);
      case 'window.hide':
        return hide(request.window);
      case 'window.show':
        return show(request.window);
      case 'window.icon':
        return setIcon(request.window, request.picture);
      case 'window.minimum':
        return setMinimum(request.window, request.width, request.height);
      case 'shortcut.read':
        return readShortcut(request.path);
      case 'shortcut.icon':
        return setShortcutIcon(request.path, request.icon, request.index, request.application);
    }
  }

  function listenToPower(reason: string): void {
    const isFirst = reasonToWait === undefined;
    reasonToWait = reason;
    if (!isFirst) return;
    setProcessShutdownParameters(FIRST_TO_KNOW, 0);
    registerSuspendResumeNotification(desk, 0); // some computers announce sleep only to registered programs
    wtsRegisterSessionNotification(desk, 0);
  }

  function handlePower(message: number, what: number): void {
    const states = { [POWER_CHANGES]: POWER_STATES, [SESSION_CHANGES]: SESSION_STATES }[message];
    const state = states?.[what];
    if (state) say('power', { state });
    if (message === SESSION_ENDS && what !== 0) {
      say('power', { state: 'shutdown' });
      holdSession();
    }
  }

  /** The session ends when this process does. The application ends it after saving all worlds. */
  function holdSession(): void {
    shutdownBlockReasonCreate(desk, reasonToWait ?? '');
    showWindow(desk, SHOW_WITHOUT_FOCUS); // Windows waits only for programs with a visible window
    handleMessages();
  }

  opened(desk);
  say('ready');
  handleMessages();
}

function handleMessages(): void {
  const message = Buffer.alloc(48);
  while (getMessage(message, 0, 0, 0) > 0) {
    translateMessage(message);
    dispatchMessage(message);
  }
}
