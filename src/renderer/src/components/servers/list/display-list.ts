/*
 * Filters and sorts the servers by calculation alone, from the list, the activities and the user's
 * view, without reading a store. `displayList` does the work, and the filter panel and its button
 * use the same helpers for ranges and statuses, so slider, badge and list agree. A filter that
 * would exclude nothing is not applied at all, which matters for servers without a version. The
 * helpers for ranges expect the versions sorted with the oldest first.
 */
import type { ServerRecord, ServerStatus } from '#shared/types/server-record';
import { compareVersions, extractUniqueServerVersions } from '../../../lib/versions';
import type { ServerListSort, StatusFilter, VersionRange } from '../../../stores/useServerListUIStore';

/** Changing values that affect the order and the filters. */
export interface ServerActivity {
  readonly status: ServerStatus;
  /**
   * A greater number is later. 0 is used if nothing is known.
   */
  readonly lastActive: number;
}

/** The user's filters and order. */
export interface ListView {
  readonly searchQuery: string;
  readonly statusFilters: readonly StatusFilter[];
  /**
   * An end that is `undefined` leaves its side open.
   */
  readonly versionRange: VersionRange;
  readonly sortBy: ServerListSort;
  /**
   * When sorting by status, the order of these ids decides just between servers with equal status
   * and activity.
   */
  readonly pinnedServerIds: readonly string[];
}

/**
 * Four statuses share three filters, so a stopping server is found under `starting`.
 */
const FILTER_OF: Readonly<Record<ServerStatus, StatusFilter>> = {
  online: 'online',
  starting: 'starting',
  stopping: 'starting',
  offline: 'offline',
};
/**
 * Smaller ranks come first. Unlike the filter, the order keeps starting and stopping servers
 * apart.
 */
const RANK_OF: Readonly<Record<ServerStatus, number>> = { online: 0, starting: 1, stopping: 2, offline: 3 };

/**
 * `numeric` puts 'server 2' before 'Server 10'. With the sensitivity `base`, 'Ánimo' and 'animo'
 * are equal, so they keep their given order.
 */
const names = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });

/**
 * An empty string means no version, which includes one made of blanks.
 */
const versionOf = (server: ServerRecord): string => server.version?.trim() ?? '';

/** The places of the range in the list of all versions. Without a version in the range, the nearest one is taken. */
export function shownRange(
  { from, to }: VersionRange,
  versions: readonly string[],
): readonly [number, number] {
  const last = Math.max(0, versions.length - 1);
  // The start is the first version not older than `from`, the end the last one not newer than
  // `to`. With 1.19, 1.20 and 1.21, a range from 1.20 to 1.20.4 gives 1 and 1.
  const first = from === undefined ? 0 : versions.findIndex((version) => compareVersions(version, from) >= 0);
  const low = first < 0 ? last : first;
  const high =
    to === undefined ? last : versions.findLastIndex((version) => compareVersions(version, to) <= 0);
  // Keeps the end from lying before the start. For 1.20.1 to 1.20.4 in that list, `low` is 2 and
  // `high` is 1, so both become 2 and 1.21 is shown. An empty list gives 0 and 0, which are no
  // valid places, so callers have to check the length.
  return [low, Math.max(low, high)];
}

/**
 * Asks whether the range excludes a version, not whether one is set: a start of 1.7 with 1.8.9 as
 * the oldest version gives place 0 and filters nothing.
 */
export function filtersVersions(range: VersionRange, versions: readonly string[]): boolean {
  const [low, high] = shownRange(range, versions);
  return versions.length > 1 && (low > 0 || high < versions.length - 1);
}

/** Selecting all statuses filters nothing, like selecting none. */
export const filtersStatuses = (statusFilters: readonly StatusFilter[]): boolean =>
  statusFilters.length === 1 || statusFilters.length === 2;

const createdAt = (server: ServerRecord): number => {
  const time = Date.parse(server.createdAt ?? '');
  // An invalid date is `NaN`, which cannot be ordered. The `lastActive` of the record replaces it,
  // not the one in the activities.
  return Number.isNaN(time) ? (server.lastActive ?? 0) : time;
};

type Compare = (a: ServerRecord, b: ServerRecord) => number;

/** The filtered servers in their order. Equal ones keep the order of the given list. */
export function displayList(
  servers: readonly ServerRecord[],
  activities: ReadonlyMap<string, ServerActivity>,
  view: ListView,
): readonly ServerRecord[] {
  const activityOf = ({ id }: ServerRecord): ServerActivity =>
    activities.get(id) ?? { status: 'offline', lastActive: 0 };
  const versions = extractUniqueServerVersions(servers);
  const range = shownRange(view.versionRange, versions);
  // Both are `undefined` if no server has a version. They are used just in the version test, which
  // is added for two or more versions.
  const [oldest, newest] = [versions[range[0]], versions[range[1]]];
  // Not trimmed, so a blank at the end has to occur in the name as well.
  const query = view.searchQuery.toLowerCase();

  // Holds a test for each active filter. A server must pass all of them, and without tests every
  // server is shown.
  const tests: ((server: ServerRecord) => boolean)[] = [];
  if (query) tests.push(({ name }) => name.toLowerCase().includes(query));
  if (filtersStatuses(view.statusFilters)) {
    tests.push((server) => view.statusFilters.includes(FILTER_OF[activityOf(server).status]));
  }
  if (filtersVersions(view.versionRange, versions)) {
    // A server without a version is in no range. It is still shown when the range covers all
    // versions, because this test is then not added.
    tests.push((server) => {
      const version = versionOf(server);
      return version !== '' && compareVersions(version, oldest) >= 0 && compareVersions(version, newest) <= 0;
    });
  }

  const byActivity: Compare = (a, b) => activityOf(b).lastActive - activityOf(a).lastActive;
  const byStatus: Compare = (a, b) =>
    RANK_OF[activityOf(a).status] - RANK_OF[activityOf(b).status] || byActivity(a, b);
  const orders: Readonly<Record<ServerListSort, Compare>> = {
    default: () => 0, // the order of the host's list
    status: byStatus,
    'name-asc': (a, b) => names.compare(a.name, b.name),
    'name-desc': (a, b) => names.compare(b.name, a.name),
    'last-active': byActivity,
    'least-active': (a, b) => byActivity(b, a),
    'newest-first': (a, b) => createdAt(b) - createdAt(a),
    'oldest-first': (a, b) => createdAt(a) - createdAt(b),
  };
  // The first pin has the place 0, which is falsy, so the comparisons below test for `undefined`.
  const pin = new Map(view.pinnedServerIds.map((id, place) => [id, place]));
  const order = orders[view.sortBy];
  // Under the default order too, pinned servers are sorted by status.
  const isByStatus = view.sortBy === 'status' || view.sortBy === 'default';

  // `filter` makes a new array, so sorting does not change the given one. The sort is stable,
  // which lets a comparison of 0 keep the host's order.
  return servers
    .filter((server) => tests.every((passes) => passes(server)))
    .sort((a, b) => {
      const [pinA, pinB] = [pin.get(a.id), pin.get(b.id)];
      // Pinned servers come before the others, which follow the chosen order among themselves.
      // With 'animo', 'Server 10' and 'Zeta' pinned under the default order, the online 'Zeta' is
      // first although it was pinned last.
      if (pinA === undefined && pinB === undefined) return order(a, b);
      if (pinA === undefined) return 1;
      if (pinB === undefined) return -1;
      return isByStatus ? byStatus(a, b) || pinA - pinB : order(a, b);
    });
}
