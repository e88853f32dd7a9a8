/*
 * Brings the application up by running one list of named steps, with the host as the object that
 * they receive. The front of the list hooks later starts, holds back requests and loads
 * preferences; then the request handlers of the services are registered and the window is opened.
 * Work such as preparing servers, opening the tray and checking for updates stands further down,
 * so that the window comes first. A step refers to its prerequisites in `after` by the exact name
 * of another step, so renaming one means changing those strings too. The functions at the end are
 * steps that need more than one line.
 */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { delayRequestsUntil } from '#node/http';
import { runSteps, type Step } from '#node/steps';
import { application, LINK_SCHEME } from '../application';
import { extractDeepLinkFromArgv } from '../lifecycle/deep-links';
import type { Host } from '../lifecycle/host';
import {
  bringToFront,
  createWindow,
  currentMainWindow,
  listeningWindow,
  listenToPage,
  runWhenPageListens,
  whenWindowReady,
} from '../lifecycle/main-window';
import { registerPageRequests } from '../lifecycle/page-requests';
import { listenForUnsavedChanges, quitOrAsk } from '../lifecycle/quit-question';
import { writeStartScript } from '../lifecycle/start-script';
import { openTray } from '../lifecycle/tray-at-start';
import { registerTypedPaths, withTypedPaths } from '../lifecycle/typed-path';
import { analyticsService } from '../services/app/analytics';
import { removeOldLogs, shortenTunnelLog } from '../services/app/app-log';
import { sendToRenderer } from '../services/app/broadcast';
import { registerDiagnosticsHandlers } from '../services/app/diagnostics';
import {
  engagementService,
  registerAnalyticsHandlers,
  registerEngagementHandlers,
} from '../services/app/engagement';
import { errorRingBufferService } from '../services/app/failures';
import {
  registerUserPreferencesHandlers,
  renewOpenAtLogin,
  userPreferencesService,
} from '../services/app/preferences';
import { initializeDiscordRPC } from '../services/app/presence';
import { registerProductStatusHandlers } from '../services/app/product-status';
import { registerSeasonalIconHandlers } from '../services/app/seasonal-icon';
import { registerSystemInfoHandler } from '../services/app/system-info';
import { registerUpdateHandlers, startUpdateChecks } from '../services/app/updates';
import { registerCatalogueHandlers } from '../services/content/catalogues';
import { registerCurseForgeHandlers } from '../services/content/curseforge';
import { finishRemovals, registerInstalledContentHandlers } from '../services/content/installed';
import { registerJarHandlers } from '../services/content/jars';
import { registerModpackHandlers } from '../services/content/packs';
import { checkMinecraftAccounts, registerMinecraftAccountIpcHandlers } from '../services/game/accounts';
import { registerClientLauncherHandlers, removeAccountFile } from '../services/game/launch';
import { registerAgentHandlers, startTunnelAgent } from '../services/network/agent';
import { registerNetworkDiagnosisHandlers } from '../services/network/diagnosis';
import { followFriends } from '../services/network/exposure';
import { registerGeyserHandlers } from '../services/network/geyser';
import { registerPlayitPingHandlers } from '../services/network/latency';
import { registerReachabilityHandlers } from '../services/network/reachability';
import { registerTunnelHandlers } from '../services/network/tunnels';
import { registerVoiceChatHandlers } from '../services/network/voice-chat';
import { announceStoredAccount, registerAccountHandlers, resumeSession } from '../services/online/account';
import { registerFriendsHandlers } from '../services/online/friends';
import { registerInvitationHandlers } from '../services/online/invitations';
import { registerMirrorHandlers } from '../services/online/mirror';
import { registerPublicServersHandlers } from '../services/online/public-servers';
import { deleteRowsOfRemovedServers } from '../services/online/server-rows';
import { registerLocalSetupHandlers } from '../services/online/shared-settings';
import { registerSharedWorldHandlers } from '../services/online/shared-worlds';
import { registerBackupHandlers } from '../services/servers/backups';
import { finishInterruptedFolderWork, registerMinecraftHandlers } from '../services/servers/creation';
import { registerServerIconHandlers } from '../services/servers/icons';
import { cleanupTempFiles, registerJavaHandlers } from '../services/servers/java';
import { registerServerDirectoryHandler, registerServerListHandlers } from '../services/servers/list';
import {
  onServerFileChange,
  onServerFilesWatched,
  registerServerLiveHandlers,
  startWatchers,
  stopWatchersAsync,
} from '../services/servers/live';
import { registerServerLogsHandlers } from '../services/servers/logs';
import { registerPlayerHandlers } from '../services/servers/players';
import { followPropertiesFiles } from '../services/servers/properties';
import { registerResourcePackHandlers } from '../services/servers/resource-packs';
import {
  endServiceOfFolder,
  finishInterruptedRestore,
  isServerActive,
  registerServerRunHandlers,
  serversForTray,
  stopExistingServer,
  syncSettings,
} from '../services/servers/running';
import { registerTaskHandlers } from '../services/servers/tasks';
import { registerMinecraftVersionHandlers } from '../services/servers/versions';
import { registerWorldHandlers } from '../services/servers/worlds';
import type { PowerEvent } from '../shell';
import { text } from '../texts';
import { accountWorkflows, createServer, prepareServer, serverWorkflows } from '.';
import { fillWindow, startServerSteps } from './fill-window';
import { launchGame } from './launch-game';
import { restoreBackup } from './restore-backup';
import { updateParts } from './update';

