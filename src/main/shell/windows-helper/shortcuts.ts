import koffi from 'koffi';
import { check, createObject, methodOf, release, viewAs } from './com';
import { commit, I_PROPERTY_STORE, setTaskbarProperty } from './taskbar-properties';

const SHELL_LINK = '00021401-0000-0000-C000-000000000046';
const I_SHELL_LINK = '000214F9-0000-0000-C000-000000000046';
const I_PERSIST_FILE = '0000010B-0000-0000-C000-000000000046';
const READ = 0;
const READ_AND_WRITE = 2;
const MAX_TEXT = 1024;

const getPath = methodOf(3, 'void *', 'int', 'void *', 'uint');
const getIconLocation = methodOf(16, 'void *', 'int', koffi.out('int *'));
const setIconLocation = methodOf(17, 'str16', 'int');
const load = methodOf(5, 'str16', 'uint');
const save = methodOf(6, 'str16', 'int');

/** Opens a shortcut as the two objects that Windows has for its content and its file. */
function withShortcut<Result>(
  path: string,
  mode: number,
  use: (link: bigint, file: bigint) => Result,
): Result {
  const link = createObject(SHELL_LINK, I_SHELL_LINK);
  const file = viewAs(link, I_PERSIST_FILE);
  try {
    check(load(file, path, mode));
    return use(link, file);
  } finally {
    release(file);
    release(link);
  }
}

function readText(read: (text: Buffer) => number): string {
  const text = Buffer.alloc(MAX_TEXT * 2);
  check(read(text));
  return text.toString('utf16le').split('\0', 1)[0] ?? '';
}

export const readShortcut = (path: string) =>
  withShortcut(path, READ, (link) => {
    const index: [number] = [0];
    return {
      target: readText((text) => getPath(link, text, MAX_TEXT, null, 0)),
      icon: readText((text) => getIconLocation(link, text, MAX_TEXT, index)),
      index: index[0],
    };
  });

/** Without the id of the application's window, a pinned shortcut and the window are two icons in the taskbar. */
function setId(link: bigint, id: string): void {
  const properties = viewAs(link, I_PROPERTY_STORE);
  try {
    setTaskbarProperty(properties, 'id', id);
    check(commit(properties));
  } finally {
    release(properties);
  }
}

/** Everything else in the file stays as it is. */
export const setShortcutIcon = (path: string, icon: string, index: number, application: string): void =>
  withShortcut(path, READ_AND_WRITE, (link, file) => {
    check(setIconLocation(link, icon, index));
    try {
      setId(link, application);
    } catch {
      // The shortcut gets its icon all the same.
    }
    check(save(file, path, 1));
  });
