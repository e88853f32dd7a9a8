import koffi, { type TypeObject } from 'koffi';
import { coCreateInstance, formatMessage } from './functions';

const FROM_SYSTEM = 0x1000;
const IGNORE_INSERTS = 0x200;
const IN_THIS_PROCESS = 1;

/** Throws when Windows reports a failure, in the words of Windows. */
export function check(result: number): void {
  if (result >= 0) return;
  const text = Buffer.alloc(1024);
  const length = formatMessage(FROM_SYSTEM | IGNORE_INSERTS, null, result, 0, text, text.length / 2, null);
  const code = `0x${(result >>> 0).toString(16)}`;
  throw new Error(text.toString('utf16le', 0, length * 2).trim() || `Windows reports ${code}`);
}

/** The bytes of an id such as "43826D1E-E718-42EE-BC55-A1E261C37BFE". */
export function guid(text: string): Buffer {
  const [first = '', second = '', third = '', ...rest] = text.split('-');
  return Buffer.concat([
    ...[first, second, third].map((part) => Buffer.from(part, 'hex').reverse()),
    Buffer.from(rest.join(''), 'hex'),
  ]);
}

/** Calls a function that returns an object as its last argument. */
export function objectFrom(call: (result: [bigint | null]) => number): bigint {
  const result: [bigint | null] = [null];
  check(call(result));
  if (result[0] === null) throw new Error('Windows returned no object');
  return result[0];
}

export const createObject = (type: string, kind: string): bigint =>
  objectFrom((result) => coCreateInstance(guid(type), null, IN_THIS_PROCESS, guid(kind), result));

type Type = string | TypeObject | ReturnType<typeof koffi.out>;

/** Returns a method of an interface by its place there, which also counts the inherited methods. */
export function methodOf(place: number, ...types: readonly Type[]) {
  const method = koffi.proto('int', ['void *', ...types]);
  return (object: bigint, ...args: readonly unknown[]): number => {
    const methods = koffi.decode(object, 'void *') as bigint;
    return koffi.call(
      koffi.decode(methods, place * koffi.sizeof('void *'), 'void *'),
      method,
      object,
      ...args,
    );
  };
}

const queryInterface = methodOf(0, 'void *', koffi.out('void **'));
export const release = methodOf(2);

export const viewAs = (object: bigint, kind: string): bigint =>
  objectFrom((result) => queryInterface(object, guid(kind), result));
