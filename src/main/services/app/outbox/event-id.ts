import { createHash } from 'node:crypto';

/** Must never change: the service recognises an event that is sent twice by its id, across all versions. */
const NAMESPACE = '31bdafe1-4fae-4a0d-aeed-39b5e97727a9';

/** A name-based UUID (version 5). */
export function uuidV5(name: string, namespace: string): string {
  const digest = createHash('sha1')
    .update(Buffer.from(namespace.replaceAll('-', ''), 'hex'))
    .update(name)
    .digest();
  digest.writeUInt8((digest.readUInt8(6) & 0x0f) | 0x50, 6);
  digest.writeUInt8((digest.readUInt8(8) & 0x3f) | 0x80, 8);
  return digest.toString('hex', 0, 16).replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}

/** Returns the same id each time for the same event of the same session, view or period. */
export const eventUuid = (event: string, entityId: string): string =>
  uuidV5(`${event}:${entityId}`, NAMESPACE);
