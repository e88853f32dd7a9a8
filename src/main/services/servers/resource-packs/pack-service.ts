import { FailureError } from '#node/failure';
import { HttpError, type RequestOptions, requestText } from '#node/http';
import { services } from '#node/services';

/*
 * The client for the service that hosts resource packs. Archives are uploaded in parts, and deleting a pack requires
 * its token.
 */

/** The refused operation. */
type Action = 'Upload' | 'Part' | 'Delete';

/** The slowest supported connection, which determines the time limit of a part. */
const SLOWEST_BYTES_PER_MS = 32;
const PART_MS = 30_000;
/** The service checks the whole archive during this request. */
const COMPLETION_MS = 5 * 60_000;

type Fields = Readonly<Record<string, unknown>>;

function fieldsOf(text: string): Fields {
  try {
    const read: unknown = JSON.parse(text);
    return typeof read === 'object' && read !== null ? (read as Fields) : {};
  } catch {
    return {};
  }
}

function storageFull(seconds: number | undefined): FailureError {
  if (!seconds) return new FailureError('resourcePackStorageFull');
  return new FailureError('resourcePackStorageFullFor', { minutes: Math.max(1, Math.ceil(seconds / 60)) });
}

const rateLimited = (seconds = 60) => new FailureError('resourcePackRateLimited', { seconds });

/** The failures by error code of the service. */
const REFUSALS: Readonly<Record<string, (seconds: number | undefined, message: string) => FailureError>> = {
  QUOTA_EXCEEDED: storageFull,
  RATE_LIMIT_EXCEEDED: rateLimited,
  FORBIDDEN_CONTENT: () => new FailureError('resourcePackForbidden'),
  ZIP64_NOT_SUPPORTED: () => new FailureError('resourcePackRefusedZip64'),
  MISSING_PACK_MCMETA: () => new FailureError('resourcePackRefusedWithoutMcmeta'),
  INVALID_ZIP: () => new FailureError('resourcePackRefusedDamaged'),
  // The service unpacks only pack.mcmeta, and sends this code if that file is larger than 1 MB.
  ZIP_BOMB_DETECTED: () => new FailureError('resourcePackRefusedMcmeta'),
  INVALID_ENTRY_PATH: (_seconds, detail) =>
    detail
      ? new FailureError('resourcePackRefusedEntry', { detail })
      : new FailureError('resourcePackRefusedEntries'),
};
const REFUSALS_BY_STATUS: Readonly<Record<number, keyof typeof REFUSALS>> = {
  429: 'RATE_LIMIT_EXCEEDED',
  507: 'QUOTA_EXCEEDED',
};

/** Converts an error response of the service to a failure for the user. */
export function refusalOfService(
  action: Action,
  { status, body, retryAfterMs }: Pick<HttpError, 'status' | 'body' | 'retryAfterMs'>,
): FailureError {
  const { error, message, retryAfter } = fieldsOf(body);
  const asked = retryAfterMs ? Math.ceil(retryAfterMs / 1000) : undefined;
  const seconds = typeof retryAfter === 'number' ? retryAfter : asked;
  const serviceMessage = typeof message === 'string' ? message : '';
  const refusalCode = [error, REFUSALS_BY_STATUS[status]].find(
    (code) => typeof code === 'string' && Object.hasOwn(REFUSALS, code),
  );
  const refusal = REFUSALS[String(refusalCode)];
  if (refusal) return refusal(seconds, serviceMessage);
  if (status === 413) return new FailureError('resourcePackRefusedSize');
  if (status === 403) return new FailureError('resourcePackBlocked');
  const detail = serviceMessage && ` ${serviceMessage}`;
  return status === 422
    ? new FailureError(`resourcePack${action}Rejected`, { detail })
    : new FailureError(`resourcePack${action}Failed`, { status, detail });
}

function addressOf(path: string): string {
  const { resourcePacks } = services();
  if (!resourcePacks) throw new FailureError('resourcePackServiceNotSetUp');
  return resourcePacks.replace(/\/$/, '') + path;
}

