/*
 * Answers the page's requests about preferences by reading from and writing to the preferences
 * service. Reads fill in a default where some values are missing, and writes go through `save`,
 * which passes a storage failure on to the page unless a handler catches it. Two settings also act
 * outside the file, and there the order matters: the login item changes before its setting is
 * stored, while the close behavior is stored before the window closes. The command history is
 * shared state of this module and bypasses the service.
 */
import { isAbsolute, normalize } from 'node:path';
import { messageOf } from '#node/errors';
import { isPlayitCreationRegion } from '#shared/rules/tunnel-regions';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, handlePlain } from '../../../channels';
import type { Desktop, ShellWindow } from '../../../shell';
import { checkPlaceForServer, evaluateForbiddenServerDirectory } from '../../servers/folders';
import { hasTray, hideToTray } from '../tray';
import { setOpenAtLogin } from './open-at-login';
import type { UserPreferencesService } from './service';

interface PreferenceParts {
  /** Begins the ordered end of the application. */
  readonly quit: () => void;
  /**
   * Called at each request, because the window can be absent or replaced after registration.
   */
  readonly mainWindow: () => ShellWindow | undefined;
  /**
   * Used on systems other than Linux, where `setOpenAtLogin` writes an autostart file instead.
   */
  readonly desktop: Pick<Desktop, 'setLoginItem'>;
}

/**
 * Counts the commands that remain after blank and invalid ones are dropped.
 */
const COMMAND_HISTORY_LENGTH = 20;

/** Commands that the user typed into the consoles, oldest first. Kept in memory only. */
let inMemoryCommandHistory: readonly string[] = [];

/**
 * Throws at the first check that fails and returns nothing, so a caller must await it before it
 * stores the path.
 */
async function checkDefaultServerFolder(path: unknown): Promise<void> {
  // `normalize` resolves parts such as "..", but it does not make a relative path absolute:
  // "servers" stays relative and is refused.
  if (typeof path !== 'string' || !isAbsolute(normalize(path))) {
    throw new Error('Default server directory must be an absolute path');
  }
  const verdict = evaluateForbiddenServerDirectory(path);
  if (verdict.forbidden) {
    throw new Error(
      `Invalid default directory (blocked: ${verdict.label}). Choose a folder outside system, Documents, and app install locations.`,
    );
  }
  await checkPlaceForServer(normalize(path));
}

