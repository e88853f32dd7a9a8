import { createHash } from 'node:crypto';
import { StandIn } from '../stand-in';

interface HostedPack {
  readonly archive: Buffer;
  readonly token: string;
  /**
   * Writable because no route changes it; that is left to the holder of `packs`.
   */
  status: 'active' | 'expired' | 'removed';
}

const digestOf = (bytes: Uint8Array, algorithm = 'sha1') => createHash(algorithm).update(bytes).digest('hex');

/**
 * The product's hosting service for resource packs. It accepts archives in parts and offers them to players. Tests
 * can let the packs expire or remove them by id.
 */
export function resourcePacks() {
  const uploads = new Map<string, Map<number, Buffer>>();
  const packs = new Map<string, HostedPack>();
  // Counts up and is not lowered by a deletion, so a new pack does not get the id of a deleted
  // one.
  let hosted = 0;
  const standIn = new StandIn(
    'resource packs',
    {
      'POST /v1/uploads': () => {
        const uploadId = `upload ${uploads.size + 1}`;
        uploads.set(uploadId, new Map());
        return { json: { uploadId } };
      },
      'PUT /v1/uploads/:upload/parts/:number': ({ body }, { upload = '', number }) => {
        const parts = uploads.get(upload);
        if (!parts) return { status: 404, json: { error: 'NOT_FOUND' } };
        // A part sent again under its number replaces the earlier one, so a client may retry.
        parts.set(Number(number), body);
        return { json: { etag: digestOf(body, 'md5') } };
      },
      'POST /v1/uploads/:upload/complete': ({ body }, { upload = '' }) => {
        const sent = uploads.get(upload);
        const { parts }: { parts: { partNumber: number; etag: string }[] } = JSON.parse(body.toString());
        // The hashes are computed anew from the stored bytes, so the check fails for a part that
        // was replaced by other content after the client got its etag.
        const isWhole = parts.every(
          ({ partNumber, etag }) => digestOf(sent?.get(partNumber) ?? Buffer.alloc(0), 'md5') === etag,
        );
        if (!sent || !isWhole)
          return { status: 422, json: { error: 'INVALID_PARTS', message: 'Parts differ.' } };
        // The client's list decides the order of the bytes, not the order in which the parts
        // arrived.
        const archive = Buffer.concat(parts.map(({ partNumber }) => sent.get(partNumber) as Buffer));
        const id = digestOf(Buffer.from(`pack ${++hosted}`), 'md5').toUpperCase();
        packs.set(id, { archive, token: `token of ${id}`, status: 'active' });
        const url = `${standIn.url}/packs/${id}.zip`;
        return {
          json: { id, url, sha1: digestOf(archive), size: archive.length, deleteToken: `token of ${id}` },
        };
      },
      'POST /v1/uploads/:upload/abort': (_request, { upload = '' }) => {
        uploads.delete(upload);
        return { status: 204 };
      },
      'GET /v1/packs/:id/status': (_request, { id = '' }) => {
        // An unknown id gets 404 and a removed pack 451, while an expired one still gets a normal
        // answer with its status.
        const status = packs.get(id)?.status;
        if (!status) return { status: 404 };
        return status === 'removed' ? { status: 451 } : { json: { status } };
      },
      'DELETE /v1/packs/:id': ({ headers }, { id = '' }) => {
        const pack = packs.get(id);
        if (!pack) return { status: 404 };
        // Both headers must carry the token, the first one after "Bearer ".
        const isAllowed =
          headers.authorization === `Bearer ${pack.token}` && headers['x-delete-token'] === pack.token;
        if (!isAllowed) return { status: 401, json: { message: 'Whose pack is this?' } };
        packs.delete(id);
        return { status: 204 };
      },
      'GET /packs/:file': (_request, { file = '' }) => {
        const archive = packs.get(file.replace(/\.zip$/, ''))?.archive;
        return archive ? { body: archive } : { status: 404 };
      },
    },
    (url) => ({ resourcePacks: url }),
  );
  return Object.assign(standIn, { packs });
}
