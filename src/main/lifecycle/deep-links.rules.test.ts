import { expect, it } from 'vitest';
import type { ToPage } from '#shared/types/core/bridge-protocol';
import type { ShellWindow } from '../shell';
import { DeepLinks, extractDeepLinkFromArgv } from './deep-links';

const LINK = 'vezorivarive://auth-callback#code=1';

it('finds the link on a command line', () => {
  expect(extractDeepLinkFromArgv(['--hidden', LINK])).toBe(LINK);
  expect(extractDeepLinkFromArgv(['--hidden', 'https://example.com'])).toBeUndefined();
});

it('keeps links for a page that listens, and takes only an immediate repeat for one', () => {
  const heard: unknown[] = [];
  const window = {
    destroyed: false,
    post: (said: ToPage) => void (said.kind === 'event' && heard.push(...said.args)),
  } as unknown as ShellWindow;
  const links = new DeepLinks();
  links.handleDeepLink(LINK, 0);
  links.handleDeepLink(LINK, 300);
  expect(heard).toEqual([]);
  links.pageListens(window);
  expect(heard).toEqual([LINK]);

  links.pageListens(undefined); // its browser starts anew
  links.handleDeepLink(LINK, 5000);
  links.handleDeepLink(`${LINK}2`, 5100);
  expect(heard).toEqual([LINK]);
  links.pageListens(window);
  expect(heard).toEqual([LINK, LINK, `${LINK}2`]);
});

it('tells the page of a link with tokens, and keeps the tokens', () => {
  const heard: string[] = [];
  const post = (said: ToPage) => void (said.kind === 'event' && heard.push(String(said.args[0])));
  const links = new DeepLinks();
  links.pageListens({ destroyed: false, post } as unknown as ShellWindow);
  const link = 'vezorivarive://auth-callback#access_token=a&refresh_token=secret';
  links.handleDeepLink(link);
  expect(heard).toEqual([expect.stringMatching(/^vezorivarive:\/\/auth-callback\?link=[\w-]+$/)]);
  expect(heard.map(links.wholeLink)).toEqual([link]);
  expect(links.wholeLink(LINK)).toBe(LINK);
});
