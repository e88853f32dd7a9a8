/*
 * Runs whileBusy with work that resolves, rejects or throws at once, and checks the result, the
 * busy marks and the error toasts.
 */
import { toast } from 'sonner';
import { beforeAll, expect, it, vi } from 'vitest';
import { textsReady } from '../locales/i18n';
import { whileBusy } from './useBusy';

beforeAll(() => textsReady);

it.each([
  ['ends well', () => Promise.resolve('done'), 'done', []],
  ['fails', () => Promise.reject(new Error('No room')), undefined, ['No room']],
  [
    'fails before it has begun to wait',
    () => {
      // Thrown before there is a promise, so it is caught only because whileBusy calls the work
      // inside its try block.
      throw new SyntaxError('Invalid escape');
    },
    undefined,
    ['Invalid escape'],
  ],
])('ends the busy state when the work %s, and shows a failure', async (_name, work, answer, messages) => {
  // The reset drops the calls that an earlier case recorded.
  const tell = vi.spyOn(toast, 'error').mockReset().mockReturnValue('');
  const marks: boolean[] = [];
  expect(await whileBusy((isBusy) => marks.push(isBusy), work, 'Not saved')).toBe(answer);
  expect(marks).toEqual([true, false]);
  expect(tell.mock.calls).toEqual(messages.map((description) => ['Not saved', { description }]));
});
