/*
 * Tests how `SearchResults` merges real `ResultStream` objects, with fake catalogues in place of
 * requests. Each catalogue hands out its download counts in batches after a delay, and a project's
 * name joins the catalogue's name with its count, so that an expected page reads like 'a9 b8 a7'.
 * Time is simulated, so a page resolves only when a test moves the timers on.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { FoundProject } from './found-project';
import { ResultStream } from './result-stream';
import { SearchResults } from './search-results';

// Both the catalogues' delays and the wait limit in `SearchResults` use setTimeout, so the clock
// must be fake before any page is requested.
beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const found = (name: string, downloads: number): FoundProject => ({
  project: {
    source: 'modrinth',
    id: name,
    slug: name,
    name,
    summary: '',
    downloads,
    gameVersions: [],
    loaders: [],
    isFlagged: false,
  },
  categories: [],
  pictures: [],
  links: [],
});

/** A catalogue with one project for each download count, which returns this many results at once. */
function catalogue(
  name: string,
  downloads: readonly number[],
  { batch = 2, delayMs = 0, isShort = false } = {},
) {
  // Shared by successive calls of `read`, so that each one continues where the last stopped.
  let rest = downloads;
  const read = vi.fn(async () => {
    await new Promise((resolve) => setTimeout(resolve, delayMs));
    const now = rest.slice(0, batch);
    rest = rest.slice(batch);
    return { found: now.map((count) => found(`${name}${count}`, count)), remaining: rest.length };
  });
  // `read` is returned as well, so that tests can count the requests or make one fail.
  return { read, stream: new ResultStream(read, isShort) };
}

/**
 * Requests the page first and then runs the timers. Awaiting the page before that would never
 * finish, since nothing else moves the fake clock.
 */
async function namesOf(results: SearchResults, page: number): Promise<string> {
  const names = results.page(page).then((all) => all.map(({ project }) => project.name).join(' '));
  await vi.runAllTimersAsync();
  return names;
}

it('merges the results of two catalogues, and reads only as many as are shown', async () => {
  const [a, b] = [catalogue('a', [9, 7, 5, 3, 1]), catalogue('b', [8, 2])];
  const results = new SearchResults([a.stream, b.stream], 3);
  expect(await namesOf(results, 1)).toBe('a9 b8 a7');
  // One batch each is enough: 9 and 7 from a, 8 and 2 from b. The page is full once a7 is taken,
  // so a's second batch is not requested.
  expect([a.read.mock.calls.length, b.read.mock.calls.length]).toEqual([1, 1]);
  // Three results are merged, b2 is ready and a announces three more: 7 results at 3 per page make
  // 3 pages.
  expect(results.pageCount).toBe(3);
  // Page 3 is requested before page 2, which shows that skipped results are merged too and keep
  // their places.
  expect(await namesOf(results, 3)).toBe('a1');
  expect(await namesOf(results, 2)).toBe('a5 a3 b2');
});

it('a slow catalogue neither delays the other one nor moves displayed results', async () => {
  const results = new SearchResults(
    [catalogue('a', [5, 4, 3]).stream, catalogue('b', [9, 8], { delayMs: 20_000 }).stream],
    2,
  );
  const first = results.page(1);
  // Passes the limit of 1500 ms but not the 20 seconds of catalogue b, so page 1 is filled from a
  // alone.
  await vi.advanceTimersByTimeAsync(2000);
  expect((await first).map(({ project }) => project.name)).toEqual(['a5', 'a4']);
  await vi.runAllTimersAsync();
  // b9 would have come first, but page 1 has already been handed out, so b's results follow it.
  expect(await namesOf(results, 2)).toBe('b9 b8');
  expect(await namesOf(results, 1)).toBe('a5 a4');
});

it('shows the available results and the reason when a catalogue fails', async () => {
  const failing = new ResultStream(() => Promise.reject(new Error('no answer')));
  const results = new SearchResults([failing, catalogue('b', [2, 1]).stream], 5);
  expect(await namesOf(results, 1)).toBe('b2 b1');
  expect(results.problems).toEqual([new Error('no answer')]);
  expect(results.pageCount).toBe(1);
});

it('continues after a failure on a later page', async () => {
  const { read, stream } = catalogue('a', [5, 4, 3]);
  const results = new SearchResults([stream], 2);
  expect(await namesOf(results, 1)).toBe('a5 a4');
  // Replaces just the next call, so the catalogue's `rest` is untouched and a3 is still there for
  // the request after `resume`.
  read.mockRejectedValueOnce(new Error('no answer'));
  expect(await namesOf(results, 2)).toBe('');
  // A failed stream counts no further results, which leaves two merged ones and thus one page.
  expect([results.problems.length, results.pageCount]).toEqual([1, 1]);
  results.resume();
  expect(await namesOf(results, 2)).toBe('a3');
  expect(results.problems).toEqual([]);
});

it('knows the exact number of pages after reading a short catalogue to its end', async () => {
  // Many results were announced, but few match.
  const batches = [
    { found: [found('a', 3)], remaining: 100 },
    { found: [], remaining: 50 },
    { found: [found('b', 2)], remaining: 0 },
  ];
  const stream = new ResultStream(async () => batches.shift() ?? { found: [], remaining: 0 }, true);
  const results = new SearchResults([stream], 1);
  expect(await namesOf(results, 1)).toBe('a');
  // One merged result and 100 announced ones would make 101 pages, which `MAX_PAGES` cuts to 10.
  expect(results.pageCount).toBe(10);
  await results.countPages();
  // Reading to the end replaces the announced number with the single result b, so 1 merged and 1
  // ready make 2 pages.
  expect(results.pageCount).toBe(2);
});
