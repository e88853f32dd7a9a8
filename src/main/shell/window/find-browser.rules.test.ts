/*
 * Checks the search for browsers and the choice of profile folder on invented machines. A row
 * supplies the environment and the installed paths, and `exists` answers from that data, so no
 * browser has to be installed. The search results are compared as ordered lists, because the order
 * expresses the preference.
 */
import { expect, test } from 'vitest';
import { findBrowsers, profileDirOf } from './find-browser';

/**
 * `/usr/bin` is missing here, yet rows find programs in it, because the search adds the usual
 * folders to PATH.
 */
const LINUX = { PATH: '/snap/bin:/home/me/bin' };
const WINDOWS = {
  PATH: 'C:\\Tools',
  ProgramFiles: 'C:\\Program Files',
  LOCALAPPDATA: 'C:\\Users\\me\\Local',
};
const EDGE = 'C:\\Program Files\\Microsoft\\Edge\\Application\\msedge.exe';
const CHROME_FLATPAK = '/home/me/.local/share/flatpak/exports/bin/com.google.Chrome';
const MAC_BRAVE = '/Users/me/Applications/Brave Browser.app/Contents/MacOS/Brave Browser';

// A row holds its title, platform, environment, installed paths and expected result. In the snap
// row `/usr/bin/chromium-browser` counts as confined because `/snap/bin/chromium` exists. Brave
// therefore moves to the front, and the three confined ones keep their order.
test.each<[string, NodeJS.Platform, NodeJS.ProcessEnv, string[], string[]]>([
  [
    'the one in the setting',
    'linux',
    { ...LINUX, VEZORIVARIVE_BROWSER: '/x/b' },
    ['/usr/bin/chromium', '/x/b'],
    ['/x/b'],
  ],
  [
    'those on PATH',
    'linux',
    LINUX,
    ['/usr/bin/google-chrome', '/home/me/bin/chromium'],
    ['/home/me/bin/chromium', '/usr/bin/google-chrome'],
  ],
  ['one without PATH', 'linux', {}, ['/opt/microsoft/msedge/msedge'], ['/opt/microsoft/msedge/msedge']],
  [
    'snaps and Flatpaks last',
    'linux',
    { ...LINUX, HOME: '/home/me' },
    ['/snap/bin/chromium', '/usr/bin/chromium-browser', CHROME_FLATPAK, '/usr/bin/brave'],
    ['/usr/bin/brave', '/snap/bin/chromium', '/usr/bin/chromium-browser', CHROME_FLATPAK],
  ],
  ['on Windows', 'win32', WINDOWS, [EDGE], [EDGE]],
  ['on macOS', 'darwin', { HOME: '/Users/me' }, [MAC_BRAVE], [MAC_BRAVE]],
])('finds browsers: %s', (_, platform, env, installed, expected) => {
  expect(findBrowsers({ platform, env, exists: (path) => installed.includes(path) })).toEqual(expected);
});

test('names the browsers to install, or the wrong setting', () => {
  const nothing = { platform: 'linux', exists: () => false } as const;
  expect(() => findBrowsers({ ...nothing, env: LINUX })).toThrow(
    /install Chromium, Google Chrome, .* Edge or Brave/,
  );
  // A setting with a wrong path is an error of its own and does not lead to a search for other
  // browsers.
  expect(() => findBrowsers({ ...nothing, env: { VEZORIVARIVE_BROWSER: '/x/b' } })).toThrow(
    '/x/b, which does not',
  );
});

test.each([
  ['/usr/bin/chromium', /^\/data\/window$/],
  ['/snap/bin/chromium', /^\/home\/me\/snap\/chromium\/common\/vezorivarive-[0-9a-f]{12}$/],
  [CHROME_FLATPAK, /^\/home\/me\/\.var\/app\/com\.google\.Chrome\/data\/vezorivarive-[0-9a-f]{12}$/],
])('stores the profile of %s in a writable folder', (program, expected) => {
  // Although `/snap/bin/chromium` exists here, `/usr/bin/chromium` keeps the given folder: that
  // check applies to the name `chromium-browser`. The 12 hex digits are the start of the hash of
  // `/data/window`.
  const machine = { env: { HOME: '/home/me' }, exists: () => true };
  expect(profileDirOf(program, '/data/window', machine)).toMatch(expected);
});
