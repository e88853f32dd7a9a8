/*
 * Changes single values in a file of the game's own format (NBT) and leaves every other byte as the game or a mod has
 * written it. Libraries read such a file into objects and write it anew, which changes the order of some names and
 * spoils letters that the game writes in a way of its own.
 */

export interface TagChange {
  /** Names from the outermost compound down to the value. What is missing on the way is made. */
  readonly path: readonly string[];
  readonly value: number | string;
}

/** Types of tags, by the numbers that stand for them in the file. */
const END = 0;
const BYTE = 1;
const INT = 3;
const STRING = 8;
const LIST = 9;
const COMPOUND = 10;

type Write = (view: DataView, value: number, isLittle: boolean) => void;

/** Types that hold one number: how many bytes it takes, and how it is written. */
const NUMBERS: Readonly<Record<number, { readonly size: number; readonly write: Write }>> = {
  [BYTE]: { size: 1, write: (view, value) => view.setInt8(0, value) },
  2: { size: 2, write: (view, value, isLittle) => view.setInt16(0, value, isLittle) },
  [INT]: { size: 4, write: (view, value, isLittle) => view.setInt32(0, value, isLittle) },
  4: { size: 8, write: (view, value, isLittle) => view.setBigInt64(0, BigInt(Math.trunc(value)), isLittle) },
  5: { size: 4, write: (view, value, isLittle) => view.setFloat32(0, value, isLittle) },
  6: { size: 8, write: (view, value, isLittle) => view.setFloat64(0, value, isLittle) },
};
/** Types that hold many numbers, with the bytes that each takes. */
const ARRAYS: Readonly<Record<number, number>> = { 7: 1, 11: 4, 12: 8 };

/** The game itself refuses more. */
const DEEPEST = 512;

interface Tag {
  readonly type: number;
  readonly name: string;
  /** Where its value begins, and where it ends. */
  readonly start: number;
  readonly end: number;
}

/** Finds its way in a document. Fails with a `RangeError` where that is damaged. */
class TagReader {
  constructor(
    readonly bytes: Buffer,
    private readonly isLittle: boolean,
  ) {}

  /** Where the value of the outermost tag begins. */
  get root(): number {
    if (this.bytes.readUInt8(0) !== COMPOUND) throw new RangeError('There is no outermost compound');
    return 3 + this.#textLength(1);
  }

  *tagsIn(compound: number, depth = 0): Generator<Tag> {
    for (let at = compound; this.bytes.readUInt8(at) !== END; ) {
      const type = this.bytes.readUInt8(at);
      const start = at + 3 + this.#textLength(at + 1);
      const end = this.#endOf(type, start, depth + 1);
      // Names that are looked for have plain letters only.
      yield { type, name: this.bytes.toString('latin1', at + 3, start), start, end };
      at = end;
    }
  }

  find(compound: number, name: string): Tag | undefined {
    for (const tag of this.tagsIn(compound)) if (tag.name === name) return tag;
    return undefined;
  }

  /** Where the mark lies that ends a compound. */
  endMarkOf(compound: number, depth = 0): number {
    let at = compound;
    for (const { end } of this.tagsIn(compound, depth)) at = end;
    return at;
  }

  #textLength(at: number): number {
    return this.isLittle ? this.bytes.readUInt16LE(at) : this.bytes.readUInt16BE(at);
  }

  #count(at: number): number {
    return Math.max(0, this.isLittle ? this.bytes.readInt32LE(at) : this.bytes.readInt32BE(at));
  }

  #endOf(type: number, start: number, depth: number): number {
    const end = this.#plainEndOf(type, start) ?? this.#nestedEndOf(type, start, depth);
    if (end > this.bytes.length) throw new RangeError('It ends in the middle of a value');
    return end;
  }

  #plainEndOf(type: number, start: number): number | undefined {
    const size = NUMBERS[type]?.size;
    if (size) return start + size;
    const itemSize = ARRAYS[type];
    if (itemSize) return start + 4 + itemSize * this.#count(start);
    return type === STRING ? start + 2 + this.#textLength(start) : undefined;
  }

  #nestedEndOf(type: number, start: number, depth: number): number {
    if (depth > DEEPEST || (type !== COMPOUND && type !== LIST)) {
      throw new RangeError(`There is no tag of the type ${type} there`);
    }
    if (type === COMPOUND) return this.endMarkOf(start, depth) + 1;
    const itemType = this.bytes.readUInt8(start);
    const count = this.#count(start + 1);
    const items = start + 5;
    const size = NUMBERS[itemType]?.size;
    if (size || count === 0) return items + count * (size ?? 0);
    let end = items;
    for (let item = 0; item < count; item++) end = this.#endOf(itemType, end, depth + 1);
    return end;
  }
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

/** Makes all the changes. The very same document comes back when there is nothing to change; a damaged one fails. */
export function changeTags(bytes: Buffer, changes: readonly TagChange[], isLittle: boolean): Buffer {
  const reader = new TagReader(bytes, isLittle);
  reader.endMarkOf(reader.root); // to the end, so that no damaged document is written anew
  return changes.reduce((document, change) => changeTag(document, change, isLittle), bytes);
}
