/*
 * Expects a single path for each invented machine, and an error when there is nothing to return.
 * The platform, the environment and the installed paths come from the table, with `exists`
 * answering from the row's list.
 */
import { expect, test } from 'vitest';
import { findBrowser } from './find-browser';

const LINUX = { PATH: '/snap/bin:/home/me/bin' };
const WINDOWS = {
  PATH: 'C:\\Tools',
  ProgramFiles: 'C:\\Program Files',
  LOCALAPPDATA: 'C:\\Users\\me\\Local',
};
const EDGE = 'C:\\Program Files\\Microsoft\\Edge\\Application\\msedge.exe';
const MAC_BRAVE = '/Users/me/Applications/Brave Browser.app/Contents/MacOS/Brave Browser';

// The last column is one path, not a list. Chromium in `/home/me/bin` is expected before Google
// Chrome in `/usr/bin`, and Brave before the snap, although the snap's folder is first on PATH.
test.each<[string, NodeJS.Platform, NodeJS.ProcessEnv, string[], string]>([
  [
    'the one that is named',
    'linux',
    { ...LINUX, VEZORIVARIVE_BROWSER: '/x/b' },
    ['/usr/bin/chromium', '/x/b'],
    '/x/b',
  ],
  [
    'one on PATH',
    'linux',
    LINUX,
    ['/usr/bin/google-chrome', '/home/me/bin/chromium'],
    '/home/me/bin/chromium',
  ],
  ['one without PATH', 'linux', {}, ['/opt/microsoft/msedge/msedge'], '/opt/microsoft/msedge/msedge'],
  ['a confined one last', 'linux', LINUX, ['/snap/bin/chromium', '/usr/bin/brave'], '/usr/bin/brave'],
  ['on Windows', 'win32', WINDOWS, [EDGE], EDGE],
  ['on macOS', 'darwin', { HOME: '/Users/me' }, [MAC_BRAVE], MAC_BRAVE],
])('finds a browser: %s', (_, platform, env, installed, expected) => {
  expect(findBrowser({ platform, env, exists: (path) => installed.includes(path) })).toBe(expected);
});

test('says what to install, or which setting is wrong', () => {
  const nothing = { platform: 'linux', exists: () => false } as const;
  expect(() => findBrowser({ ...nothing, env: LINUX })).toThrow(
    /install Chromium, Google Chrome, .* Edge or Brave/,
  );
  // The message must contain the path from the setting, so that the user can see what to correct.
  expect(() => findBrowser({ ...nothing, env: { VEZORIVARIVE_BROWSER: '/x/b' } })).toThrow(
    '/x/b, which does not',
  );
});
