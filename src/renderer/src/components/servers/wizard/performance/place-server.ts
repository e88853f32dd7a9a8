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

/** The text in the field for the name. An imported world lends the server its own. */
export const writtenNameOf = ({ serverName, worldName }: WizardConfig): string =>
  serverName ?? worldName ?? '';

/** Fails, with the reason in the user's words, when no server can be made under a folder. */
export async function checkServerFolder(folder: string): Promise<void> {
  const verdict = await host().ipc.invoke(IPC_CHANNELS.VALIDATE_SERVER_DIRECTORY_PATH, folder);
  if (!verdict.ok) throw Object.assign(new Error(verdict.label), { failure: verdict.failure });
}

/** Settles how a new server is called, and in which folder it will lie. */
export async function placeServer(config: WizardConfig): Promise<WizardConfigChange> {
  const servers = getNamedServers();
  const written = writtenNameOf(config).trim();
  const serverName = written ? toServerFolderName(written) : generateDefaultServerName(servers);
  if (isServerNameDuplicate(serverName, servers)) {
    throw new StepProblem('setup.performance.serverNameInUse', 'setup.performance.serverNameInUseDesc');
  }
  if (!config.baseServerDirectory) {
    throw new StepProblem(
      'setup.performance.serverLocationRequired',
      'setup.performance.serverLocationRequiredDesc',
    );
  }
  await checkServerFolder(config.baseServerDirectory);
  try {
    const { fullPath } = await generateUniqueServerPath(config.baseServerDirectory, serverName);
    return { serverName, serverDirectory: fullPath };
  } catch {
    throw new StepProblem(
      'setup.performance.cannotVerifyLocation',
      'setup.performance.cannotVerifyLocationDesc',
    );
  }
}
