/*
 * Checks which message the user gets for an error response of the service, given its status, its
 * body and the wait from the header.
 */
import { expect, it } from 'vitest';
import { refusalOfService } from './pack-service';

// A wait of 0 in the body wins over the 5000 ms of the header, but counts as no wait when the
// storage is full. The code "toString" must not match an inherited property, so status 413
// decides.
it.each([
  ['Upload', 429, {}, 0, 'Upload rate limit reached — please wait 60 seconds and try again.'],
  [
    'Upload',
    429,
    { retryAfter: 0 },
    5000,
    'Upload rate limit reached — please wait 0 seconds and try again.',
  ],
  [
    'Upload',
    400,
    { error: 'QUOTA_EXCEEDED', retryAfter: 0 },
    0,
    'Storage capacity reached on the pack service.',
  ],
  [
    'Upload',
    400,
    { error: 'INVALID_ENTRY_PATH', message: 'a/../b' },
    0,
    'The archive contains invalid file paths (path traversal, backslashes, __MACOSX or invalid characters under assets/): a/../b',
  ],
  ['Part', 413, { error: 'toString' }, 0, 'The file is too large to upload (max 250 MiB).'],
  ['Part', 422, { message: 'No.' }, 0, 'Chunk upload failed: the archive was rejected as invalid. No.'],
  ['Delete', 500, 'no JSON', 0, 'Delete failed (HTTP 500).'],
] as const)(
  'explains the refused request "%s" with status %i and %j',
  (action, status, body, retryAfterMs, message) => {
    const text = typeof body === 'string' ? body : JSON.stringify(body);
    expect(refusalOfService(action, { status, body: text, retryAfterMs }).message).toBe(message);
  },
);
