import { BYTE, COMPOUND, END, INT, NUMBERS, STRING, TagReader } from '#node/tag-reader';

/*
 * Changes single values in a file of the game's own format (NBT) and leaves every other byte as the game or a mod has
 * written it. Libraries read such a file into objects and write it anew, which changes the order of some names and
 * spoils letters that the game writes in a way of its own.
 */

export interface TagChange {
  /** Names from the outermost compound down to the value. What is missing on the way is made. */
  readonly path: readonly string[];
  readonly value: number | string;
  /** What is missing stays away. */
  readonly isForPresent?: boolean;
}

function textBytes(text: string, isLittle: boolean): Buffer {
  const bytes = Buffer.from(text);
  const length = Buffer.alloc(2);
  if (isLittle) length.writeUInt16LE(bytes.length);
  else length.writeUInt16BE(bytes.length);
  return Buffer.concat([length, bytes]);
}

/** A value as a tag of this type holds it. Nothing when it cannot. */
function valueBytes(type: number, value: number | string, isLittle: boolean): Buffer | undefined {
  if (type === STRING) return textBytes(String(value), isLittle);
  const number = NUMBERS[type];
  if (!number || typeof value === 'string') return undefined;
  const view = new DataView(new ArrayBuffer(number.size));
  number.write(view, value, isLittle);
  return Buffer.from(view.buffer);
}

/** A tag that is not there yet, in the compounds that are missing around it. */
function newTag([name = '', ...inner]: readonly string[], value: number | string, isLittle: boolean): Buffer {
  const type = typeof value === 'string' ? STRING : value === 0 || value === 1 ? BYTE : INT;
  const content =
    inner.length > 0
      ? [newTag(inner, value, isLittle), Buffer.from([END])]
      : [valueBytes(type, value, isLittle) ?? Buffer.alloc(0)];
  const head = [Buffer.from([inner.length > 0 ? COMPOUND : type]), textBytes(name, isLittle)];
  return Buffer.concat([...head, ...content]);
}

/**
 * The document with a changed value, or the very same one when nothing changes: the value is there already, or what
 * stands in its place cannot hold it.
 */
function changeTag(bytes: Buffer, { path, value, isForPresent }: TagChange, isLittle: boolean): Buffer {
  const reader = new TagReader(bytes, isLittle);
  const replaced = (start: number, end: number, by: Buffer) =>
    Buffer.concat([bytes.subarray(0, start), by, bytes.subarray(end)]);
  let compound = reader.root;
  for (const [index, name] of path.entries()) {
    const tag = reader.find(compound, name);
    if (!tag) {
      if (isForPresent) return bytes;
      const end = reader.endMarkOf(compound);
      return replaced(end, end, newTag(path.slice(index), value, isLittle));
    }
    const isLast = index === path.length - 1;
    const written = isLast ? valueBytes(tag.type, value, isLittle) : undefined;
    if (written) {
      const isSame = written.equals(bytes.subarray(tag.start, tag.end));
      return isSame ? bytes : replaced(tag.start, tag.end, written);
    }
    if (isLast || tag.type !== COMPOUND) {
      console.warn(`[World settings] "${path.join('/')}" cannot take ${value}: it is of another type`);
      return bytes;
    }
    compound = tag.start;
  }
  return bytes;
}

/** Makes all the changes. The very same document comes back when there is nothing to change; a damaged one fails. */
export function changeTags(bytes: Buffer, changes: readonly TagChange[], isLittle: boolean): Buffer {
  const reader = new TagReader(bytes, isLittle);
  reader.endMarkOf(reader.root); // to the end, so that no damaged document is written anew
  return changes.reduce((document, change) => changeTag(document, change, isLittle), bytes);
}
