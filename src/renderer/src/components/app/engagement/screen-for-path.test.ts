/*
 * Checks that queries, trailing slashes and an empty path are normalised before the lookup, and
 * unknown paths give null.
 */
import { expect, it } from 'vitest';
import { screenForPath } from './screen-for-path';

it.each([
  ['/', 'home'],
  ['', 'home'],
  ['/dashboard/', 'server_dashboard'],
  ['/dashboard?serverId=1&tab=mods', 'server_dashboard'],
  ['/servers/search', 'server_search'],
  ['/servers', null],
])('%j is %s', (path, screen) => expect(screenForPath(path)).toBe(screen));
