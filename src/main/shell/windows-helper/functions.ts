/*
 * Loads Windows libraries with koffi and declares their functions, structures and callbacks for
 * the rest of the helper. One list of type names serves twice: koffi converts the arguments by it
 * at run time, and TypeScript derives the parameter types from it. A structure is passed as a
 * plain object whose field names match the layout here. The declarations run on import, so a
 * function that Windows lacks fails there and not at its first call. Results are passed on
 * unchecked, which leaves failures to the callers.
 */
import koffi, { type TypeObject } from 'koffi';

/* The functions of Windows that the helper calls. Their documentation is at learn.microsoft.com under the same names. */

/** The types of arguments and results by their names for koffi. Windows, icons and menus are `intptr`. */
interface Values {
  readonly void: undefined;
  readonly int: number;
  readonly uint: number;
  readonly intptr: number;
  readonly uintptr: number;
  readonly str16: string | null;
  /** A COM object, or memory that Windows reads or writes. */
  readonly 'void *': bigint | Uint8Array | null;
}
type Type = keyof Values | TypeObject | ReturnType<typeof koffi.out>;
/**
 * A name gives an exact type, such as number for 'int'. Structures, callbacks and out pointers
 * accept any object or null, so the compiler does not notice a misspelt field.
 */
type ValueOf<Each> = Each extends keyof Values ? Values[Each] : object | null;
type Arguments<Types extends readonly Type[]> = { [Index in keyof Types]: ValueOf<Types[Index]> };

/** Returns what declares the functions of a library: name, result and arguments. */
function functionsOf(file: string) {
  const library = koffi.load(file);
  // `const` keeps the list of types as a tuple, so that ['intptr', 'int'] becomes exactly two
  // number parameters. Without it the number and order of arguments would go unchecked.
  return <Result extends keyof Values, const Types extends readonly Type[]>(
    name: string,
    result: Result,
    types: Types,
  ): ((...args: Arguments<Types>) => Values[Result]) => library.func(name, result, [...types]);
}

const structure = (fields: Record<string, TypeObject | string>) => {
  const type = koffi.struct(fields);
  // Windows checks the size field of many structures, and koffi counts the padding in: a 64-bit
  // menuItem takes 80 bytes, although its fields add up to 72. With `in`, changes made by Windows
  // are lost; `inOut` copies them back into the object.
  return { size: koffi.sizeof(type), in: koffi.pointer(type), inOut: koffi.inout(koffi.pointer(type)) };
};
/**
 * The characters lie in the structure itself and end with a zero: text(128) takes 256 bytes and
 * holds up to 127 UTF-16 units.
 */
const text = (length: number) => koffi.array('char16', length);

const windowProcedure = koffi.pointer(koffi.proto('intptr', ['intptr', 'uint', 'uintptr', 'intptr']));
const eachWindow = koffi.pointer(koffi.proto('int', ['intptr', 'intptr']));
const windowEvent = koffi.pointer(
  koffi.proto('void', ['intptr', 'uint', 'intptr', 'int', 'int', 'uint', 'uint']),
);

export type WindowProcedure = (window: number, message: number, first: number, second: number) => number;

/** Windows calls these functions until the helper ends. */
export const asWindowProcedure = (procedure: WindowProcedure) => koffi.register(procedure, windowProcedure);
/**
 * The listener declares three of the seven arguments, and JavaScript drops the others.
 * Registration keeps the pointer valid after the call that hands it to Windows.
 */
export const asWindowEvent = (listener: (hook: number, event: number, window: number) => void) =>
  koffi.register(listener, windowEvent);

const windowClass = structure({
  style: 'uint',
  procedure: windowProcedure,
  classExtra: 'int',
  windowExtra: 'int',
  instance: 'intptr',
  icon: 'intptr',
  cursor: 'intptr',
  background: 'intptr',
  menu: 'str16',
  name: 'str16',
});
const point = structure({ x: 'int', y: 'int' });
const rectangle = structure({ left: 'int', top: 'int', right: 'int', bottom: 'int' });
export const menuItem = structure({
  size: 'uint',
  mask: 'uint',
  type: 'uint',
  state: 'uint',
  id: 'uint',
  submenu: 'intptr',
  checkedPicture: 'intptr',
  uncheckedPicture: 'intptr',
  data: 'uintptr',
  label: 'str16',
  labelLength: 'uint',
  picture: 'intptr',
});
export const notifyIcon = structure({
  size: 'uint',
  window: 'intptr',
  id: 'uint',
  flags: 'uint',
  message: 'uint',
  icon: 'intptr',
  tooltip: text(128),
  state: 'uint',
  stateMask: 'uint',
  body: text(256),
  version: 'uint',
  title: text(64),
  bodyIcon: 'uint',
  guid: koffi.array('uint8', 16),
  largeIcon: 'intptr',
});
/**
 * Windows reads the size and writes the rest, which is why the calls use inOut. The size has to be
 * set before process32First, or that call fails.
 */
