import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFile } from '#node/safe-file';
import { managedStartScript } from '../game';

/** Whether a file is called as the scripts that start servers are. */
export const isLauncherScript = (name: string): boolean =>
  /^(?:run|start|startserver)\.(?:bat|sh)$/i.test(name);

const ofThisSystem = process.platform === 'win32' ? /\.bat$/i : /\.sh$/i;

/** Whether a folder has a script that starts its server on this computer. */
export const hasLauncherScript = async (folder: string): Promise<boolean> =>
  (await readdir(folder)).some((name) => isLauncherScript(name) && ofThisSystem.test(name));

/**
 * Replaces the scripts that an installer has just written by such as the service keeps up to date. Theirs would count
 * as the user's own: every start would ask for an approval, and no memory setting would reach the game.
 */
export async function manageStartScripts(folder: string): Promise<void> {
  for (const kind of ['sh', 'bat'] as const) {
    const script = join(folder, `run.${kind}`);
    const text = await readFile(script, 'utf8').catch(() => '');
    const [, program] = /^(?:exec )?java .*@(libraries\/\S+)/m.exec(text) ?? [];
    if (!program) continue;
    const command = ['java', '@user_jvm_args.txt', `@${program}`, 'nogui'];
    await replaceFile(script, managedStartScript(command, kind));
  }
}