/** Registers the handlers for preferences. To react to a changed value, listen to the service instead. */
export async function registerPreferenceChannels(
  preferences: UserPreferencesService,
  { quit, mainWindow, desktop }: PreferenceParts,
): Promise<void> {
  // Awaited before the first channel is registered, so no request meets a service without loaded
  // values. If it rejects, no channel is registered.
  await preferences.initialize();

  /** Stores a value and answers true. Throws when the value was not stored. */
  const save = async (...change: Parameters<typeof preferences.set>): Promise<true> => {
    await preferences.set(...change);
    return true;
  };

  handle(IPC_CHANNELS.USER_PREFERENCES_GET, () => preferences.getAll());
  handlePlain(IPC_CHANNELS.USER_PREFERENCES_SET, async (_event, key, value) => {
    // The region is the one value checked here; other keys go to the service as they are.
    if (key === 'defaultPlayitRegion' && !isPlayitCreationRegion(value)) {
      throw new Error('Invalid Playit tunnel region');
    }
    await save(key, value);
  });

  handle(IPC_CHANNELS.SAVE_DEFAULT_SERVER_DIRECTORY, async (_event, path) => {
    await checkDefaultServerFolder(path);
    return save('defaultServerDirectory', path);
  });

  handle(IPC_CHANNELS.GET_CLOSE_BEHAVIOR, () => preferences.get('closeBehavior'));
  handle(IPC_CHANNELS.SAVE_CLOSE_BEHAVIOR, (_event, behavior) => save('closeBehavior', behavior));
  handlePlain(IPC_CHANNELS.APPLY_CLOSE_BEHAVIOR_AND_CLOSE, async (_event, behavior: unknown) => {
    if (typeof behavior !== 'string' || !behavior) {
      throw new Error('Failed to save close behavior: Invalid close behavior provided');
    }
    // Looked up before storing, so that a request without a window leaves the setting unchanged.
    const window = mainWindow();
    if (!window) throw new Error('No main window found');
    // On a full disk the setting cannot be stored. The window closes anyway, and the user is asked again next time.
    await save('closeBehavior', behavior).catch((error) =>
      console.error('[UserPreferences] Could not store the close behavior:', messageOf(error)),
    );
    if (behavior === 'quit') quit();
    else if (behavior === 'tray') await hideToTray(window);
  });
  handle(IPC_CHANNELS.HAS_TRAY, () => hasTray());

  // `Boolean` makes sure that a boolean is stored: a missing argument, for example, becomes false.
  handle(IPC_CHANNELS.ANALYTICS_SET_ENABLED, (_event, on) => save('analyticsEnabled', Boolean(on)));
  handle(IPC_CHANNELS.DISCORD_PRESENCE_SET_ENABLED, (_event, on) =>
    save('discordPresenceEnabled', Boolean(on)),
  );
  handle(IPC_CHANNELS.DISCORD_SHOW_SERVERS, (_event, on) => save('discordShowServers', Boolean(on)));
  handle(IPC_CHANNELS.DISCORD_SHOW_SITE_LINK, (_event, on) => save('discordShowSiteLink', Boolean(on)));

  // `??` replaces null and undefined only, so a stored value is returned as it is.
  handle(IPC_CHANNELS.GET_UPDATE_CHANNEL, async () => (await preferences.get('updateChannel')) ?? 'latest');
  handle(IPC_CHANNELS.SAVE_UPDATE_CHANNEL, (_event, channel) => save('updateChannel', channel));
  handle(
    IPC_CHANNELS.GET_AUTO_UPDATES_ENABLED,
    async () => (await preferences.get('autoUpdatesEnabled')) ?? true,
  );
  handle(IPC_CHANNELS.SAVE_AUTO_UPDATES_ENABLED, (_event, on) => save('autoUpdatesEnabled', Boolean(on)));

  handle(IPC_CHANNELS.GET_OPEN_ON_STARTUP, async () => (await preferences.get('openOnStartup')) ?? false);
  handle(IPC_CHANNELS.SAVE_OPEN_ON_STARTUP, async (_event, on) => {
    // Read before anything changes, because the handler needs it to undo the login item.
    const before = (await preferences.get('openOnStartup')) ?? false;
    // First, because the system may refuse; then the setting stays unchanged.
    await setOpenAtLogin(Boolean(on), desktop);
    try {
      // The `await` is needed: without it, a rejected promise would leave the function without
      // passing through `catch`, and the login item would no longer match the setting.
      return await save('openOnStartup', Boolean(on));
    } catch (error) {
      // The page still gets the storage error, once the login item is back in its earlier state.
      await setOpenAtLogin(before, desktop);
      throw error;
    }
  });

  handle(IPC_CHANNELS.GET_COMMAND_HISTORY, () => inMemoryCommandHistory);
  handle(IPC_CHANNELS.SET_COMMAND_HISTORY, (_event, commands) => {
    // The earlier history stays as it was.
    if (!Array.isArray(commands)) return false;
    // The new list replaces the old one. An empty array makes `flatMap` drop the item, so "  " and
    // 7 vanish while " say 1 " becomes "say 1".
    inMemoryCommandHistory = commands
      .flatMap((command: unknown) => (typeof command === 'string' ? command.trim() || [] : []))
      .slice(-COMMAND_HISTORY_LENGTH);
    return true;
  });

  // `||` also turns an empty text into null.
  handle(IPC_CHANNELS.GET_LAST_SEEN_VERSION, async () => (await preferences.get('lastSeenVersion')) || null);
  handlePlain(IPC_CHANNELS.SAVE_LAST_SEEN_VERSION, async (_event, version) => {
    if (typeof version === 'string') await save('lastSeenVersion', version);
  });
}
