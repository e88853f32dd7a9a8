import { errorOf, failureOf } from '#node/failure';
import { services } from '#node/services';
import { application } from './application';
import { DeepLinks, extractDeepLinkFromArgv } from './lifecycle/deep-links';
import type { Host } from './lifecycle/host';
import { mainWindowOptions } from './lifecycle/window-options';
import { appConsoleLogger } from './services/app/app-log';
import { acquireInstanceLock, createDesktop, openMainWindow } from './shell';

// Before anything else, so that nothing is said without it.
appConsoleLogger.initialize();

/** The start of the application, from the command line to the steps of `roads/start`. */
async function start(): Promise<void> {
  if (application.argv.includes('--version')) {
    await import('./roads/start'); // an update is tried out this way, so everything has to load
    console.log(application.version);
    process.exit(0);
  }
  services(); // a wrong file of addresses ends the start here, with its reason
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
  // The browser takes longest, so it is called first. Most of the host's own code is loaded while it starts.
  let called = () => {};
  const browserIsCalled = new Promise<void>((resolve) => {
    called = resolve;
  });
  const firstWindow = openMainWindow({ ...mainWindowOptions, called });
  firstWindow.then(called, called); // without a browser, the step that needs the window hears why
  let quitting: Promise<typeof import('./roads/quit')> | undefined;
  const loadQuit = () => {
    quitting ??= import('./roads/quit');
    return quitting;
  };
  const host: Host = {
    desktop,
    lock,
    deepLinks: new DeepLinks(),
    firstWindow,
    quit: (reason) => void loadQuit().then(({ quit }) => quit(host, reason)),
  };

  // A closed terminal asks in the third way. On Windows the application then has a few seconds left.
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) {
    const isLate = signal === 'SIGHUP' && process.platform === 'win32';
    process.on(signal, () => host.quit(isLate ? 'system' : 'user'));
  }
  host.deepLinks.handleDeepLink(link);

  try {
    await browserIsCalled;
    const { startApplication } = await import('./roads/start');
    await startApplication(host);
    await loadQuit(); // the application's files may be removed while it runs
  } catch (error) {
    if (application.isQuiting) return;
    // Whoever starts it again must not be sent to this one, which has no window.
    await lock.release();
    await tellWhyItEnds(error, desktop);
    process.exit(1);
  }
}

/** Started by a click, the application has no terminal that anybody reads. */
async function tellWhyItEnds(error: unknown, desktop = createDesktop()): Promise<void> {
  const { message } = errorOf(failureOf(error));
  console.error(message);
  const title = `${application.name} cannot start`;
  await desktop.showMessage({ kind: 'error', title, message, buttons: ['OK'] }).catch(() => {});
}

start().catch(async (error: unknown) => {
  await tellWhyItEnds(error);
  process.exit(1);
});
