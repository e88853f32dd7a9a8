import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerRecord } from '#shared/types/server-record';
import { toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { t } from '../../../locales/i18n';
import { useServerPropertiesStore } from '../../../stores/useServerPropertiesStore';
import { bytesOf } from './pictures';
import { renamedMotd } from './renamed-motd';
import { messageKeyOf } from './server-message';
import { updateServer, writeProperties } from './write-properties';

/** Messages are saved one after the other, in the order of the user's changes. */
let lastMotd: Promise<unknown> = Promise.resolve();

/** Saves the server's message at once, and tells the user the result. */
export function saveMotd(server: ServerRecord, motd: string): Promise<void> {
  const saving = lastMotd.then(async () => {
    try {
      await writeProperties(server, { [messageKeyOf(server)]: motd });
      toast.success(t('dashboard:editServer.serverMessageUpdated'));
    } catch (problem) {
      toastFailure(t('dashboard:editServer.failedToSaveMOTD'), problem);
    }
  });
  lastMotd = saving;
  return saving;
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
  /** The new name, in the form in which it is stored. */
  readonly name: string;
  /** Undefined if the icon does not change. */
  readonly icon?: string;
}

/**
 * Saves the name and icon of a server, and updates the name in its message. Resolves with true if all of it
 * worked.
 */
export async function saveServerCard(
  server: ServerRecord,
  { name, icon }: ServerCardChange,
): Promise<boolean> {
  await lastMotd;
  const motd = useServerPropertiesStore.getState().byServer.get(server.id)?.[messageKeyOf(server)];
  const renamed = typeof motd === 'string' ? renamedMotd(motd, server.name, name) : motd;
  // A message that cannot be saved must not prevent the new name.
  if (typeof renamed === 'string' && renamed !== motd) await saveMotd(server, renamed);
  let stored: string | undefined;
  try {
    if (icon) stored = await saveIcon(server, icon);
  } catch (problem) {
    toastFailure(t('dashboard:editServer.errorSavingIcon'), problem);
    return false;
  }
  try {
    if (name !== server.name || stored)
      await updateServer(server.id, { name, ...(stored && { icon: stored }) });
  } catch (problem) {
    toastFailure(t('dashboard:serversList.updateFailed'), problem);
    return false;
  }
  toast.success(t('dashboard:editServer.serverCardUpdated'));
  return true;
}
