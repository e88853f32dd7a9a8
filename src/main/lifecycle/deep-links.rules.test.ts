/*
 * Follows a link from the command line to the page. The argument helpers get plain arrays, while
 * DeepLinks gets a minimal window whose post collects event arguments, so its queue and the real
 * sendToWindow run together. Where repeats matter, the test passes its own times in milliseconds
 * and does not depend on the clock.
 */
import { expect, it } from 'vitest';
import type { ToPage } from '#shared/types/core/bridge-protocol';
import { argumentsOf } from '../application';
import type { ShellWindow } from '../shell';
import { DeepLinks, extractDeepLinkFromArgv } from './deep-links';

const LINK = 'vezorivarive://auth-callback#code=1';

it('finds the deep link on a command line', () => {
  expect(extractDeepLinkFromArgv(['--hidden', LINK])).toBe(LINK);
  expect(extractDeepLinkFromArgv(['--hidden', 'https://example.com'])).toBeUndefined();
});

it('obeys no switches that a link has brought', () => {
  // Windows opens links whatever the case of their scheme.
  for (const link of [LINK, 'VezorIvarive:x', ' vezorivarive:x'])
    expect(argumentsOf(['--hidden', link, '--user-data=C:\\Elsewhere'])).toEqual(['--hidden', link]);
  expect(argumentsOf(['--hidden', '--user-data=C:\\Own'])).toEqual(['--hidden', '--user-data=C:\\Own']);
});

it('queues links until a page listens, and ignores a link that is repeated at once', () => {
  const heard: unknown[] = [];
  const window = {
    destroyed: false,
    post: (message: ToPage) => void (message.kind === 'event' && heard.push(...message.args)),
  } as unknown as ShellWindow;
  const links = new DeepLinks();
  links.handleDeepLink(LINK, 0);
  // Dropped before it reaches the queue: the same link came 300 ms earlier, less than REPEAT_MS.
  links.handleDeepLink(LINK, 300);
  expect(heard).toEqual([]);
  links.pageListens(window);
  expect(heard).toEqual([LINK]);

  links.pageListens(undefined); // the browser restarts
  // Counts as a new click, since 5000 - 300 = 4700 ms have passed. The next link comes 100 ms
  // later but has another address, so it is queued too.
  links.handleDeepLink(LINK, 5000);
  links.handleDeepLink(`${LINK}2`, 5100);
  expect(heard).toEqual([LINK]);
  links.pageListens(window);
  expect(heard).toEqual([LINK, LINK, `${LINK}2`]);
});

it('gives the page a link without tokens, and keeps the original link', () => {
  const heard: string[] = [];
  const post = (message: ToPage) => void (message.kind === 'event' && heard.push(String(message.args[0])));
  const links = new DeepLinks();
  links.pageListens({ destroyed: false, post } as unknown as ShellWindow);
  const link = 'vezorivarive://auth-callback#access_token=a&refresh_token=secret';
  links.handleDeepLink(link);
  expect(heard).toEqual([expect.stringMatching(/^vezorivarive:\/\/auth-callback\?link=[\w-]+$/)]);
  // originalLink is an arrow function held in a field, so it keeps its instance when map calls it.
  expect(heard.map(links.originalLink)).toEqual([link]);
  expect(links.originalLink(LINK)).toBe(LINK);
});
