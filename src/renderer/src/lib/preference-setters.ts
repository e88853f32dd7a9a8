import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { CloseBehavior, UpdateChannel } from '#shared/types/preferences';
import { host } from './host';
import { writeLocal } from './local-store';

/*
 * All screens change preferences through these functions. The new value returns with the host's next
 * snapshot, which the preference store receives. A setter rejects when the host refuses the value, unless its
 * comment says otherwise.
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

/** Also stores the language in the window, for the first screen of the next start. Never rejects. */
export async function setLanguage(language: string): Promise<void> {
  writeLocal('language', language);
  try {
    await host().ipc.invoke(IPC_CHANNELS.USER_PREFERENCES_SET, 'language', language);
  } catch {
    // The copy in the window is enough until the next change.
  }
}
