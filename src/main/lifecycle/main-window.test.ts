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
  runWhenPageListens(saying('last wish'));
  expect(happened).toEqual([]);

  const comesUp = { kind: 'message', channel: 'GLOBAL_LISTENERS_READY', args: [] } as const;
  await receiveFromPage({} as ShellWindow, comesUp);
  await vi.waitFor(() => expect(happened).toEqual(['filled', 'last wish']));
  runWhenPageListens(saying('at once'));
  expect(happened.at(-1)).toBe('at once');
});
