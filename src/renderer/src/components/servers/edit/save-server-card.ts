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

/** Messages are written in the order in which they were applied. */
let lastMotd: Promise<unknown> = Promise.resolve();

/** Stores the message of a server at once, and says how that went. */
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

/** Puts the icon into the server's folder, and answers it as the folder has it. */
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
  /** As it is stored. */
  readonly name: string;
  /** Absent where it stays as it is. */
  readonly icon?: string;
}

/** Gives a server another name and icon, and its message the name. Answers whether all of it worked. */
export async function saveServerCard(
  server: ServerRecord,
  { name, icon }: ServerCardChange,
): Promise<boolean> {
  await lastMotd;
  const motd = useServerPropertiesStore.getState().byServer.get(server.id)?.[messageKeyOf(server)];
  const renamed = typeof motd === 'string' ? renamedMotd(motd, server.name, name) : motd;
  // A message that could not be written keeps nobody from the new name.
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
