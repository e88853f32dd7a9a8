/*
 * Checks which guide comes first for a path and a tab, including a dashboard tab without a list of
 * its own and paths outside dashboard and setup.
 */
import { expect, it } from 'vitest';
import { guidesFor } from './guides';

it.each([
  ['/dashboard', 'tunnels', 'linkingPlayit'],
  ['/dashboard', 'mods', 'installingPlugins'],
  ['/dashboard', 'console', 'readingLogs'],
  ['/dashboard', null, 'readingLogs'],
  ['/setup', 'tunnels', 'howQuorlWorks'],
  ['/server-startup', null, 'howQuorlWorks'],
  ['/servers/search', null, 'whatIsQuorl'],
  ['/', null, 'whatIsQuorl'],
])('on %s with the tab %s the first guide is %s', (path, tab, first) => {
  expect(guidesFor(path, tab)[0]?.name).toBe(first);
});
