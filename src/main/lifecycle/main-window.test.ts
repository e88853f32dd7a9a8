/*
 * Sends the page's messages through receiveFromPage and records in one list when the fill and the
 * pending callbacks run. The module keeps its state between steps, so their order matters.
 */
import { expect, it, vi } from 'vitest';
import { receiveFromPage } from '../channels';
import type { ShellWindow } from '../shell';
import { DeepLinks } from './deep-links';
import { listenToPage, runWhenPageListens } from './main-window';

it('delivers the pending message once the page has its data', async () => {
  const happened: string[] = [];
  const saying = (what: string) => () => void happened.push(what);
  listenToPage(new DeepLinks(), async () => saying('filled')());
  runWhenPageListens(saying('first wish'));
  // Replaces the first wish, because only one pending callback is kept.
  runWhenPageListens(saying('last wish'));
  expect(happened).toEqual([]);

  const tell = (channel: string) =>
    receiveFromPage({} as ShellWindow, { kind: 'message', channel, args: [] });
  await tell('GLOBAL_LISTENERS_READY');
  // Polls, because the listener only chains the fill to a promise and tell does not wait for it.
  await vi.waitFor(() => expect(happened).toEqual(['filled', 'last wish']));
  runWhenPageListens(saying('at once'));
  expect(happened.at(-1)).toBe('at once');

  // The page has failed, and the user lets it try again.
  await tell('GLOBAL_LISTENERS_ENDED');
  runWhenPageListens(saying('after the failure'));
  expect(happened.at(-1)).toBe('at once');
  await tell('GLOBAL_LISTENERS_READY');
  await vi.waitFor(() => expect(happened.at(-1)).toBe('after the failure'));
});
