/*
 * Settles where a new server goes: it reads the written name, has the host check the folder, and
 * finds a free path. Known problems with the name or folder are thrown as step problems with texts
 * for the user.
 */
import {
  generateDefaultServerName,
  isServerNameDuplicate,
  toServerFolderName,
} from '#shared/rules/server-names';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { WizardConfig, WizardConfigChange } from '#shared/types/wizard-config';
import { host } from '../../../../lib/host';
import { getNamedServers } from '../../creation/named-servers';
import { generateUniqueServerPath } from '../../creation/unique-server-path';
import { StepProblem } from '../step-problem';

/** The text in the name field. By default, it is the name of the imported world. */
export const nameFieldText = ({ serverName, importedWorld, worldName }: WizardConfig): string =>
  serverName ?? (importedWorld ? worldName : undefined) ?? '';

/** Rejects with the reason when no server can be created in a folder. */
export async function checkServerFolder(folder: string, serverType: string): Promise<void> {
  const channel = IPC_CHANNELS.VALIDATE_SERVER_DIRECTORY_PATH;
  const validation = await host().ipc.invoke(channel, folder, serverType);
  // Carries the host's failure along, so that callers can show its reason.
  if (!validation.ok) throw Object.assign(new Error(validation.label), { failure: validation.failure });
}

/** Chooses the final name and folder of a new server. */
export async function placeServer(config: WizardConfig): Promise<WizardConfigChange> {
  const servers = getNamedServers();
  const written = nameFieldText(config).trim();
  const serverName = written ? toServerFolderName(written) : generateDefaultServerName(servers);
  // Compares the converted name, since conversion can make two different texts equal.
  if (isServerNameDuplicate(serverName, servers)) {
    throw new StepProblem('setup.performance.serverNameInUse', 'setup.performance.serverNameInUseDesc');
  }
  if (!config.baseServerDirectory) {
    throw new StepProblem(
      'setup.performance.serverLocationRequired',
      'setup.performance.serverLocationRequiredDesc',
    );
  }
  // Stays outside the try block, so that the host's own reason reaches the caller instead of the
  // general message below.
  await checkServerFolder(config.baseServerDirectory, config.serverType);
  try {
    const { fullPath } = await generateUniqueServerPath(config.baseServerDirectory, serverName);
    // Returns a change only, and the caller has to apply it.
    return { serverName, serverDirectory: fullPath };
  } catch {
    throw new StepProblem(
      'setup.performance.cannotVerifyLocation',
      'setup.performance.cannotVerifyLocationDesc',
    );
  }
}
