/*
 * Runs the system's file dialog through its COM methods, which are called by their places in the
 * interface. A request becomes a number of options and a few settings, then the dialog holds the
 * thread until the user closes it, and each chosen item is turned into a path. Options and file
 * types have to be set before the dialog shows, and there are results to fetch just after it was
 * confirmed. Objects are released and text is freed by hand, since no garbage collector knows of
 * them.
 */
import koffi from 'koffi';
import { check, createObject, guid, methodOf, objectFrom, release } from './com';
import { coTaskMemFree, createShellItem } from './functions';

export interface FileRequest {
  readonly title: string;
  readonly button?: string;
  readonly kind: 'file' | 'folder' | 'fileOrFolder';
  readonly multiple: boolean;
  readonly startIn?: string;
  readonly filters: readonly { readonly name: string; readonly pattern: string }[];
}

const FILE_OPEN_DIALOG = 'DC1C5A9C-E88A-4DDE-A5A1-60F82A20AEF7';
const I_FILE_OPEN_DIALOG = 'D57C7288-D4AD-4768-BE02-9D969532D960';
const I_SHELL_ITEM = '43826D1E-E718-42EE-BC55-A1E261C37BFE';

const NO_CHANGE_DIR = 0x8;
const PICK_FOLDERS = 0x20;
const FORCE_FILE_SYSTEM = 0x40;
const ALLOW_MULTI_SELECT = 0x200;
const PATH_MUST_EXIST = 0x800;
const FILE_MUST_EXIST = 0x1000;
/**
 * Results arrive as signed 32-bit numbers, so `| 0` turns 0x800704c7, which is 2147943623, into
 * -2147023673. Without it the comparison would never match.
 */
const CANCELLED = 0x800704c7 | 0;
/** The form of a name that is a path. */
const FILE_SYSTEM_PATH = 0x80058000 | 0;

/**
 * koffi reads the filters of a request by these field names, so they have to stay the same as in
 * FileRequest.
 */
const fileType = koffi.struct({ name: 'str16', pattern: 'str16' });
const itemResult = koffi.out('void **');
/**
 * Places 0 to 2 belong to the methods that every COM interface inherits. A wrong place would call
 * another method with these arguments.
 */
const dialogMethods = {
  show: methodOf(3, 'intptr'),
  setFileTypes: methodOf(4, 'uint', koffi.pointer(fileType)),
  setOptions: methodOf(9, 'uint'),
  setFolder: methodOf(12, 'void *'),
  setTitle: methodOf(17, 'str16'),
  setOkButtonLabel: methodOf(18, 'str16'),
  getResults: methodOf(27, itemResult),
};
const listMethods = {
  getCount: methodOf(7, koffi.out('uint *')),
  getItemAt: methodOf(8, 'uint', itemResult),
};
const getDisplayName = methodOf(5, 'int', itemResult);

function pathOf(item: bigint): string {
  const name = objectFrom((result) => getDisplayName(item, FILE_SYSTEM_PATH, result));
  // The name is copied into a JavaScript string before its memory is freed.
  const path = koffi.decode.string16(name);
  coTaskMemFree(name);
  return path;
}

/** Shows the system's dialog for files or folders, and returns the chosen paths. */
export function chooseFiles(owner: number, request: FileRequest): readonly string[] {
  const { title, button, kind, multiple, startIn, filters } = request;
  // One dialog cannot offer both. A request that names types of files wants a file.
  const picksFolders = kind === 'folder' || (kind === 'fileOrFolder' && filters.length === 0);
  const dialog = createObject(FILE_OPEN_DIALOG, I_FILE_OPEN_DIALOG);
  try {
    const ends = picksFolders ? PICK_FOLDERS : FILE_MUST_EXIST;
    const many = multiple ? ALLOW_MULTI_SELECT : 0;
    check(
      dialogMethods.setOptions(dialog, NO_CHANGE_DIR | FORCE_FILE_SYSTEM | PATH_MUST_EXIST | ends | many),
    );
    check(dialogMethods.setTitle(dialog, title));
    if (button) check(dialogMethods.setOkButtonLabel(dialog, button));
    const folder: [bigint | null] = [null];
    // The dialog begins elsewhere when Windows cannot show the folder, such as one with a very long path.
    if (startIn) createShellItem(startIn, null, guid(I_SHELL_ITEM), folder);
    if (folder[0] !== null) {
      dialogMethods.setFolder(dialog, folder[0]);
      // The dialog keeps its own reference to the folder, so this one can go.
      release(folder[0]);
    }
    if (!picksFolders && filters.length > 0)
      check(dialogMethods.setFileTypes(dialog, filters.length, filters));

    const result = dialogMethods.show(dialog, owner);
    // Cancelling is a negative result too, so it has to be caught before check, which would throw.
    if (result === CANCELLED) return [];
    check(result);
    const items = objectFrom((pointer) => dialogMethods.getResults(dialog, pointer));
    const count: [number] = [0];
    check(listMethods.getCount(items, count));
    const paths = Array.from({ length: count[0] }, (_, index) => {
      const item = objectFrom((pointer) => listMethods.getItemAt(items, index, pointer));
      const path = pathOf(item);
      release(item);
      return path;
    });
    release(items);
    return paths;
  } finally {
    release(dialog);
  }
}
