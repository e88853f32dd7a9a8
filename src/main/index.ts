import { killIfExitHangs } from '#node/exit';
import { errorOf, failureOf } from '#node/failure';
import { services } from '#node/services';
import { application } from './application';
import { DeepLinks, extractDeepLinkFromArgv } from './lifecycle/deep-links';
import type { Host } from './lifecycle/host';
import { mainWindowOptions } from './lifecycle/window-options';
import { appConsoleLogger } from './services/app/app-log';
import { acquireInstanceLock, createDesktop, openMainWindow } from './shell';

// Installed first, so that the log file holds every line.
appConsoleLogger.initialize();

/** The start of the application, from the command line to the list of start steps. */
async function start(): Promise<void> {
  if (application.argv.includes('--version')) {
    await import('./workflows/start'); // an update is tested this way, so load every module
    console.log(application.version);
    process.exit(0);
  }
  services(); // ends the start here when the file of service addresses is invalid
  const link = extractDeepLinkFromArgv(application.argv);
  // Other users of the computer can read its command line, and the link may hold the tokens of a sign-in.
  if (link) process.title = application.name;
  const lock = await acquireInstanceLock(
    application.userDataDir,
    application.argv,
    () => application.isQuiting,
  );
  if (!lock.held) {
    console.log(
      lock.ending
        ? `${application.name} is closing. Please start it again in a moment.`
        : `${application.name} runs already; its window comes to the front.`,
    );
    return;
  }
  appConsoleLogger.openFile();

  const desktop = createDesktop();
  // The browser takes longest to start, so it is launched first, and most of the host's code loads meanwhile.
  let markBrowserStarted = () => {};
  const browserStarted = new Promise<void>((resolve) => {
    markBrowserStarted = resolve;
  });
  const firstWindow = openMainWindow({ ...mainWindowOptions, onBrowserStarted: markBrowserStarted });
  firstWindow.then(markBrowserStarted, markBrowserStarted); // when no browser can be started, the step that needs the window reports why
  let quitting: Promise<typeof import('./workflows/quit')> | undefined;
  const loadQuit = () => {
    quitting ??= import('./workflows/quit');
    return quitting;
  };
  const host: Host = {
    desktop,
    lock,
    deepLinks: new DeepLinks(),
    firstWindow,
    quit: (reason) => void loadQuit().then(({ quit }) => quit(host, reason)),
  };

  // Closing a terminal sends SIGHUP. On Windows the application then has only a few seconds left.
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) {
    const isLate = signal === 'SIGHUP' && process.platform === 'win32';
    process.on(signal, () => host.quit(isLate ? 'system' : 'user'));
  }
  host.deepLinks.handleDeepLink(link);

  try {
    await browserStarted;
    const { startApplication } = await import('./workflows/start');
    await startApplication(host);
    await loadQuit(); // loaded now, because an uninstaller may remove the application's files while it runs
  } catch (error) {
    if (application.isQuiting) return;
    // The next start must not be redirected to this process, which has no window.
    await lock.release();
    await endWithFailure(error, desktop);
  }
}

/** Also shows a dialog: an application started by a click has no terminal. */
async function endWithFailure(error: unknown, desktop = createDesktop()): Promise<void> {
  const { message } = errorOf(failureOf(error));
  console.error(message);
  const title = `${application.name} cannot start`;
  await desktop.showMessage({ kind: 'error', title, message, buttons: ['OK'] }).catch(() => {});
  killIfExitHangs();
  process.exit(1);
}

start().catch((error: unknown) => endWithFailure(error));
