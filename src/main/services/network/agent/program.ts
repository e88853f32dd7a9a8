import { chmod, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { codeOf, messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { PROGRAM_FOLDER } from '#node/program-folder';
import { replaceWithCopy } from '#node/safe-file';
import { application } from '../../../application';

const onWindows = process.platform === 'win32';
const NAME = onWindows ? 'playit.exe' : 'playit';

/** The paths where the agent may be installed. Developers can choose another program. */
function candidates(): readonly string[] {
  if (application.isPackaged) {
    return [
      join(application.resourcesDir, 'playit_binaries', NAME),
      join(application.resourcesDir, '..', '..', 'playit_binaries', NAME),
    ];
  }
  const own = process.env.VEZORIVARIVE_TUNNEL_AGENT;
  return [own ? resolve(own) : join(process.cwd(), 'bin/playit', PROGRAM_FOLDER ?? '', NAME)];
}

const makeRunnable = async (path: string) => {
  if (!onWindows) await chmod(path, 0o755).catch(() => {});
};

/** The path of the installed agent. Throws when there is none. */
export async function findAgentProgram(): Promise<string> {
  const tried: string[] = [];
  for (const path of PROGRAM_FOLDER ? candidates() : []) {
    try {
      await stat(path);
      return path;
    } catch (error) {
      tried.push(codeOf(error) === 'ENOENT' ? path : `${path} (${messageOf(error)})`);
    }
  }
  throw new FailureError('tunnelProgramMissing', { tried: tried.join('; ') || process.platform });
}

/**
 * The path of the agent to run. That is a copy, because the installed file may be on a read-only disk, or
 * be replaced by an update while the agent runs. When copying fails, the installed file is used.
 */
export async function prepareAgentProgram(): Promise<string> {
  const source = await findAgentProgram();
  if (!application.isPackaged) {
    await makeRunnable(source);
    return source;
  }
  const copy = join(application.userDataDir, 'playit_binaries', NAME);
  try {
    const [shipped, present] = [await stat(source), await stat(copy).catch(() => undefined)];
    if (present?.size !== shipped.size || shipped.mtimeMs > present.mtimeMs) {
      await replaceWithCopy(copy, source); // macOS kills signed programs whose file was overwritten
    }
    await makeRunnable(copy);
    return copy;
  } catch (error) {
    console.warn('[Playit] Could not copy the agent, so the installed file is used:', messageOf(error));
    await makeRunnable(source);
    return source;
  }
}
