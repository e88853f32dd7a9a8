/*
 * The settings of shared servers: what one member changes in the properties, the lists of players, the scheduled tasks or
 * the record of such a server reaches the others. The files of its world travel elsewhere.
 */
import { messageOf } from '#node/errors';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handlePlain } from '../../../channels';
import { onServerRemoved } from '../../servers/list';
import type { Account } from '../account';
import { setOthersModsCheck } from '../server-rows';
import { setUpLocally } from './local-setup';
import { SettingsNote } from './notes';
import { comparable } from './shared-record';
import { SharedSettings } from './shared-settings';

export { leaveOnPurpose } from './lost-access';
export { encodePrepareMetadataFromLocalServer } from './prepare-metadata';
export { noteInMetadata } from './records';
export { type ConfigKey, fileOf, SERVER_CONFIG_FILES, shareableText } from './texts';

let followed: SharedSettings | undefined;

/** Keeps the settings the same until the account is signed out. Answers when all were compared once. */
export async function followSharedSettings({ user, data, signal }: Account): Promise<void> {
  await data;
  const settings = new SharedSettings(user.id, signal);
  followed = settings;
  signal.addEventListener('abort', () => {
    if (followed === settings) followed = undefined;
  });
  await settings.follow().catch((error) => {
    if (!signal.aborted) console.error('[propertiesSync] Shared servers are not followed:', messageOf(error));
  });
}

/** Reads what the other members have set, and takes it over. Fails when the backend does not answer. */
export const fetchSharedSettings = async (serverId: string): Promise<void> => followed?.fetch(serverId);

export function registerLocalSetupHandlers(): void {
  onServerRemoved(({ id }) => new SettingsNote(id).forget());
  setOthersModsCheck(async (serverId, mods) => {
    const agreed = (await new SettingsNote(serverId).read('record'))?.get('required_mods');
    return agreed !== undefined && agreed !== comparable(mods);
  });
  handlePlain(IPC_CHANNELS.LOCAL_SETUP_SERVER, async (_event, request) => ({
    serverId: await setUpLocally(request, fetchSharedSettings),
  }));
}