export const processEntry = structure({
  size: 'uint',
  usage: 'uint',
  process: 'uint',
  heap: 'uintptr',
  module: 'uint',
  threads: 'uint',
  parent: 'uint',
  priority: 'int',
  flags: 'uint',
  file: text(260),
});
export const activationContext = structure({
  size: 'uint',
  flags: 'uint',
  manifest: 'str16',
  processor: 'uint16',
  language: 'uint16',
  folder: 'str16',
  resource: 'str16',
  application: 'str16',
  module: 'intptr',
});

const kernel32 = functionsOf('kernel32.dll');
export const createToolhelp32Snapshot = kernel32('CreateToolhelp32Snapshot', 'intptr', ['uint', 'uint']);
export const process32First = kernel32('Process32FirstW', 'int', ['intptr', processEntry.inOut]);
export const process32Next = kernel32('Process32NextW', 'int', ['intptr', processEntry.inOut]);
export const closeHandle = kernel32('CloseHandle', 'int', ['intptr']);
export const setProcessShutdownParameters = kernel32('SetProcessShutdownParameters', 'int', ['uint', 'uint']);
export const createActCtx = kernel32('CreateActCtxW', 'intptr', [activationContext.in]);
export const activateActCtx = kernel32('ActivateActCtx', 'int', ['intptr', koffi.out('uintptr *')]);
/**
 * The sixth argument counts characters, not bytes: check passes 512 for its buffer of 1024. The
 * result is the length of the text, or 0 when there is none.
 */
export const formatMessage = kernel32('FormatMessageW', 'uint', [
  'uint',
  'void *',
  'uint',
  'uint',
  'void *',
  'uint',
  'void *',
]);

const user32 = functionsOf('user32.dll');
export const setProcessDpiAware = user32('SetProcessDPIAware', 'int', []);
export const getDpiForSystem = user32('GetDpiForSystem', 'uint', []);
export const getSystemMetrics = user32('GetSystemMetrics', 'int', ['int']);
export const registerClass = user32('RegisterClassW', 'uint', [windowClass.in]);
export const registerWindowMessage = user32('RegisterWindowMessageW', 'uint', ['str16']);
/**
 * The arguments are extended style, class, title, style, left, top, width, height, owner, menu,
 * module and data. Returns 0 on failure.
 */
export const createWindow = user32('CreateWindowExW', 'intptr', [
  'uint',
  'str16',
  'str16',
  'uint',
  'int',
  'int',
  'int',
  'int',
  'intptr',
  'intptr',
  'intptr',
  'void *',
]);
export const defWindowProc = user32('DefWindowProcW', 'intptr', ['intptr', 'uint', 'uintptr', 'intptr']);
/**
 * Blocks the thread until a message arrives. Returns 0 for the request to quit and -1 on failure,
 * so a loop has to test for more than 0.
 */
export const getMessage = user32('GetMessageW', 'int', ['void *', 'intptr', 'uint', 'uint']);
export const translateMessage = user32('TranslateMessage', 'int', ['void *']);
export const dispatchMessage = user32('DispatchMessageW', 'intptr', ['void *']);
/**
 * Queues the message and returns at once, from any thread; the main thread wakes the desk's thread
 * with it.
 */
