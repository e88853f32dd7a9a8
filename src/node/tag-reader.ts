/** Tag types of the game's binary format (NBT) by their numbers in a file. */
export const END = 0;
export const BYTE = 1;
export const INT = 3;
export const STRING = 8;
const LIST = 9;
export const COMPOUND = 10;

type Write = (view: DataView, value: number, isLittle: boolean) => void;

/** Types of a single number: their size, and how to write them. */
export const NUMBERS: Readonly<Record<number, { readonly size: number; readonly write: Write }>> = {
  [BYTE]: { size: 1, write: (view, value) => view.setInt8(0, value) },
  2: { size: 2, write: (view, value, isLittle) => view.setInt16(0, value, isLittle) },
  [INT]: { size: 4, write: (view, value, isLittle) => view.setInt32(0, value, isLittle) },
  4: { size: 8, write: (view, value, isLittle) => view.setBigInt64(0, BigInt(Math.trunc(value)), isLittle) },
  5: { size: 4, write: (view, value, isLittle) => view.setFloat32(0, value, isLittle) },
  6: { size: 8, write: (view, value, isLittle) => view.setFloat64(0, value, isLittle) },
};
/** Types of number lists: the size of each number. */
const ARRAYS: Readonly<Record<number, number>> = { 7: 1, 11: 4, 12: 8 };

/** The game refuses deeper nesting. */
const DEEPEST = 512;
/**
 * Many times more than the largest mod packs need. The limit is necessary because a small compressed file can contain
 * any number of tags.
 */
const MOST_TAGS = 5_000_000;

interface Tag {
  readonly type: number;
  /** The offsets of the value's start and end. */
  readonly start: number;
  readonly end: number;
}

/**
 * Finds values in a document without building objects, because an untrusted document could fill the memory. Throws a
 * `RangeError` for damaged data.
 */
export class TagReader {
  #seen = 0;

  constructor(
    readonly bytes: Buffer,
    private readonly isLittle: boolean,
  ) {}

  /** The start of the outermost tag's value. */
  get root(): number {
    if (this.bytes.readUInt8(0) !== COMPOUND) throw new RangeError('There is no outermost compound');
    return 3 + this.#textLength(1);
  }

  /** `name` must be ASCII. */
  find(compound: number, name: string): Tag | undefined {
    for (let at = compound; this.bytes.readUInt8(at) !== END; ) {
      const type = this.bytes.readUInt8(at);
      const start = at + 3 + this.#textLength(at + 1);
      const end = this.#endOf(type, start, 1);
      if (this.bytes.toString('latin1', at + 3, start) === name) return { type, start, end };
      at = end;
    }
    return undefined;
  }

  /** The offset of a compound's end mark. */
  endMarkOf(compound: number, depth = 0): number {
    let at = compound;
    for (let type = this.bytes.readUInt8(at); type !== END; type = this.bytes.readUInt8(at)) {
      at = this.#endOf(type, at + 3 + this.#textLength(at + 1), depth + 1);
    }
    return at;
  }

  /** The start of a nested compound's value. */
  compoundIn(compound: number, name: string): number | undefined {
    const tag = this.find(compound, name);
    return tag?.type === COMPOUND ? tag.start : undefined;
  }

  /** An integer of up to four bytes. */
  numberIn(compound: number, name: string): number | undefined {
    const { type = END, start = 0 } = this.find(compound, name) ?? {};
    const size = type <= INT ? NUMBERS[type]?.size : undefined;
    if (!size) return undefined;
    return this.isLittle ? this.bytes.readIntLE(start, size) : this.bytes.readIntBE(start, size);
  }

  textIn(compound: number, name: string): string | undefined {
    const tag = this.find(compound, name);
    return tag?.type === STRING ? this.bytes.toString('utf8', tag.start + 2, tag.end) : undefined;
  }

  #textLength(at: number): number {
    return this.isLittle ? this.bytes.readUInt16LE(at) : this.bytes.readUInt16BE(at);
  }

  #count(at: number): number {
    return Math.max(0, this.isLittle ? this.bytes.readInt32LE(at) : this.bytes.readInt32BE(at));
  }

  #endOf(type: number, start: number, depth: number): number {
    if (++this.#seen > MOST_TAGS) throw new RangeError('It holds more tags than any game writes');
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
