/*
 * Decides whether a file is a usable resource pack, and extracts its display name and picture.
 * `validatePackFile` checks the path and size first, then has `inspectZip` go through the archive
 * twice: once through a plain file handle for the structure and the unchanged names, once through
 * `ZipReader` for the contents. The helpers report a refusal by throwing a `FailureError`.
 * `validatePackFile` turns that, or any other error, into an answer.
 */
import { type FileHandle, open, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { fromRandomAccessReaderPromise, getFileNameLowLevel } from 'yauzl';
import { BufferedFile } from '#node/buffered-file';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { ZipReader } from '#node/zip-reader';
import type { ResourcePackValidation } from '#shared/types/contract/servers/resource-packs';
import { extractPackName, hasInvalidEntryPath, imageExtension } from './archive-rules';

/**
 * The limits are inclusive: a file of exactly 250 MiB is still accepted.
 */
const MAX_PACK_BYTES = 250 * 1024 * 1024;
const MAX_MCMETA_BYTES = 1024 * 1024;
const MAX_ICON_BYTES = 512 * 1024;
/** The maximum size of the end record of a zip file with its comment. */
const END_WINDOW = 66_000;

const FILE_HEADER = Buffer.from([0x50, 0x4b, 0x03, 0x04]);
/**
 * An archive without files begins with this record. `checkForm` accepts it as a beginning, so that
 * `checkFiles` can give the more precise reason.
 */
const END_RECORD = Buffer.from([0x50, 0x4b, 0x05, 0x06]);

const MCMETA = 'pack.mcmeta';

async function readAt(file: FileHandle, position: number, length: number): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, position);
  // Near the end of the file fewer bytes may arrive than requested. Cutting the buffer keeps the
  // unread zeros from being taken for content.
  return buffer.subarray(0, bytesRead);
}

/** Checks the structure of a zip file. Refuses Zip64, which the game and the pack service cannot read. */
async function checkForm(file: FileHandle, size: number): Promise<void> {
  const begin = await readAt(file, 0, 4);
  if (!begin.equals(FILE_HEADER) && !begin.equals(END_RECORD)) {
    throw new FailureError('resourcePackWithoutHeader');
  }
  // A small file is read whole: with a size of 1,000, this reads 1,000 bytes from position 0.
  const window = await readAt(file, Math.max(0, size - END_WINDOW), Math.min(size, END_WINDOW));
  // Searches from the back, because the same four bytes can also occur by chance in the data
  // before the record.
  const at = window.lastIndexOf(END_RECORD);
  if (at < 0) throw new FailureError('resourcePackWithoutEnd');
  // Offsets 12 and 16 hold the size and the start of the directory, and offset 10 the number of
  // entries. A field with all bits set means that the real value is in a Zip64 record.
  const isLarge = [window.readUInt32LE(at + 12), window.readUInt32LE(at + 16)].includes(0xffffffff);
  if (isLarge || window.readUInt16LE(at + 10) === 0xffff) throw new FailureError('resourcePackZip64');
}

interface NamedEntry {
  readonly name: string;
  readonly size: number;
}

/** Lists the files with their unchanged names, because the usual reader rejects or corrects some of them. */
async function listFiles(file: FileHandle, size: number): Promise<readonly NamedEntry[]> {
  // Without decoding, the library hands out the raw names and skips its own checks of them. The
  // handle stays open because `inspectZip` closes it.
  const options = { autoClose: false, decodeStrings: false };
  const zip = await fromRandomAccessReaderPromise(new BufferedFile(file), size, options);
  const files: NamedEntry[] = [];
  for await (const entry of zip.eachEntry()) {
    // The last argument keeps backslashes. Converted to slashes, they would escape the check in
    // `hasInvalidEntryPath`.
    const name = getFileNameLowLevel(entry.generalPurposeBitFlag, entry.fileNameRaw, entry.extraFields, true);
    // Folders are left out, so an archive that contains nothing else counts as one without files.
    if (!name.endsWith('/')) files.push({ name, size: entry.uncompressedSize });
  }
  return files;
}

function checkFiles(files: readonly NamedEntry[]): void {
  if (files.length === 0) throw new FailureError('resourcePackWithoutFiles');
  const invalid = files.find(({ name }) => hasInvalidEntryPath(name));
  if (invalid) throw new FailureError('resourcePackEntryInvalid', { entry: invalid.name });
  const mcmeta = files.find(({ name }) => name === MCMETA);
  if (!mcmeta) {
    // Finds, for example, `Pack/pack.mcmeta`, where the pack was zipped together with its folder,
    // so that the failure can name the place.
    const elsewhere = files.find(({ name }) => name.endsWith(MCMETA));
    throw elsewhere
      ? new FailureError('resourcePackMcmetaElsewhere', { entry: elsewhere.name })
      : new FailureError('resourcePackMcmetaMissing');
  }
  // Uses the size stated in the directory, before anything is unpacked. The later read gets the
  // same limit.
  if (mcmeta.size > MAX_MCMETA_BYTES) throw new FailureError('resourcePackMcmetaTooLarge');
}

