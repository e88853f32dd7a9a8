import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerRecord } from '#shared/types/server-record';
import { showSettingsSaved } from '../../../hooks/show-settings-saved';
import { toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { bytesOf } from '../../../lib/icon-pictures';
import { t } from '../../../locales/i18n';
import { useServerPropertiesStore } from '../../../stores/useServerPropertiesStore';
import { renamedMotd } from './renamed-motd';
import { messageKeyOf } from './server-message';
import { updateServer, writeProperties } from './write-properties';

/** Messages are saved one after the other, in the order of the user's changes. */
let lastMotd: Promise<unknown> = Promise.resolve();

/** Resolves with whether the message is saved. The user is told of a failure. */
function writeMotd(server: ServerRecord, motd: string): Promise<boolean> {
  const saving = lastMotd.then(async () => {
    try {
      await writeProperties(server, { [messageKeyOf(server)]: motd });
      return true;
    } catch (problem) {
      toastFailure(t('dashboard:editServer.failedToSaveMOTD'), problem);
      return false;
    }
  });
  lastMotd = saving;
  return saving;
}

/** Saves the server's message at once, and tells the user the result. */
export async function saveMotd(server: ServerRecord, motd: string): Promise<void> {
  const isSaved = await writeMotd(server, motd);
  if (isSaved) showSettingsSaved(server.id, t('dashboard:editServer.serverMessageUpdated'));
}

/** Updates the name in the server's message. Resolves with whether the message has changed. */
async function renameInMotd(server: ServerRecord, name: string): Promise<boolean> {
  await lastMotd;
  const motd = useServerPropertiesStore.getState().byServer.get(server.id)?.[messageKeyOf(server)];
  if (typeof motd !== 'string') return false;
  const renamed = renamedMotd(motd, server.name, name);
  return renamed !== motd && writeMotd(server, renamed);
}

/** Saves the icon in the server's folder, and returns it as stored. */
async function saveIcon({ serverPath }: ServerRecord, icon: string): Promise<string> {
  if (!serverPath) throw new Error(t('dashboard:editServer.serverPathNotFoundDesc'));
  const inputImagePath = await host().saveTempFile(bytesOf(icon));
  const saved = await host().ipc.invoke(IPC_CHANNELS.SAVE_SERVER_ICON, {
    inputImagePath,
    serverDirectory: serverPath,
  });
  if (!saved.success) throw saved;
  return saved.iconDataUri;
}

interface ServerCardChange {
  /** The new name, in the form in which it is stored. Undefined if the user has not changed it. */
  readonly name?: string;
  /** Undefined if the icon does not change. */
  readonly icon?: string;
}

/**
 * Saves the name and icon of a server, and then updates the name in its message. Resolves with true if name and icon
 * are saved.
 */
export async function saveServerCard(
  server: ServerRecord,
  { name, icon }: ServerCardChange,
): Promise<boolean> {
  let stored: string | undefined;
  try {
    if (icon) stored = await saveIcon(server, icon);
  } catch (problem) {
    toastFailure(t('dashboard:editServer.errorSavingIcon'), problem);
    return false;
  }
  try {
    if (name || stored)
      await updateServer(server.id, { ...(name && { name }), ...(stored && { icon: stored }) });
  } catch (problem) {
    toastFailure(t('dashboard:serversList.updateFailed'), problem);
    return false;
  }
  const isMotdNew = name !== undefined && (await renameInMotd(server, name));
  const title = t('dashboard:editServer.serverCardUpdated');
  // A running game has read its icon and its message already.
  if (stored || isMotdNew) showSettingsSaved(server.id, title);
  else toast.success(title);
  return true;
}
