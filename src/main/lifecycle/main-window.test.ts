import { expect, it, vi } from 'vitest';
import { receiveFromPage } from '../channels';
import type { ShellWindow } from '../shell';
import { DeepLinks } from './deep-links';
import { listenToPage, tellPage } from './main-window';

it('tells a page that is only coming up what it must not miss, once it knows the servers', async () => {
  const happened: string[] = [];
  const saying = (what: string) => () => void happened.push(what);
  listenToPage(new DeepLinks(), async () => saying('filled')());
  tellPage(saying('first wish'));
  tellPage(saying('last wish'));
  expect(happened).toEqual([]);

  const comesUp = { kind: 'message', channel: 'GLOBAL_LISTENERS_READY', args: [] } as const;
  await receiveFromPage({} as ShellWindow, comesUp);
  await vi.waitFor(() => expect(happened).toEqual(['filled', 'last wish']));
  tellPage(saying('at once'));
  expect(happened.at(-1)).toBe('at once');
});
