import { BYTE, COMPOUND, END, INT, NUMBERS, STRING, TagReader } from '#node/tag-reader';

/*
 * Changes single values in an NBT file and keeps all other bytes. NBT libraries rewrite the whole file, which changes
 * the order of names and damages characters in the game's special encoding.
 */

export interface TagChange {
  /** Names from the root compound to the value. Missing compounds are created. */
  readonly path: readonly string[];
  readonly value: number | string;
}

function textBytes(text: string, isLittle: boolean): Buffer {
  const bytes = Buffer.from(text);
  const length = Buffer.alloc(2);
  if (isLittle) length.writeUInt16LE(bytes.length);
  else length.writeUInt16BE(bytes.length);
  return Buffer.concat([length, bytes]);
}

/** The bytes of a value for a tag type, or undefined if the type does not match. */
function valueBytes(type: number, value: number | string, isLittle: boolean): Buffer | undefined {
  if (type === STRING) return textBytes(String(value), isLittle);
  const number = NUMBERS[type];
  if (!number || typeof value === 'string') return undefined;
  const view = new DataView(new ArrayBuffer(number.size));
  number.write(view, value, isLittle);
  return Buffer.from(view.buffer);
}

/** Creates a missing tag with its missing parent compounds. */
function newTag([name = '', ...inner]: readonly string[], value: number | string, isLittle: boolean): Buffer {
  // The game stores true and false as bytes.
  const type = typeof value === 'string' ? STRING : value === 0 || value === 1 ? BYTE : INT;
  const content =
    inner.length > 0
      ? [newTag(inner, value, isLittle), Buffer.from([END])]
      : [valueBytes(type, value, isLittle) ?? Buffer.alloc(0)];
  const head = [Buffer.from([inner.length > 0 ? COMPOUND : type]), textBytes(name, isLittle)];
  return Buffer.concat([...head, ...content]);
}

/**
 * Returns the document with the changed value, or the same object if the value is already set or has another type.
 */
function changeTag(bytes: Buffer, { path, value }: TagChange, isLittle: boolean): Buffer {
  const reader = new TagReader(bytes, isLittle);
  const replaced = (start: number, end: number, by: Buffer) =>
    Buffer.concat([bytes.subarray(0, start), by, bytes.subarray(end)]);
  let compound = reader.root;
  for (const [index, name] of path.entries()) {
    const tag = reader.find(compound, name);
    if (!tag) {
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

/** Applies all changes. Returns the same object without a change, and throws for a damaged document. */
export function changeTags(bytes: Buffer, changes: readonly TagChange[], isLittle: boolean): Buffer {
  const reader = new TagReader(bytes, isLittle);
  reader.endMarkOf(reader.root); // reads to the end to detect a damaged document
  return changes.reduce((document, change) => changeTag(document, change, isLittle), bytes);
}