/**
 * A function, not a window. The handlers are registered ahead of the step "open window", so they
 * get a way to ask for the window at the moment of use. A window captured here would be missing,
 * or would go stale once it is replaced.
 */
const mainWindow = currentMainWindow;

/** Registers the request handlers of all families. A failure in one does not affect the others. */
const handlerFamilies: readonly Step<Host>[] = [
  { name: 'page requests', run: ({ desktop }) => registerPageRequests(desktop) },
  { name: 'typed paths', run: registerTypedPaths },
  { name: 'unsaved changes', run: listenForUnsavedChanges },
  {
    name: 'requests for preferences',
    run: (host) => {
      // `listeningWindow()` is evaluated when the user quits, not when the handlers are
      // registered, because at registration the window has not been opened yet.
      const quit = () => quitOrAsk(host, listeningWindow());
      registerUserPreferencesHandlers({ quit, mainWindow, desktop: host.desktop });
    },
  },
  { name: 'updates', run: (host) => registerUpdateHandlers(updateParts(host)) },
  { name: 'seasonal icon', run: ({ desktop }) => registerSeasonalIconHandlers({ mainWindow, desktop }) },
  {
    name: 'server list',
    // The functions come from the modules for live and running servers and are handed over here,
    // so this step is where the list gets its means to stop servers, end their services and pause
    // the watchers. The test hosts make the same connection by spreading both modules whole, so a
    // new function in this object has to be exported by one of the two.
    run: () =>
      registerServerListHandlers({
        isServerActive,
        stopExistingServer,
        endServiceOfFolder,
        finishInterruptedRestore,
        startWatchers,
        stopWatchersAsync,
        syncSettings,
      }),
  },
  { name: 'server folders', run: ({ desktop }) => registerServerDirectoryHandler(desktop) },
  { name: 'server icons', run: () => registerServerIconHandlers() },
  {
    name: 'server properties',
    run: () => followPropertiesFiles({ onServerFileChange, onServerFilesWatched }),
  },
  { name: 'live servers', run: () => registerServerLiveHandlers() },
  {
    name: 'start and stop of servers',
    // The workflows are a parameter and not fixed in the service. The test host uses this to put a
    // pause after each step of `start`, and a change to this option has to keep that possible.
    run: ({ desktop }) => registerServerRunHandlers({ mainWindow, desktop, workflows: serverWorkflows }),
  },
  { name: 'backups', run: () => registerBackupHandlers({ restoreWorkflow: restoreBackup }) },
  { name: 'scheduled tasks', run: registerTaskHandlers },
  { name: 'players', run: registerPlayerHandlers },
  { name: 'resource packs', run: () => registerResourcePackHandlers() },
  { name: 'server logs', run: () => registerServerLogsHandlers() },
  { name: 'Java', run: ({ desktop }) => registerJavaHandlers(desktop) },
  { name: 'game versions', run: () => registerMinecraftVersionHandlers() },
  { name: 'worlds of the player', run: ({ desktop }) => registerWorldHandlers(desktop) },
  { name: 'catalogues of mods', run: registerCatalogueHandlers },
  { name: 'files of CurseForge', run: registerCurseForgeHandlers },
  { name: 'jars of servers', run: registerJarHandlers },
  { name: 'mods and plugins of servers', run: registerInstalledContentHandlers },
  { name: 'modpacks of the player', run: ({ desktop }) => registerModpackHandlers(desktop) },
  {
    name: 'new servers',
    // "open window" names this step in its `after`, so these handlers are in place before the
    // window is created, and a slow registration here delays the window.
    run: () => registerMinecraftHandlers({ workflow: createServer, preparation: prepareServer }),
  },
  { name: 'tunnels', run: registerTunnelHandlers },
  { name: 'latency of tunnel regions', run: registerPlayitPingHandlers },
  { name: 'network diagnosis', run: registerNetworkDiagnosisHandlers },
  { name: "state of the product's services", run: registerProductStatusHandlers },
  { name: 'reachability', run: registerReachabilityHandlers },
  { name: 'Geyser', run: registerGeyserHandlers },
  { name: 'voice chat', run: registerVoiceChatHandlers },
  { name: 'account for tunnels', run: ({ desktop }) => registerAgentHandlers(desktop) },
  { name: 'local copy of backend rows', run: registerMirrorHandlers },
  { name: 'setup of shared worlds', run: registerLocalSetupHandlers },
  { name: 'friends', run: registerFriendsHandlers },
  { name: "friends' access to servers", run: followFriends },
  { name: 'invitations', run: registerInvitationHandlers },
  { name: 'public servers', run: registerPublicServersHandlers },
  {
    name: 'account',
    // `originalLink` is taken out of `deepLinks` as a bare function, so it has to work without
    // that object as its `this`.
    run: ({ desktop, deepLinks: { originalLink } }) =>
      registerAccountHandlers({ desktop, originalLink, workflows: accountWorkflows }),
  },
  { name: 'Minecraft accounts', run: registerMinecraftAccountIpcHandlers },
  { name: 'launching the game', run: () => registerClientLauncherHandlers({ workflow: launchGame }) },
  { name: 'shared worlds', run: registerSharedWorldHandlers },
  { name: 'rows of removed servers', run: deleteRowsOfRemovedServers },
  { name: 'system information', run: () => registerSystemInfoHandler() },
  { name: 'report for support', run: registerDiagnosticsHandlers },
  { name: 'analytics of the page', run: registerAnalyticsHandlers },
  { name: 'usage messages of the page', run: () => registerEngagementHandlers(mainWindow) },
];

