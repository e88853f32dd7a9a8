import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

/** The arguments of this service. Set once, before anything else runs. */
interface SidecarConfig {
  /** The server folder that this process serves. */
  readonly serverDir: string;
  /** The token that every request must carry. When it is empty, every request is refused. */
  readonly authToken: string;
  /** 0 lets the system choose a free port. */
  readonly port: number;
  readonly host: string;
  /** The host's data folder; the managed Java runtimes lie in its folder `java`. */
  readonly dataDir: string;
  readonly javaPath: string;
}

/** Reads `--name value` pairs, then `MC_SERVER_*` variables. */
export function readConfiguration(argv: readonly string[], env: NodeJS.ProcessEnv): SidecarConfig {
  const setting = (name: string, fallback: string): string => {
    const at = argv.indexOf(`--${name}`);
    const given = at < 0 ? undefined : argv[at + 1];
    return given ?? env[`MC_SERVER_${name.replace('-', '_').toUpperCase()}`] ?? fallback;
  };
  const serverDir = setting('dir', '');
  return {
    serverDir: serverDir && resolve(serverDir),
    authToken: setting('token', ''),
    port: Number.parseInt(setting('port', '0'), 10),
    host: setting('host', '127.0.0.1'),
    dataDir: setting('data-dir', join(homedir(), '.mc_server')),
    javaPath: setting('java-path', 'java'),
  };
}

let current: SidecarConfig | undefined;

export function configure(configuration: SidecarConfig): void {
  current = configuration;
}

export function config(): SidecarConfig {
  if (!current) throw new Error('The service was not configured');
  return current;
}
