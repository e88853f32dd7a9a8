/*
 * Serves three fixed file names, each with a small JSON text made from the name and
 * `current.release`. The entity tag is a digest of that text, so a changed release gives each file
 * a new tag, and a client that sends its old tag gets the body instead of a 304.
 */
import { createHash } from 'node:crypto';
import { StandIn } from '../stand-in';

const FILES = [
  'vezorivariveitems-bedrock.zip',
  'vezorivariveitems-geyser-mappings.json',
  'vezorivariveitems-geyser-block-mappings.json',
];

/** The product's download service for Bedrock players' content. Each release changes every file. */
export function contentDelivery() {
  const current = { release: '1.4.0' };
  const standIn = new StandIn(
    'content-delivery',
    {
      'GET /:file': ({ headers }, { file = '' }) => {
        if (!FILES.includes(file)) return { status: 404 };
        const body = JSON.stringify({ file, release: current.release });
        const etag = `"${createHash('md5').update(body).digest('hex')}"`;
        // The date is the same for all releases, so only the tag reveals a change.
        const caching = { etag, 'last-modified': 'Thu, 01 Jan 2026 12:00:00 GMT' };
        if (headers['if-none-match'] === etag) return { status: 304, headers: caching };
        return { body, headers: caching };
      },
    },
    (url) => ({ contentDelivery: url }),
  );
  return Object.assign(standIn, { current });
}
