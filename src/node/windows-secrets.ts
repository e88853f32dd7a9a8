/*
 * Reads, writes and deletes generic credentials by calling the system library `advapi32.dll`
 * directly. Every result goes through `check`, which separates a missing secret from a real
 * failure. Secrets cross this boundary as raw bytes, so their encoding is up to the caller.
 */
import koffi from 'koffi';

const GENERIC = 1;
/** For this user on this computer. */
const LOCAL_MACHINE = 2;
const NOT_FOUND = 1168;

/**
 * The order and types of the fields must match the CREDENTIALW structure of Windows, because they
 * determine the memory layout. The names are free.
 */
const credential = koffi.struct({
  flags: 'uint',
  type: 'uint',
  target: 'str16',
  comment: 'str16',
  lastWritten: 'uint64',
  size: 'uint',
  secret: 'void *',
  persistence: 'uint',
  attributeCount: 'uint',
  attributes: 'void *',
  alias: 'str16',
  user: 'str16',
});
/**
 * Loaded on import, so importing this module fails on other systems.
 */
const advapi32 = koffi.load('advapi32.dll');
const functions = {
  read: advapi32.func('CredReadW', 'int', ['str16', 'uint', 'uint', koffi.out('void **')]),
  write: advapi32.func('CredWriteW', 'int', [koffi.pointer(credential), 'uint']),
  remove: advapi32.func('CredDeleteW', 'int', ['str16', 'uint', 'uint']),
  free: advapi32.func('CredFree', 'void', ['void *']),
};
const getLastError = koffi.load('kernel32.dll').func('GetLastError', 'uint', []);

/** Returns false when the store has no such secret. */
function check(result: number): boolean {
  if (result) return true;
  // Another Windows call could overwrite the error code, so it is fetched right after the failed
  // one.
  const error: number = getLastError();
  if (error === NOT_FOUND) return false;
  throw new Error(`The password store of Windows reports error ${error}`);
}

export function readSecret(target: string): Buffer | undefined {
  // Windows allocates the credential and puts its address into this single element.
  const pointer: [bigint | null] = [null];
  if (!check(functions.read(target, GENERIC, 0, pointer))) return undefined;
  const { secret, size } = koffi.decode(pointer[0], credential);
  // The bytes must be copied before `CredFree` releases their memory. An empty secret gives an
  // empty buffer, whereas `undefined` means that there is none.
  const content = size > 0 ? Buffer.from(koffi.decode(secret, 'uint8', size)) : Buffer.alloc(0);
  functions.free(pointer[0]);
  return content;
}

/**
 * A credential with the same target is replaced.
 */
export function writeSecret(target: string, user: string, secret: Buffer): void {
  const details = { type: GENERIC, target, user, secret, size: secret.length, persistence: LOCAL_MACHINE };
  check(functions.write(details, 0));
}

export const removeSecret = (target: string): boolean => check(functions.remove(target, GENERIC, 0));
