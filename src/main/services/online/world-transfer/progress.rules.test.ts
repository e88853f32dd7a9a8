/*
 * Checks the rules for progress events at their limits: which ones are dropped shortly after
 * another, and how counts become percentages. The events are all compared with the same earlier
 * one, and the times are plain numbers, so no clock is needed.
 */
import { expect, it } from 'vitest';
import { cloudTransferDownloadPercent, cloudTransferFilePercent, isSuperfluous } from './progress-rules';

/**
 * With `at` 1000 and a pause of 400 ms, 1399 is the last moment at which an event can be dropped.
 */
const last = { phase: 'downloading', done: 3, percent: 10, at: 1000 } as const;

it.each([
  ['a small step', { phase: 'downloading', done: 4, percent: 12 }, 1100, true],
  ['a step of five percent', { phase: 'downloading', done: 4, percent: 15 }, 1100, false],
  ['a step back', { phase: 'downloading', done: 3, percent: 8 }, 1399, true],
  ['a pause', { phase: 'downloading', done: 3, percent: 8 }, 1400, false],
  ['the last percent', { phase: 'downloading', done: 9, percent: 100 }, 1001, false],
  ['another phase', { phase: 'uploading', done: 3, percent: 10 }, 1001, false],
  ['a count without percent', { phase: 'downloading', done: 4 }, 1001, false],
  ['the same count', { phase: 'downloading', done: 3 }, 1001, true],
  ['the end', { phase: 'complete', done: 3 }, 1001, false],
] as const)('decides after %s whether the window needs the event', (_, event, now, isDropped) => {
  expect(isSuperfluous(event, last, now)).toBe(isDropped);
});

it('counts whole files, and archives by their bytes', () => {
  expect(
    [
      [1, 3],
      [2, 3],
      [5, 3],
      [3, 0],
      [-2, 4],
    ].map(([done = 0, total = 0]) => cloudTransferFilePercent(done, total)),
  ).toEqual([33, 67, 100, undefined, 0]);
  const percentOf = (totalFiles: number, received: number, totalBytes: number) =>
    cloudTransferDownloadPercent({
      totalFiles,
      filesComplete: 4,
      zipBatches: [{ fileCount: 5, received, totalBytes }],
    });
  // In order: 4 files plus half of 5 give 6.5 of 10; an archive of unknown size adds nothing; no
  // files at all give 0; surplus bytes count no further than the whole archive.
  expect([
    percentOf(10, 50, 100),
    percentOf(10, 50, 0),
    percentOf(0, 50, 100),
    percentOf(9, 300, 100),
  ]).toEqual([65, 40, 0, 100]);
});
