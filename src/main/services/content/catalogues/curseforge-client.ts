/*
 * Sends requests for CurseForge data to the product's web API and reduces the answers to plain
 * rows. Searches and file lists call `askCurseForge` directly, while lookups by id go through
 * `recordsOf`, which splits them into batches. Errors leave here with the name of the service
 * attached.
 */
import { FailureError, withServiceName } from '#node/failure';
import { HttpError, requestJson } from '#node/http';
import { reliableRetry } from '#node/retry';
import { services } from '#node/services';
import type { CfFileRecord, CfProjectRow } from '#shared/types/contract/content/curseforge';

type Query = Readonly<Record<string, string | number | undefined>>;

interface Ask {
  readonly query?: Query;
  readonly body?: object;
  readonly timeoutMs: number;
}

/** A CurseForge response through the product's web API. All fields are optional. */
interface CfAnswer {
  readonly data?: unknown;
  readonly pagination?: {
    readonly totalCount?: number;
    readonly index?: number;
    readonly pageSize?: number;
  };
}

/**
 * A 404 would be the same on the next try, but a 429, a 500 or a lost connection may pass.
 */
const isFinal = (error: unknown) =>
  error instanceof HttpError && error.status >= 400 && error.status < 500 && error.status !== 429;

/** Sends a request through the product's web API, which has the access key for CurseForge. */
export async function askCurseForge(path: string, { query = {}, body, timeoutMs }: Ask): Promise<CfAnswer> {
  const { webApi } = services();
  if (webApi === '') throw new FailureError('curseForgeNotSetUp');
  const url = new URL(`${webApi}/api/curseforge/${path}`);
  for (const [name, value] of Object.entries(query)) {
    // Without this check an undefined value would be sent as the text "undefined".
    if (value !== undefined) url.searchParams.set(name, String(value));
  }
  const ask = () =>
    requestJson(url.href, { method: body ? 'POST' : 'GET', body, timeoutMs, isRepeatable: true });
  // Two retries allow up to three requests, so a call can take much longer than `timeoutMs`.
  const answer = await reliableRetry(ask, {
    maxRetries: 2,
    shouldRetry: (error) => !isFinal(error),
  }).catch((error) => {
    throw withServiceName('CurseForge', error);
  });
  return (answer ?? {}) as CfAnswer;
}

/**
 * An answer without a list counts as empty. The type of the rows is not checked.
 */
export const rowsOf = <Row>({ data }: CfAnswer): readonly Row[] =>
  Array.isArray(data) ? (data as Row[]) : [];

export const CF_SEARCH_API_MAX_PAGE_SIZE = 50;

const isId = (id: unknown): id is number => Number.isSafeInteger(id) && Number(id) > 0;

/** Fetches records by id in batches. Deleted records are missing in the result. */
async function recordsOf<Row>(path: string, field: string, ids: readonly number[], timeoutMs: number) {
  // Ids such as NaN or 0 are dropped and duplicates are sent once. If no id is left, no request is
  // made.
  const uniqueIds = [...new Set(ids.filter(isId))];
  const rows: Row[] = [];
  // 120 ids become batches of 50, 50 and 20, one after the other. If one batch fails, the whole
  // call fails.
  for (let at = 0; at < uniqueIds.length; at += CF_SEARCH_API_MAX_PAGE_SIZE) {
    const body = { [field]: uniqueIds.slice(at, at + CF_SEARCH_API_MAX_PAGE_SIZE) };
    rows.push(...rowsOf<Row>(await askCurseForge(path, { body, timeoutMs })));
  }
  return rows;
}

export const fetchCfFileRecords = (ids: readonly number[]): Promise<readonly CfFileRecord[]> =>
  recordsOf<CfFileRecord>('batch-files', 'fileIds', ids, 15_000);

export const fetchCfProjects = (ids: readonly number[]): Promise<readonly CfProjectRow[]> =>
  recordsOf<CfProjectRow>('mods', 'modIds', ids, 10_000);
