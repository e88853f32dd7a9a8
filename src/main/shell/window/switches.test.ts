import { expect, test } from 'vitest';
import { browserSwitches, type Launch } from './switches';

const GRAPHICS = ['--disable-gpu', '--disable-gpu-compositing'];
const WAYLAND = ['--enable-features=UseOzonePlatform', '--ozone-platform=wayland'];
const UNSEEN = ['--headless=new'];
const ROOT = ['--no-sandbox', '--test-type'];
const FIRST = ['--start-maximized'];
const PORT = ['--remote-debugging-port=9222'];
const ALL = [...GRAPHICS, ...WAYLAND, ...UNSEEN, ...ROOT, ...FIRST, ...PORT];

test.each<[string, Partial<Launch>, string[]]>([
  ['under X11', { env: { DISPLAY: ':0', XDG_SESSION_TYPE: 'x11' } }, GRAPHICS],
  [
    'under Wayland',
    { env: { DISPLAY: ':0', WAYLAND_DISPLAY: 'wayland-0', XDG_SESSION_TYPE: 'wayland' } },
    [...GRAPHICS, ...WAYLAND],
  ],
  [
    'from a Wayland session to an X server elsewhere',
    { env: { DISPLAY: 'a:1', XDG_SESSION_TYPE: 'wayland' } },
    GRAPHICS,
  ],
  ['without a display', { env: {} }, [...GRAPHICS, ...UNSEEN]],
  ['on Windows', { platform: 'win32' }, []],
  ['on macOS, the first time', { platform: 'darwin', isFirst: true }, FIRST],
  [
    'for root and a test client',
    { platform: 'win32', isRoot: true, debuggingPort: '9222' },
    [...ROOT, ...PORT],
  ],
])('the browser gets the switches it needs: %s', (_, launch, expected) => {
  const switches = browserSwitches({
    platform: 'linux',
    env: {},
    isRoot: false,
    profileDir: '/profile',
    isFirst: false,
    startPage: 'data:,',
    windowClass: 'vezorivarive',
    ...launch,
  });
  expect(switches).toEqual(expect.arrayContaining(['--remote-debugging-pipe', '--user-data-dir=/profile']));
  expect(ALL.filter((each) => switches.includes(each)).sort()).toEqual([...expected].sort());
});
