/* Finds the file that starts a Java server: a jar, or a script of the loader or the user. */

type Has = (name: string) => boolean;

/** The script for this system, or otherwise one for another system. */
export function findStartScript(has: Has, platform: string): string | undefined {
  const kinds = platform === 'win32' ? ['bat', 'sh'] : ['sh', 'bat'];
  return kinds.flatMap((kind) => ['start', 'run', 'startserver'].map((name) => `${name}.${kind}`)).find(has);
}

/** Loaders that use libraries instead of the game's own jar are started by their script. */
export function findLaunchFile(has: Has, platform: string): string | undefined {
  const script = findStartScript(has, platform);
  if (script && has('libraries') && !has('server.jar')) return script;
  return ['fabric-server-launch.jar', 'quilt-server-launch.jar', 'server.jar'].find(has) ?? script;
}

/** Whether a file has the name of a start script. */
export const isLauncherScript = (name: string): boolean =>
  /^(?:run|start|startserver)\.(?:bat|sh)$/i.test(name);

export const START_SCRIPT_MARK = 'VezorIvarive managed startup script';
const MANAGED = new RegExp(String.raw`^(?:#!.*\r?\n)?(?:#|REM|::) ${START_SCRIPT_MARK}(?:\r?\n|$)`, 'i');

/** Whether the service may rewrite a script at each start. All other scripts belong to the user. */
export const isManagedStartScript = (text: string): boolean => MANAGED.test(text);
