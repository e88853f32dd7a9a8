/*
 * Keeps one list in memory of the hidden and flagged projects of both catalogues, read from the
 * backend and used to filter rows of search results. A caller who finds the list 60 seconds old or
 * older starts a read, or joins a running one, and waits three seconds at most. It then gets
 * whatever list is in memory. A read replaces the list as a whole, so a failed read leaves the
 * previous one in use.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { messageOf } from '#node/errors';
import { SingleFlight } from '#node/single-flight';
import type { ContentSource } from '#shared/types/content';
import type { FlagFields } from '#shared/types/contract/content/modrinth';
import { backendClient, withSupabaseRetry } from '../../online/backend';

interface BlockedProjects {
  /** Projects that are never shown. */
  readonly hidden: readonly string[];
  /** Projects that are shown with a warning. */
  readonly flagged: readonly string[];
}

type ModSearchBlocklist = Readonly<Record<ContentSource, BlockedProjects>>;

/** The maximum number of rows in a response of the backend. */
const PAGE = 1000;

interface Row {
  readonly source: unknown;
  readonly external_project_id: unknown;
  readonly is_hidden: unknown;
}

async function fetchFromSupabase(): Promise<ModSearchBlocklist> {
  const backend = await backendClient();
  const rows: Row[] = [];
  // Goes on only while the pages are full: after 1000 rows `from` becomes 1000 and equals the row
  // count, while a page of 300 ends the loop. Without a backend client no request is made.
  for (let from = 0; backend && rows.length === from; from += PAGE) {
    const { data } = await withSupabaseRetry(() =>
      backend
        .from('mod_search_blocklist')
        .select('source, external_project_id, is_hidden')
        .order('external_project_id')
        .range(from, from + PAGE - 1),
    );
    rows.push(...((data ?? []) as readonly Row[]));
    if (rows.length < from + PAGE) break;
  }
  // A row with the source "Modrinth", the id " Pebble03 " and `is_hidden` true adds "Pebble03" to
  // the hidden ids of Modrinth. Any other value of `is_hidden`, such as null, means flagged.
  const idsOf = (source: ContentSource, isHidden: boolean) =>
    rows
      .filter((row) => String(row.source).toLowerCase() === source && (row.is_hidden === true) === isHidden)
      .map((row) => String(row.external_project_id ?? '').trim())
      .filter((id) => id !== '');
  const blockedOn = (source: ContentSource) => ({
    hidden: idsOf(source, true),
    flagged: idsOf(source, false),
  });
  return { modrinth: blockedOn('modrinth'), curseforge: blockedOn('curseforge') };
}

const NONE: BlockedProjects = { hidden: [], flagged: [] };
const MAX_AGE_MS = 60_000;
/** The longest time that a search waits for the list. */
const MAX_WAIT_MS = 3000;

const reading = new SingleFlight<'list', void>();
let blocklist: ModSearchBlocklist = { modrinth: NONE, curseforge: NONE };
/**
 * Makes the list count as too old on the first call.
 */
let readAt = Number.NEGATIVE_INFINITY;

async function read(): Promise<void> {
  try {
    blocklist = await fetchFromSupabase();
  } catch (error) {
    console.warn('[Catalogues] The blocklist could not be loaded:', messageOf(error));
  }
  // Also set after a failure, so that an unreachable backend does not delay each search, but at
  // most one per minute or so.
  readAt = Date.now();
}

/** The blocked and flagged projects. Uses the last known list while the backend is unreachable. */
export async function getModSearchBlocklist(): Promise<ModSearchBlocklist> {
  if (Date.now() - readAt >= MAX_AGE_MS) {
    const timeout = new AbortController();
    const waited = sleep(MAX_WAIT_MS, undefined, { signal: timeout.signal }).catch(() => {});
    // Losing the race does not cancel the read, so a late answer still serves later searches.
    await Promise.race([reading.run('list', read), waited]);
    timeout.abort();
  }
  return blocklist;
}

/** Removes hidden projects and marks flagged ones. */
export const withoutBlocked = <Row extends FlagFields>(
  rows: readonly Row[],
  { hidden, flagged }: BlockedProjects,
  idOf: (row: Row) => string,
  kind: string,
): Row[] =>
  rows
    .filter((row) => !hidden.includes(idOf(row)))
    .map((row) =>
      flagged.includes(idOf(row))
        ? { ...row, vezorivarive_is_flagged: true, vezorivarive_flagged_kind: kind }
        : row,
    );
