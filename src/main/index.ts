import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { type Step, walk } from '#node/steps';
import { application } from './application';
import { DEEP_LINK_SCHEME, DeepLinks, extractDeepLinkFromArgv } from './lifecycle/deep-links';
import {
  bringToFront,
  createWindow,
  currentMainWindow,
  listenToPage,
  whenWindowSettled,
} from './lifecycle/main-window';
import { registerPageRequests } from './lifecycle/page-requests';
import { onBeforeQuit } from './lifecycle/shut-down';
import { openTray } from './lifecycle/tray-at-start';
import { analyticsService } from './services/app/analytics';
import { appConsoleLogger, cleanupOldLogs } from './services/app/app-log';
import { errorRingBufferService } from './services/app/failures';
import { registerUserPreferencesHandlers, userPreferencesService } from './services/app/preferences';
import { registerSeasonalIconHandlers } from './services/app/seasonal-icon';
import { registerSystemInfoHandler } from './services/app/system-info';
import { registerMinecraftHandlers, runUnfinishedServerCleanupOnStartup } from './services/servers/creation';
import { registerServerIconHandlers } from './services/servers/icons';
import { cleanupTempFiles, registerJavaHandlers } from './services/servers/java';
import { registerServerDirectoryHandler, registerServerListHandlers } from './services/servers/list';
import {
  onServerFileChange,
  onServerFilesWatched,
  registerServerLiveHandlers,
  startWatchers,
  stopWatchersAsync,
} from './services/servers/live';
import { registerServerLogsHandlers } from './services/servers/logs';
import { followPropertiesFiles } from './services/servers/properties';
import {
  endServiceOfFolder,
  isServerActive,
  registerServerRunHandlers,
  serversForTray,
  stopExistingServer,
  syncSettings,
} from './services/servers/running';
import { registerMinecraftVersionHandlers } from './services/servers/versions';
import { acquireInstanceLock, createDesktop } from './shell';

// Before anything else, so that nothing is said without it.
appConsoleLogger.initialize();

/** The start of the application, from the command line to the shown window. */
async function start(): Promise<void> {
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
  const deepLinks = new DeepLinks();
  const quit = () => {
    // Asked a second time, the application no longer waits for anything.
    if (application.isQuiting) process.exit(0);
    void onBeforeQuit({ desktop, lock });
  };
  const host = { deepLinks, quit };

  for (const signal of ['SIGTERM', 'SIGINT'] as const) {
    process.on(signal, () => void onBeforeQuit({ desktop, lock }));
  }
  deepLinks.handleDeepLink(extractDeepLinkFromArgv(application.argv));
  lock.onSecondStart((argv) => {
    if (application.isQuiting) return;
    deepLinks.handleDeepLink(extractDeepLinkFromArgv(argv));
    void bringToFront(host);
  });

  const handlerFamilies: readonly Step[] = [
    { name: 'page requests', run: () => registerPageRequests(desktop) },
    {
      name: 'preferences',
      run: () => registerUserPreferencesHandlers({ quit, mainWindow: currentMainWindow, desktop }),
    },
    {
      name: 'seasonal icon',
      run: () => registerSeasonalIconHandlers({ mainWindow: currentMainWindow, desktop }),
    },
    {
      name: 'server list',
      run: () =>
        registerServerListHandlers({
          isServerActive,
          stopExistingServer,
          endServiceOfFolder,
          startWatchers,
          stopWatchersAsync,
          syncSettings,
        }),
    },
    { name: 'server folders', run: () => registerServerDirectoryHandler(desktop) },
    { name: 'server icons', run: () => registerServerIconHandlers() },
    {
      name: 'server properties',
      run: () => followPropertiesFiles({ onServerFileChange, onServerFilesWatched }),
    },
    { name: 'live servers', run: () => registerServerLiveHandlers() },
    {
      name: 'start and stop of servers',
      run: () => registerServerRunHandlers({ mainWindow: currentMainWindow, desktop }),
    },
    { name: 'server logs', run: () => registerServerLogsHandlers() },
    { name: 'Java', run: () => registerJavaHandlers(desktop) },
    { name: 'game versions', run: () => registerMinecraftVersionHandlers() },
    { name: 'new servers', run: () => registerMinecraftHandlers() },
    { name: 'this computer', run: () => registerSystemInfoHandler() },
  ];

  await walk(
    'Start',
    [
      { name: 'failure log', run: () => errorRingBufferService.initialize(), waited: 'no' },
      { name: 'preferences', run: () => userPreferencesService.initialize() },
      { name: 'old logs', run: () => cleanupOldLogs(application.userDataDir) },
      // What an earlier run has left goes before the window can begin anything new in its place.
      { name: 'unfinished servers', run: runUnfinishedServerCleanupOnStartup, waited: 'no' },
      {
        name: 'left-over downloads',
        run: () =>
          rm(join(application.userDataDir, 'curseforge-server-creation-cache'), {
            recursive: true,
            force: true,
          }),
        waited: 'no',
      },
      // The page finds every handler in place, and one family that fails takes no other with it.
      ...handlerFamilies,
      { name: 'messages of the page', run: () => listenToPage(deepLinks) },
      { name: 'window', run: () => createWindow(host), onFailure: 'ends' },
      { name: 'window before the user', run: whenWindowSettled },
      {
        name: 'tray',
        run: () => openTray({ desktop, mainWindow: currentMainWindow, quit, servers: serversForTray }, host),
        // A desktop may take its time to answer, or have no tray at all.
        waited: 'no',
      },
      { name: 'links', run: () => desktop.registerUrlScheme(DEEP_LINK_SCHEME, application.launcher) },
      { name: 'left-over temporary files', run: cleanupTempFiles, waited: 'no' },
      { name: 'analytics', run: () => analyticsService.initialize(), waited: 'no' },
    ],
    { on: undefined },
  );
}

start().catch((error: unknown) => {
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
});
