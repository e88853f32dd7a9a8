/*
 * Syncs the settings of shared servers between members: the properties, the player lists, the scheduled tasks and parts of
 * the server record. `world-transfer` syncs the files of the world.
 */
import { messageOf } from '#node/errors';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handlePlain } from '../../../channels';
import { onServerRemoved } from '../../servers/list';
import type { Account } from '../account';
import { setFindColumnsChangedElsewhere } from '../server-rows';
import { NO_VALUES } from './compare-settings';
import { setUpLocally } from './local-setup';
import { SettingsNote } from './settings-note';
import { columnsChangedSince } from './shared-record';
import { SharedSettings } from './shared-settings';

export { leaveWithoutNotice } from './lost-access';
export { encodePrepareMetadataFromLocalServer } from './prepare-metadata';
export { modsNeverUploaded, receivedWorldName } from './received-names';
export { fileOf, SERVER_CONFIG_FILES, shareableText } from './settings-files';
export { setMetadataValue } from './sync-records';

let followed: SharedSettings | undefined;

/** Syncs the settings until the user signs out. Resolves after the first comparison of all servers. */
export async function followSharedSettings({ user, data, signal }: Account): Promise<void> {
  await data;
  const settings = new SharedSettings(user.id, signal);
  followed = settings;
  signal.addEventListener('abort', () => {
    if (followed === settings) followed = undefined;
  });
  await settings.follow().catch((error) => {
    if (!signal.aborted)
      console.error('[propertiesSync] Could not start the sync of shared settings:', messageOf(error));
  });
}

/** Reads and applies the other members' settings. Fails when the backend does not respond. */
export const fetchSharedSettings = async (serverId: string): Promise<void> => followed?.fetch(serverId);

export function registerLocalSetupHandlers(): void {
  onServerRemoved(({ id }) => new SettingsNote(id).forget());
  setFindColumnsChangedElsewhere(async (serverId, row) =>
    columnsChangedSince((await new SettingsNote(serverId).read('record')) ?? NO_VALUES, row),
  );
  handlePlain(IPC_CHANNELS.LOCAL_SETUP_SERVER, async (_event, request) => ({
    serverId: await setUpLocally(request, fetchSharedSettings),
  }));
}
