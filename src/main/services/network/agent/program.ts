import { chmod, copyFile, mkdir, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { codeOf, messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { PROGRAM_FOLDER } from '#node/program-folder';
import { application } from '../../../application';

const onWindows = process.platform === 'win32';
const NAME = onWindows ? 'playit.exe' : 'playit';

/** Where the agent may lie. In a development run any other program can take its place. */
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

/** The agent that comes with the application. Fails when there is none. */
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
 * The agent to run. What is installed may be in a place that is read-only, or replaced by an update while the agent
 * runs: a copy is run, or the original where there can be none.
 */
export async function prepareAgentProgram(): Promise<string> {
  const source = await findAgentProgram();
  if (!application.isPackaged) {
    await makeRunnable(source);
    return source;
  }
  const copy = join(application.userDataDir, 'playit_binaries', NAME);
  try {
    await mkdir(join(copy, '..'), { recursive: true });
    const [shipped, present] = [await stat(source), await stat(copy).catch(() => undefined)];
    if (present?.size !== shipped.size || shipped.mtimeMs > present.mtimeMs) await copyFile(source, copy);
    await makeRunnable(copy);
    return copy;
  } catch (error) {
    console.warn('[Playit] The agent runs where it was installed:', messageOf(error));
    await makeRunnable(source);
    return source;
  }
}