/** The browser for the window starts at the same time as these steps. */
export const startSteps: readonly Step<Host>[] = [
  { name: 'handle later starts', run: handleSecondStarts },
  { name: 'delay requests until window is ready', run: () => delayRequestsUntil(whenWindowReady()) },
  { name: 'failure log', run: () => errorRingBufferService.initialize(), mode: 'background' },
  { name: 'preferences', run: () => userPreferencesService.initialize(), limitMs: 2000 },
  { name: 'finish interrupted mod removals', run: finishRemovals, mode: 'background' },
  { name: 'remove leftover downloads', run: removeDownloads, mode: 'background' },
  { name: 'remove leftover launcher sign-in', run: removeAccountFile, mode: 'background' },
  ...handlerFamilies,
  // In the background, because starting, moving or removing a server waits for its own folder.
  { name: 'finish interrupted folder work', run: finishInterruptedFolderWork, mode: 'background' },
  { name: 'announce stored account', run: announceStoredAccount, mode: 'background' },
  { name: 'listen to page', run: ({ deepLinks }) => listenToPage(deepLinks, fillWindow) },
  {
    name: 'open window',
    // Listening comes before creation, since a page that reports early would otherwise go unheard.
    // The wait for preferences is bounded by that step's own limit of 2000 ms. This is the one
    // step in the list that sets `onFailure` to abort: without a window there is nothing to show
    // the rest of the start in.
    run: (host) => createWindow(host, host.firstWindow),
    after: ['preferences', 'new servers', 'listen to page'],
    onFailure: 'abort',
  },
  // Other startup work waits until the window is shown.
  { name: 'wait for window', run: whenWindowReady, after: ['open window'] },
  { name: 'prepare servers', run: startServerSteps, mode: 'background' },
  { name: 'resume session', run: resumeSession, after: ['account'], mode: 'background' },
  {
    name: 'check game accounts',
    run: checkMinecraftAccounts,
    after: ['wait for window'],
    mode: 'background',
    limitMs: 30_000,
  },
  { name: 'shorten tunnel agent log', run: () => shortenTunnelLog(application.userDataDir), limitMs: 2000 },
  {
    name: 'start tunnel agent',
    run: startTunnelAgent,
    after: ['shorten tunnel agent log', 'account for tunnels'],
    mode: 'background',
  },
  // In the background, because a desktop may respond slowly or have no tray.
  {
    name: 'open tray',
    run: (host) => {
      // Looks up the window at the time of the click, as the preferences handlers do, because the
      // page may have been opened or closed since the tray appeared.
      const quit = () => quitOrAsk(host, listeningWindow());
      // The order in this object matters. `quit` stands after `...host` and so replaces the host's
      // own `quit`, which sends the tray's command through `quitOrAsk`. With the two swapped, the
      // tray would quit without that question. The second argument is the host as the step
      // received it, still with its original `quit`.
      return openTray({ ...host, quit, mainWindow, runWhenPageListens, servers: serversForTray }, host);
    },
    mode: 'background',
  },
  { name: 'listen for system shutdown', run: listenForShutdown },
  { name: 'write start script', run: writeStartScript },
  {
    name: 'register links',
    // Once the scheme is registered, a link opened elsewhere can arrive as an argument of a second
    // start, where `handleSecondStarts` picks it out of `argv`.
    run: ({ desktop }) => desktop.registerUrlScheme(LINK_SCHEME, application.program),
    after: ['write start script'],
    mode: 'background',
    limitMs: 10_000,
  },
  {
    name: 'start at login',
    // Waits for the same script as "register links" but not for that step, so a slow registration
    // of links does not hold this one up.
    run: ({ desktop }) => renewOpenAtLogin(desktop),
    after: ['write start script'],
    mode: 'background',
    limitMs: 10_000,
  },
  { name: 'remove temporary files', run: cleanupTempFiles, mode: 'background' },
  { name: 'remove old logs', run: () => removeOldLogs(application.userDataDir), mode: 'background' },
  { name: 'analytics', run: () => analyticsService.initialize(), mode: 'background' },
  { name: 'usage statistics', run: () => engagementService.init(), mode: 'background' },
  { name: 'Discord', run: initializeDiscordRPC, mode: 'background' },
  { name: 'start update checks', run: startUpdateChecks, mode: 'background' },
];

