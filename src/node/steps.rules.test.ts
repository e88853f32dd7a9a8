/*
 * Runs small workflows whose steps write their names into a shared list, and a minus before the
 * name when undone. The list, passed as the context, thus shows which steps ran, were skipped or
 * were undone, and in which order. Replacing `run` in a step also removes its note, so failing and
 * sleeping steps leave none.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { abortableSleep } from './cancellation';
import { FailureError } from './failure';
import { runSteps, type Step } from './steps';

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
});

/** Steps that note on the way that they were taken and undone. */
const noting = (name: string, more: Partial<Step<string[]>> = {}): Step<string[]> => ({
  name,
  run: (notes) => notes.push(name),
  undo: (notes) => notes.push(`-${name}`),
  ...more,
});
const fails = (): never => {
  throw new FailureError('serverNotFound', { serverId: 'lost' });
};

describe('a workflow', () => {
  it('continues after a failure, reports it if required, and skips steps for its reason', async () => {
    const notes: string[] = [];
    const warnings = await runSteps(
      'Test',
      [
        noting('one', { run: fails }),
        noting('two', { run: fails, onFailure: 'report' }),
        noting('three', { skipFor: ['restart'] }),
        noting('four'),
      ],
      { context: notes, reason: 'restart' },
    );
    // 'one' fails as well, but without `onFailure` its error is only logged.
    expect(warnings).toEqual([{ code: 'serverNotFound', values: { serverId: 'lost' } }]);
    expect(notes).toEqual(['four']);
  });

  it('stops at a step that aborts it, and undoes the steps from the last to the first', async () => {
    const notes: string[] = [];
    const steps = [
      noting('one'),
      noting('two'),
      noting('three', { run: fails, onFailure: 'abort' }),
      noting('four'),
    ];
    await expect(runSteps('Test', steps, { context: notes })).rejects.toThrow('Server lost not found');
    // 'three' is undone although it failed, because a step counts as done from the moment it
    // begins.
    expect(notes).toEqual(['one', 'two', '-three', '-two', '-one']);
  });

  it('limits the time for outside services in total, and for each step', async () => {
    const notes: string[] = [];
    const silent = (ms: number): Partial<Step<string[]>> => ({
      run: () => abortableSleep(ms),
      mode: 'within budget',
    });
    // 'one' uses 60 of the 150 ms, 'two' is cut off after the remaining 90 or so, and 'three' gets
    // 0. 'four' ends at its own limit, and 'five' is not awaited.
    const startedAt = performance.now();
    await runSteps(
      'Test',
      [
        noting('one', silent(60)),
        noting('two', silent(60_000)),
        noting('three', silent(60_000)),
        noting('four', { run: () => abortableSleep(60_000), limitMs: 50 }),
        noting('five', { run: () => abortableSleep(50), mode: 'background' }),
        noting('six'),
      ],
      { context: notes, budgetMs: 150 },
    );
    expect(performance.now() - startedAt).toBeLessThan(20_000);
    expect(notes).toEqual(['six']);
  });

  it('stops at a cancellation, except for steps that ignore it', async () => {
    const notes: string[] = [];
    const cancellation = new AbortController();
    const { signal } = cancellation;
    const steps = [
      noting('one', {
        // With `onCancel` set, the step's signal is not tied to the workflow's, so the sleep
        // completes after the cancellation.
        run: async (on) => {
          cancellation.abort();
          await abortableSleep(20);
          on.push('one');
        },
        onCancel: 'finish',
      }),
      noting('two', { onCancel: 'ignore' }),
      noting('three'),
    ];
    await expect(runSteps('Test', steps, { context: notes, signal })).rejects.toMatchObject({
      name: 'AbortError',
    });
    // 'three' has no '-three', since the cancellation is checked before a step counts as done.
    expect(notes).toEqual(['one', 'two', '-two', '-one']);
  });
});
