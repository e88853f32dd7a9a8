/** What the browser's switches depend on. */
export interface Launch {
  readonly platform: NodeJS.Platform;
  readonly display: Display;
  readonly isRoot: boolean;
  readonly profileDir: string;
  /** No run has left its window's size and place in the profile yet. */
  readonly isFirst: boolean;
  /** What stands in the window until the page is there. */
  readonly startPage: string;
  /** What the desktop knows our windows by. */
  readonly windowClass: string;
  /** The browser also takes test clients on this port. */
  readonly debuggingPort?: string;
}

export type Display = 'none' | 'x11' | 'wayland' | 'native';

/** What a browser would do in the background or show of its own, and no user of ours asked for. */
const UNWANTED_FEATURES = [
  'AimEnabled',
  'CalculateNativeWinOcclusion',
  'CertificateTransparencyComponentUpdater',
  'GlobalMediaControls',
  'HttpsFirstBalancedModeAutoEnable',
  'HttpsUpgrades',
  'InterestFeedContentSuggestions',
  'MediaRouter',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'PreconnectToSearch',
  // Keeps a process ready for the next site. There is none, and at the start it takes time from the page's own.
  'SpareRendererForSitePerProcess',
  'Translate',
  'msForceBrowserSignIn',
];

const QUIET = [
  '--no-first-run',
  '--no-default-browser-check',
  '--no-service-autorun',
  '--no-pings',
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-client-side-phishing-detection',
  '--disable-component-extensions-with-background-pages',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-domain-reliability',
  '--disable-extensions',
  '--disable-field-trial-config',
  '--disable-hang-monitor',
  '--disable-search-engine-choice-screen',
  '--disable-session-crashed-bubble',
  '--disable-sync',
  '--disable-updater-scheduler',
  '--hide-crash-restore-bubble',
  '--metrics-recording-only',
  // What still calls home finds nobody there.
  '--component-updater=url-source=http://127.0.0.1:9/',
  '--gaia-config-contents={"urls":{"gaia_url":{"url":"http://127.0.0.1:9"}}}',
  // The profile holds no password, so nobody has to unlock a key ring for it.
  '--password-store=basic',
  '--use-mock-keychain',
];

/** A hidden window goes on working, as one that is covered does. */
const AWAKE = [
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
];

function linuxSwitches(display: Display): readonly string[] {
  const graphics = ['--disable-gpu', '--disable-gpu-compositing'];
  if (display === 'none') return graphics;
  return [...graphics, '--enable-features=UseOzonePlatform', `--ozone-platform=${display}`];
}

export function browserSwitches(launch: Launch): readonly string[] {
  const { display } = launch;
  return [
    '--remote-debugging-pipe',
    ...(launch.debuggingPort ? [`--remote-debugging-port=${launch.debuggingPort}`] : []),
    `--user-data-dir=${launch.profileDir}`,
    `--app=${launch.startPage}`,
    `--class=${launch.windowClass}`,
    ...QUIET,
    ...AWAKE,
    `--disable-features=${UNWANTED_FEATURES.join(',')}`,
    ...(launch.platform === 'linux' ? linuxSwitches(display) : []),
    // Edge would start itself anew and lose its connection to us.
    ...(launch.platform === 'win32' ? ['--edge-skip-compat-layer-relaunch'] : []),
    ...(launch.isFirst ? ['--start-maximized'] : []),
    ...(display === 'none' ? ['--headless=new', '--window-size=1280,800'] : []),
    // Root has no sandbox; the second switch keeps the browser from warning of that in the window.
    ...(launch.isRoot ? ['--no-sandbox', '--test-type'] : []),
  ];
}
