/*
 * Checks which switches the browser gets for a platform, display, user and profile. Each row
 * overrides some fields of a launch on Linux without a display, and names the switches of ALL that
 * must result. The last test looks at the browser's environment instead.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { browserEnvironment } from './browser';
import { browserSwitches, type Launch } from './switches';

const GRAPHICS = ['--disable-gpu', '--disable-gpu-compositing'];
const OZONE = '--enable-features=UseOzonePlatform';
const X11 = [OZONE, '--ozone-platform=x11'];
const WAYLAND = [OZONE, '--ozone-platform=wayland'];
const UNSEEN = ['--headless=new'];
const ROOT = ['--no-sandbox', '--test-type'];
const FIRST = ['--start-maximized'];
const PORT = ['--remote-debugging-port=9222'];
const ONE_EDGE = ['--edge-skip-compat-layer-relaunch'];
/**
 * The x11 switch stands alone, because WAYLAND already brings OZONE. With OZONE listed twice, the
 * filter below would return it twice and the comparison would fail.
 */
const ALL = [
  ...ONE_EDGE,
  ...GRAPHICS,
  ...WAYLAND,
  '--ozone-platform=x11',
  ...UNSEEN,
  ...ROOT,
  ...FIRST,
  ...PORT,
];
const NATIVE = { platform: 'win32', display: 'native' } as const;

test.each<[string, Partial<Launch>, string[]]>([
  ['under X11', { display: 'x11' }, [...GRAPHICS, ...X11]],
  ['under Wayland', { display: 'wayland' }, [...GRAPHICS, ...WAYLAND]],
  ['without a display', {}, [...GRAPHICS, ...UNSEEN]],
  ['on Windows', NATIVE, ONE_EDGE],
  ['on macOS, the first time', { ...NATIVE, platform: 'darwin', isNewProfile: true }, FIRST],
  [
    'for root and a test client',
    { ...NATIVE, isRoot: true, debuggingPort: '9222' },
    [...ONE_EDGE, ...ROOT, ...PORT],
  ],
])("creates the browser's switches: %s", (_, launch, expected) => {
  const switches = browserSwitches({
    platform: 'linux',
    display: 'none',
    isRoot: false,
    profileDir: '/profile',
    isNewProfile: false,
    startPage: 'data:,',
    windowClass: 'vezorivarive',
    ...launch,
  });
  expect(switches).toEqual(expect.arrayContaining(['--remote-debugging-pipe', '--user-data-dir=/profile']));
  // A surplus switch fails as well as a missing one, but only if ALL contains it: --window-size,
  // for example, is not compared. Sorting makes the order irrelevant.
  expect(ALL.filter((each) => switches.includes(each)).sort()).toEqual([...expected].sort());
});

test('keeps Edge from restarting itself after an installer has started the application', async () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv('__COMPAT_LAYER', 'DetectorsAppHealth');
  expect(await browserEnvironment()).not.toHaveProperty('__COMPAT_LAYER');
});