export async function startApplication(host: Host): Promise<void> {
  // The spread creates a new object: the steps see the wrapped desktop, while the caller's host
  // keeps the plain one. Code that must accept typed paths therefore has to use the host from its
  // step. A spread copies own properties only, so a host whose functions sit on a class prototype
  // would lose them here.
  await runSteps('Start', startSteps, { context: { ...host, desktop: withTypedPaths(host.desktop) } });
}

/** A second start of the application passes on its link and shows this window. */
function handleSecondStarts(host: Host): void {
  host.lock.onSecondStart((argv) => {
    // During quitting the link is dropped and the window stays where it is, as showing it again
    // would work against the shutdown.
    if (application.isQuiting) return;
    // Runs for a second start without a link as well, so `handleDeepLink` has to accept whatever
    // the extraction returns for such arguments.
    host.deepLinks.handleDeepLink(extractDeepLinkFromArgv(argv));
    // The callback does not wait for this promise, so a rejection is caught here and logged.
    // Otherwise it would surface as an unhandled rejection.
    bringToFront(host).catch((error) =>
      console.error('[Window] Could not bring the window to the front:', error),
    );
  });
}

/**
 * Takes the host's own `quit` and not `quitOrAsk`, so the end of the system session does not wait
 * for an answer about unsaved changes. The subscription carries a translated text, which is why it
 * is replaced whenever the language changes.
 */
function listenForShutdown({ desktop, quit }: Host): void {
  // Goes through `runWhenPageListens`, because a message sent before the page listens would be
  // lost.
  const warn = () => runWhenPageListens(() => sendToRenderer('SHUTDOWN_UNHEARD'));
  const onPower = (event: PowerEvent) => {
    // The usage statistics hear of the event before `quit` begins. Events other than "shutdown" go
    // no further than this call.
    engagementService.onPower(event);
    if (event === 'shutdown') quit('system');
  };
  const listen = () => desktop.onPower(onPower, text('main.sessionEnd.savingWorlds'), warn);
  let stop = listen();
  userPreferencesService.onChange(({ before, now }) => {
    // Other preferences change through the same callback. They leave the text as it is, so the
    // subscription is kept.
    if (before.language === now.language) return;
    // The old subscription ends before the new one begins, otherwise one shutdown would call
    // `onPower` twice. `stop` is then reassigned so that the next change ends the current
    // subscription: after two changes of language, `listen` has run three times, `stop` twice, and
    // one subscription remains.
    stop();
    stop = listen(); // passes the text in the new language
  });
}

function removeDownloads(): Promise<void> {
  const folder = join(application.userDataDir, 'curseforge-server-creation-cache');
  // `force` makes a missing folder count as success, which is the usual case after a start with
  // nothing left over. `recursive` removes the folder with its contents.
  return rm(folder, { recursive: true, force: true });
}