function readDescription(mcmeta: string): unknown {
  let read: { readonly pack?: unknown } | null;
  try {
    read = JSON.parse(mcmeta);
  } catch {
    throw new FailureError('resourcePackMcmetaNotJson');
  }
  // The text `null` is valid JSON but cannot be destructured, hence the empty object.
  const { pack } = read ?? {};
  // `min_format` only has to be present, while `pack_format` must be a number: 15 is accepted and
  // the string `"15"` is not.
  const isPack =
    typeof pack === 'object' &&
    pack !== null &&
    ('min_format' in pack || ('pack_format' in pack && typeof pack.pack_format === 'number'));
  if (!isPack) throw new FailureError('resourcePackMcmetaWithoutFormat');
  return 'description' in pack ? pack.description : undefined;
}

async function readIcon(zip: ZipReader): Promise<string | undefined> {
  const entry = zip.entries.find(({ path, isFolder }) => path === 'pack.png' && !isFolder);
  if (!entry) return undefined;
  // A missing picture is allowed.
  const bytes = await zip.read(entry, MAX_ICON_BYTES).catch(() => Buffer.alloc(0));
  // A picture that is too large or unreadable arrives here as an empty buffer, which matches no
  // signature. It is then left out like one of an unknown type.
  const extension = imageExtension(bytes);
  return extension && `data:image/${extension};base64,${bytes.toString('base64')}`;
}

async function inspectZip(
  path: string,
  fileName: string,
  size: number,
): Promise<Pick<ResourcePackValidation, 'packName' | 'iconDataUri'>> {
  const file = await open(path);
  try {
    await checkForm(file, size);
    checkFiles(await listFiles(file, size));
  } finally {
    // Closes the first handle also after a refusal, and before the archive is opened again below.
    await file.close();
  }
  const zip = await ZipReader.open(path);
  try {
    // `ZipReader` has its own list of entries, so the entry found by `checkFiles` cannot be passed
    // to it.
    const entry = zip.entries.find(({ path: name }) => name === MCMETA);
    if (!entry) throw new FailureError('resourcePackMcmetaMissing');
    const mcmeta = await zip.read(entry, MAX_MCMETA_BYTES);
    const packName = extractPackName(readDescription(mcmeta.toString('utf8')), fileName);
    const iconDataUri = await readIcon(zip);
    // Leaves the key out entirely if there is no usable picture.
    return { packName, ...(iconDataUri && { iconDataUri }) };
  } finally {
    await zip.close();
  }
}

async function checkFile(path: string): Promise<number> {
  // Comes first because it needs no access to the disk.
  if (!path.toLowerCase().endsWith('.zip')) throw new FailureError('resourcePackNotAZip');
  const stats = await stat(path).catch((cause) => {
    throw new FailureError('resourcePackNotReadable', {}, { cause });
  });
  if (!stats.isFile()) throw new FailureError('resourcePackNotAFile');
  if (stats.size === 0) throw new FailureError('resourcePackEmpty');
  return stats.size;
}

/** Checks whether a file is a valid resource pack for the Java Edition. Never throws. */
export async function validatePackFile(path: string): Promise<ResourcePackValidation> {
  // Filled step by step, so that a refusal carries what was known by then: a missing file has only
  // its name, one that is too large also its size.
  let details: Pick<ResourcePackValidation, 'fileName' | 'size'> = {};
  try {
    if (!path) throw new FailureError('resourcePackNotChosen');
    const fileName = basename(path);
    details = { fileName };
    const size = await checkFile(path);
    details = { fileName, size };
    if (size > MAX_PACK_BYTES) throw new FailureError('resourcePackTooLarge');
    return { valid: true, ...details, ...(await inspectZip(path, fileName, size)) };
  } catch (error) {
    // Errors of the file system or the zip libraries become `resourcePackUnreadable`, with their
    // message as the detail. A `FailureError` keeps its own code.
    const refusal =
      error instanceof FailureError
        ? error
        : new FailureError('resourcePackUnreadable', { detail: messageOf(error) }, { cause: error });
    return { valid: false, error: refusal.message, failure: refusal.failure, ...details };
  }
}
