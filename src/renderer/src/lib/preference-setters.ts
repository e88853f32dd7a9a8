import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { CloseBehavior, UpdateChannel } from '#shared/types/preferences';
import { host } from './host';
import { writeLocal } from './local-store';

/*
 * How every screen changes a preference. The new value comes back with the host's next snapshot, which the
 * preference store takes in. A setter rejects when the host refuses, unless it says otherwise.
 */

export async function setOpenOnStartup(enabled: boolean): Promise<void> {
  await host().ipc.invoke(IPC_CHANNELS.SAVE_OPEN_ON_STARTUP, enabled);
}

export async function setDefaultServerDirectory(directory: string): Promise<void> {
  await host().ipc.invoke(IPC_CHANNELS.SAVE_DEFAULT_SERVER_DIRECTORY, directory);
}

export async function setCloseBehavior(closeBehavior: CloseBehavior): Promise<void> {
  await host().ipc.invoke(IPC_CHANNELS.SAVE_CLOSE_BEHAVIOR, closeBehavior);
}

export async function setAnalyticsEnabled(enabled: boolean): Promise<void> {
  await host().analytics.setAnalyticsEnabled(enabled);
}

export async function setDiscordPresenceEnabled(enabled: boolean): Promise<void> {
  await host().ipc.invoke(IPC_CHANNELS.DISCORD_PRESENCE_SET_ENABLED, enabled);
}

export async function setDiscordShowServers(show: boolean): Promise<void> {
  await host().ipc.invoke(IPC_CHANNELS.DISCORD_SHOW_SERVERS, show);
}

export async function setDiscordShowSiteLink(show: boolean): Promise<void> {
  await host().ipc.invoke(IPC_CHANNELS.DISCORD_SHOW_SITE_LINK, show);
}

export async function setUpdateChannel(channel: UpdateChannel): Promise<void> {
  await host().ipc.invoke(IPC_CHANNELS.SAVE_UPDATE_CHANNEL, channel);
}

export async function setAutoUpdatesEnabled(enabled: boolean): Promise<void> {
  await host().saveAutoUpdatesEnabled(enabled);
}

/** Keeps a copy in the window, from which the first screen takes its language, and never rejects. */
export async function setLanguage(language: string): Promise<void> {
  writeLocal('language', language);
  try {
    await host().ipc.invoke(IPC_CHANNELS.USER_PREFERENCES_SET, 'language', language);
  } catch {
    // The window's copy is enough until the next time.
  }
}
