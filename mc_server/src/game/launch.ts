import { existsSync } from 'node:fs';
import { chmod, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { FailureError } from '#node/failure';
import { readJavaVersion } from '#node/java/runtime';
import { findLaunchFileIn } from '#node/launch-file';
import { isManagedStartScript } from '#shared/rules/launch-files';
import type { JavaSecurityStatus } from '#shared/types/control/game';
import { logError } from '../log';
import { writeEulaFile } from './eula';
import { buildJvmArgs, type JvmArgOptions, writeManagedJvmArgsBlock } from './jvm-options';
import { checkJavaIntrinsicProtection, JavaSecurityAdvisoryError } from './protection';
import { convertLineEnds, scriptEnvironment } from './script-environment';
import { removeOtherLoader } from './script-loader';
import { ARGS_FILE, rewriteManagedStartScript } from './start-script';

interface GameLaunchOptions {
  readonly serverDir: string;
  /** The service's own data folder. */
  readonly dataDir: string;
  readonly javaPath: string;
  readonly ramMB: number;
  readonly extraJvmArgs: readonly string[];
  readonly noNogui: boolean;
  readonly allowUnprotectedJava: boolean;
}

/** The command to run in the server folder. */
export interface LaunchPlan {
  readonly command: string;
  readonly args: readonly string[];
  /** Absent for servers without Java. */
  readonly javaSecurityStatus?: JavaSecurityStatus;
  /** The game opens a window of its own. */
  readonly hasWindow?: boolean;
  /** Present when a script of the pack or of the user starts the game. */
  readonly script?: { readonly env: NodeJS.ProcessEnv };
}

const bedrockProgram = (folder: string) =>
  join(folder, process.platform === 'win32' ? 'bedrock_server.exe' : 'bedrock_server');

export const hasBedrockProgram = (folder: string): boolean => existsSync(bedrockProgram(folder));

/**
 * Prepares the launch of the Bedrock program, the jar or the start script in the folder. Throws a
 * `JavaSecurityAdvisoryError` when the user has to agree first.
 */
export async function planLaunch(options: GameLaunchOptions): Promise<LaunchPlan> {
  const { serverDir } = options;
  if (hasBedrockProgram(serverDir)) {
    const command = bedrockProgram(serverDir);
    await ensureExecutable(command);
    return { command, args: [] };
  }

  if (!existsSync(join(serverDir, 'eula.txt'))) await writeEulaFile(serverDir).catch(() => {});
  const file = await findLaunchFileIn(serverDir);
  if (!file) throw new FailureError('serverProgramMissing', { folder: serverDir });
  if (file.endsWith('.jar')) return planJar(file, options);
  console.log(`[spawnServer] launching via start script cwd=${serverDir}`);
  return planScript(file, options);
}

/** Throws a `JavaSecurityAdvisoryError` when a start needs the user's agreement. Changes no file. */
export async function checkLaunch(options: GameLaunchOptions): Promise<void> {
  const { serverDir } = options;
  const file = await findLaunchFileIn(serverDir);
  const isOwnScript =
    file && !file.endsWith('.jar') && !isManagedStartScript(await readFile(join(serverDir, file), 'utf8'));
  if (isOwnScript) requireAgreement(options, 'custom-script');
  else await checkProtection(options);
}

/** Unpacking may have lost the execute permission. */
async function ensureExecutable(path: string): Promise<void> {
  try {
    if (((await stat(path)).mode & 0o100) === 0) await chmod(path, 0o755);
  } catch {
    throw new Error(`Cannot make ${path} executable. Check file ownership or permissions.`);
  }
}

const ENCODINGS = ['-Dsun.stderr.encoding=UTF-8', '-Dsun.stdout.encoding=UTF-8', '-Dfile.encoding=UTF-8'];

/** The user's options, plus UTF-8 for the console unless they set another encoding. */
export function withEncodings(extraJvmArgs: readonly string[]): string[] {
  const missing = ENCODINGS.filter((option) => {
    const [name = ''] = option.split('=');
    return !extraJvmArgs.some((given) => given.startsWith(name));
  });
  return [...missing, ...extraJvmArgs];
}

interface ProtectedLaunch {
  readonly javaSecurityStatus: JavaSecurityStatus;
  readonly jvmOptions: JvmArgOptions;
}

/** Checks the runtime. An unprotected one may start only with the user's agreement. */
async function checkProtection(options: GameLaunchOptions): Promise<ProtectedLaunch> {
  const extraJvmArgs = withEncodings(options.extraJvmArgs);
  const jvmOptions = { ramMB: options.ramMB, extraJvmArgs };
  try {
    const { status, jvmArgs } = await checkJavaIntrinsicProtection(options.javaPath, extraJvmArgs);
    return { javaSecurityStatus: status, jvmOptions: { ...jvmOptions, requiredJvmArgs: jvmArgs } };
  } catch (error) {
    if (!options.allowUnprotectedJava) throw error;
    return { javaSecurityStatus: 'unverified', jvmOptions };
  }
}

/** The status of a start that cannot be verified. Throws unless the user has agreed to it. */
function requireAgreement(
  { allowUnprotectedJava }: GameLaunchOptions,
  reason: JavaSecurityAdvisoryError['reason'],
): JavaSecurityStatus {
  if (!allowUnprotectedJava) throw new JavaSecurityAdvisoryError(reason);
  return 'unverified';
}

/** Since Java 9, options can be given in a file. */
async function readsArgFiles(javaPath: string): Promise<boolean> {
  const version = await readJavaVersion(javaPath).catch(() => undefined);
  return !version?.startsWith('1.8.');
}

async function planJar(jar: string, options: GameLaunchOptions): Promise<LaunchPlan> {
  const { serverDir, javaPath, noNogui } = options;
  let { javaSecurityStatus, jvmOptions } = await checkProtection(options);
  let jvmArgs = buildJvmArgs(jvmOptions);
  const file = join(serverDir, ARGS_FILE);
  if (existsSync(file) && (await readsArgFiles(javaPath))) {
    jvmArgs = [`@${ARGS_FILE}`];
    await writeManagedJvmArgsBlock(file, jvmOptions).catch(() => {
      javaSecurityStatus = requireAgreement(options, 'verification-failed');
    });
  }
  const args = [...jvmArgs, '-jar', jar, ...(noNogui ? [] : ['nogui'])];
  return { command: javaPath, args, javaSecurityStatus, hasWindow: noNogui };
}

async function planScript(script: string, options: GameLaunchOptions): Promise<LaunchPlan> {
  const { serverDir, javaPath, noNogui } = options;
  const path = join(serverDir, script);
  const text = await readFile(path, 'utf8');
  let javaSecurityStatus: JavaSecurityStatus;
  if (isManagedStartScript(text)) {
    const protection = await checkProtection(options);
    const scriptOptions = { ...protection.jvmOptions, nogui: !noNogui };
    const [java, ...args] = (await rewriteManagedStartScript(path, javaPath, scriptOptions)) ?? [];
    javaSecurityStatus = protection.javaSecurityStatus;
    // Started without a shell: the Windows console misreads a Java path with accents.
    if (java) return { command: java, args, javaSecurityStatus, hasWindow: noNogui };
    javaSecurityStatus = requireAgreement(options, 'verification-failed');
  } else {
    javaSecurityStatus = requireAgreement(options, 'custom-script');
  }
  if (process.platform !== 'win32') await convertLineEnds(serverDir);
  await removeOtherLoader(serverDir, script).catch((error) =>
    logError('[mc_server] The loader of an earlier version cannot be removed:', error),
  );
  const scriptPlan = { javaSecurityStatus, script: { env: await scriptEnvironment(script, options) } };
  // Started by its bare name, because a shell would interpret special characters in the folder's path.
  return script.endsWith('.bat')
    ? { command: 'cmd', args: ['/c', script], ...scriptPlan }
    : { command: 'bash', args: [script], ...scriptPlan };
}
