import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const execute = promisify(execFile);

/** Runs a program to its end. What it said is in the failure. */
export async function run(program, args, options) {
  try {
    return await execute(program, args, { maxBuffer: 1 << 26, ...options });
  } catch (error) {
    const said = [error.stdout, error.stderr].join('\n').trim().split('\n').slice(-12).join('\n');
    throw new Error(`${program} failed: ${said || error.message}`, { cause: error });
  }
}

export const signer = () => process.env.VEZORIVARIVE_SIGNER;

/**
 * Whoever holds the certificate of Windows or macOS names a program that signs the file or the application bundle that
 * it is given. Without one, the system warns of our packages.
 */
export async function signProgram(path) {
  if (signer()) await run(signer(), [path]);
}