export const postMessage = user32('PostMessageW', 'int', ['intptr', 'uint', 'uintptr', 'intptr']);
export const showWindow = user32('ShowWindow', 'int', ['intptr', 'int']);
export const isWindow = user32('IsWindow', 'int', ['intptr']);
export const isWindowVisible = user32('IsWindowVisible', 'int', ['intptr']);
export const isIconic = user32('IsIconic', 'int', ['intptr']);
export const enableWindow = user32('EnableWindow', 'int', ['intptr', 'int']);
export const getForegroundWindow = user32('GetForegroundWindow', 'intptr', []);
export const setForegroundWindow = user32('SetForegroundWindow', 'int', ['intptr']);
export const getWindowRect = user32('GetWindowRect', 'int', ['intptr', koffi.out(rectangle.in)]);
export const getWindowText = user32('GetWindowTextW', 'int', ['intptr', 'void *', 'int']);
export const getWindowThreadProcessId = user32('GetWindowThreadProcessId', 'uint', [
  'intptr',
  koffi.out('uint *'),
]);
export const setWindowPos = user32('SetWindowPos', 'int', [
  'intptr',
  'intptr',
  'int',
  'int',
  'int',
  'int',
  'uint',
]);
/**
 * koffi keeps a plain function callable only during the call, which suffices because EnumWindows
 * makes its last callback before it returns. The written type names the callback's parameter,
 * which ValueOf reduces to an object.
 */
export const enumWindows: (each: (window: number) => number, nothing: number) => number = user32(
  'EnumWindows',
  'int',
  [eachWindow, 'intptr'],
);
export const setWinEventHook = user32('SetWinEventHook', 'intptr', [
  'uint',
  'uint',
  'intptr',
  'void *',
  'uint',
  'uint',
  'uint',
]);
export const registerSuspendResumeNotification = user32('RegisterSuspendResumeNotification', 'intptr', [
  'intptr',
  'uint',
]);
export const shutdownBlockReasonCreate = user32('ShutdownBlockReasonCreate', 'int', ['intptr', 'str16']);
export const getCursorPos = user32('GetCursorPos', 'int', [koffi.out(point.in)]);
export const createPopupMenu = user32('CreatePopupMenu', 'intptr', []);
export const insertMenuItem = user32('InsertMenuItemW', 'int', ['intptr', 'uint', 'int', menuItem.in]);
export const trackPopupMenu = user32('TrackPopupMenuEx', 'uint', [
  'intptr',
  'uint',
  'int',
  'int',
  'intptr',
  'void *',
]);
export const destroyMenu = user32('DestroyMenu', 'int', ['intptr']);
export const createIcon = user32('CreateIconFromResourceEx', 'intptr', [
  'void *',
  'uint',
  'int',
  'uint',
  'int',
  'int',
  'uint',
]);
export const destroyIcon = user32('DestroyIcon', 'int', ['intptr']);

const gdi32 = functionsOf('gdi32.dll');
/**
 * The fourth argument receives the address of the pixels. That memory belongs to the bitmap and
 * ends with deleteObject.
 */
export const createDibSection = gdi32('CreateDIBSection', 'intptr', [
  'intptr',
  'void *',
  'uint',
  koffi.out('void **'),
  'intptr',
  'uint',
]);
export const deleteObject = gdi32('DeleteObject', 'int', ['intptr']);

const wtsapi32 = functionsOf('wtsapi32.dll');
export const wtsRegisterSessionNotification = wtsapi32('WTSRegisterSessionNotification', 'int', [
  'intptr',
  'uint',
]);

const shell32 = functionsOf('shell32.dll');
export const shellNotifyIcon = shell32('Shell_NotifyIconW', 'int', ['uint', notifyIcon.in]);
export const createShellItem = shell32('SHCreateItemFromParsingName', 'int', [
  'str16',
  'void *',
  'void *',
  koffi.out('void **'),
]);
export const getWindowProperties = shell32('SHGetPropertyStoreForWindow', 'int', [
  'intptr',
  'void *',
  koffi.out('void **'),
]);

const ole32 = functionsOf('ole32.dll');
/**
 * Counts for the calling thread only, and has to come before the COM objects made there.
 */
export const oleInitialize = ole32('OleInitialize', 'int', ['void *']);
export const coCreateInstance = ole32('CoCreateInstance', 'int', [
  'void *',
  'void *',
  'uint',
  'void *',
  koffi.out('void **'),
]);
/**
 * For memory that Windows allocated for the caller, such as the name in pathOf. Objects are
 * released instead.
 */
export const coTaskMemFree = ole32('CoTaskMemFree', 'void', ['void *']);
