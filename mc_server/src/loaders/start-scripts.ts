import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFile } from '#node/safe-file';
import { isLauncherScript } from '#shared/rules/launch-files';
import { managedStartScript } from '../game';

const ofThisSystem = process.platform === 'win32' ? /\.bat$/i : /\.sh$/i;

/** Whether a folder contains a start script for this computer. */
export const hasLauncherScript = async (folder: string): Promise<boolean> =>
  (await readdir(folder)).some((name) => isLauncherScript(name) && ofThisSystem.test(name));

/**
 * Replaces the scripts that an installer has just written by managed ones. Otherwise they would count as the user's
 * own: every start would need the user's agreement, and the memory setting would not reach the game. Returns false if
 * this version of the loader has no scripts.
 */
export async function manageStartScripts(folder: string, loaderVersion: string): Promise<boolean> {
  let hasScript = false;
  for (const kind of ['sh', 'bat'] as const) {
    const script = join(folder, `run.${kind}`);
    const text = await readFile(script, 'utf8').catch(() => '');
    const [, program] = /^(?:exec )?java .*@(libraries\/\S+)/m.exec(text) ?? [];
    if (!program) continue;
    hasScript ||= program.includes(`/${loaderVersion}/`);
    const command = ['java', '@user_jvm_args.txt', `@${program}`, 'nogui'];
    await replaceFile(script, managedStartScript(command, kind));
  }
  return hasScript;
}
