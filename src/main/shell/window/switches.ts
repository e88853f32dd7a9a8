/** The settings that determine the browser's command line. */
export interface Launch {
  readonly platform: NodeJS.Platform;
  readonly display: Display;
  readonly isRoot: boolean;
  readonly profileDir: string;
  /** Whether the profile contains no window size and position yet. */
  readonly isNewProfile: boolean;
  /** The address that the window shows until the page is loaded. */
  readonly startPage: string;
  /** The window class, by which the desktop identifies the application. */
  readonly windowClass: string;
  /** A port for test clients, in addition to the pipe. */
  readonly debuggingPort?: string;
}

export type Display = 'none' | 'x11' | 'wayland' | 'native';

/** Background activity and features of the browser that the application does not need. */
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
  // Prepares a process for the next site, which never comes, and slows down the start.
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
  // Remaining requests to the browser's maker go to an unused local port.
  '--component-updater=url-source=http://127.0.0.1:9/',
  '--gaia-config-contents={"urls":{"gaia_url":{"url":"http://127.0.0.1:9"}}}',
  // The profile contains no passwords, so the user must not be asked to unlock the key ring.
  '--password-store=basic',
  '--use-mock-keychain',
];

/** In megabytes. The page starts without pauses of its garbage collector. */
const YOUNG_HEAP = '--js-flags=--min-semi-space-size=8';

/** Keeps a hidden or covered window running at full speed. */
const KEEP_RUNNING = [
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
];

function linuxSwitches(display: Display): readonly string[] {
  // Drawing by the processor works with every driver, and the window has nothing that needs more.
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
    ...KEEP_RUNNING,
    YOUNG_HEAP,
    `--disable-features=${UNWANTED_FEATURES.join(',')}`,
    ...(launch.platform === 'linux' ? linuxSwitches(display) : []),
    // Otherwise Edge restarts itself and loses the connection.
    ...(launch.platform === 'win32' ? ['--edge-skip-compat-layer-relaunch'] : []),
    ...(launch.isNewProfile ? ['--start-maximized'] : []),
    ...(display === 'none' ? ['--headless=new', '--window-size=1280,800'] : []),
    // The sandbox does not work for root. The second switch hides the browser's warning about that.
    ...(launch.isRoot ? ['--no-sandbox', '--test-type'] : []),
  ];
}