async function ask(action: Action, path: string, options: RequestOptions): Promise<Fields> {
  try {
    return fieldsOf(await requestText(addressOf(path), options));
  } catch (error) {
    throw error instanceof HttpError ? refusalOfService(action, error) : error;
  }
}

const uploadPath = (uploadId: string) => `/v1/uploads/${encodeURIComponent(uploadId)}`;
const packPath = (packId: string) => `/v1/packs/${encodeURIComponent(packId)}`;

export async function openUpload(filename: string, size: number): Promise<string> {
  const { uploadId } = await ask('Upload', '/v1/uploads', { method: 'POST', body: { filename, size } });
  if (typeof uploadId !== 'string') throw new FailureError('resourcePackSessionInvalid');
  return uploadId;
}

export interface SentPart {
  readonly partNumber: number;
  readonly etag: string;
}

export async function sendPart(
  uploadId: string,
  partNumber: number,
  body: Buffer,
  signal: AbortSignal,
): Promise<SentPart> {
  const { etag } = await ask('Part', `${uploadPath(uploadId)}/parts/${partNumber}`, {
    method: 'PUT',
    headers: { 'content-type': 'application/octet-stream' },
    body,
    signal,
    timeoutMs: PART_MS + body.length / SLOWEST_BYTES_PER_MS,
  });
  if (typeof etag !== 'string') throw new FailureError('resourcePackPartInvalid');
  return { partNumber, etag };
}

/** Combines the uploaded parts to a pack. `hostedPackIn` reads the response. */
export const completeUpload = (uploadId: string, parts: readonly SentPart[]): Promise<Fields> =>
  ask('Upload', `${uploadPath(uploadId)}/complete`, {
    method: 'POST',
    body: { parts },
    timeoutMs: COMPLETION_MS,
  });

export interface HostedPack {
  readonly id: string;
  readonly url: string;
  readonly sha1: string;
  readonly size?: number;
  readonly deleteToken: string;
}

/** Checks the response strictly, because its address is sent to every player. */
export function hostedPackIn({ id, url, sha1, size, deleteToken }: Fields): HostedPack {
  const isWhole =
    typeof id === 'string' &&
    typeof url === 'string' &&
    typeof deleteToken === 'string' &&
    typeof sha1 === 'string' &&
    /^[\da-f]{40}$/.test(sha1);
  if (!isWhole) throw new FailureError('resourcePackAnswerInvalid');
  return { id, url, sha1, deleteToken, ...(typeof size === 'number' && { size }) };
}

/** Ignores errors, because the service later deletes unfinished uploads itself. */
export async function abortUpload(uploadId: string): Promise<void> {
  await requestText(addressOf(`${uploadPath(uploadId)}/abort`), { method: 'POST' }).catch(() => {});
}

/** The state of a hosted pack; "removed" means by the operators of the service. Undefined if unknown. */
export async function packStatus(packId: string): Promise<'active' | 'expired' | 'removed' | undefined> {
  try {
    const { status } = fieldsOf(await requestText(addressOf(`${packPath(packId)}/status`)));
    if (status === 'active' || status === 'expired') return status;
    console.warn(`[resourcePack] Unknown pack status ${JSON.stringify(status ?? '')} for ${packId}`);
  } catch (error) {
    if (!(error instanceof HttpError)) return undefined; // service unreachable
    if (error.status === 451) return 'removed';
    console.warn(`[resourcePack] Unexpected status response (HTTP ${error.status}) for ${packId}`);
  }
  return undefined;
}

/** Deletes a hosted pack. A missing one counts as deleted. */
export async function deletePack(packId: string, token: string): Promise<void> {
  const address = addressOf(packPath(packId));
  try {
    await requestText(address, {
      method: 'DELETE',
      // The service requires both headers.
      headers: { authorization: `Bearer ${token}`, 'x-delete-token': token },
      checkUrl: ({ origin }) => {
        if (origin !== new URL(address).origin) throw new Error(`The token is not for ${origin}`);
      },
    });
  } catch (error) {
    if (!(error instanceof HttpError)) throw error;
    if (error.status !== 404 && error.status !== 410) throw refusalOfService('Delete', error);
  }
}
